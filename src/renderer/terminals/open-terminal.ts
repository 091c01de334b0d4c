import type { Terminal } from '@xterm/xterm';

const text = Object.getOwnPropertyDescriptor(Node.prototype, 'textContent')!;

/**
 * Draws a terminal in an element. At each new size the component writes its rules of style once more, and for new
 * rules the browser matches all those of the page afresh: so the same ones are left as they are.
 */
export function openTerminal(terminal: Terminal, host: HTMLElement): void {
  terminal.open(host);
  for (const rules of host.querySelectorAll('style')) {
    Object.defineProperty(rules, 'textContent', {
      get: text.get!,
      set(written: string) {
        if (written !== this.textContent) text.set!.call(this, written);
      },
    });
  }
}
