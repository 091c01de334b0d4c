import type { Terminal } from '@xterm/xterm';

/**
 * A screen reader hears the terminal in which the person is, and nobody hears what another one prints meanwhile.
 *
 * In that mode the component leaves keys and typed text to the browser too: Tab would lead out of the shell, and what
 * an emoji picker writes would be lost. Both go to the shell here, as in any other terminal.
 */
export function readAloud(terminal: Terminal, host: HTMLElement): void {
  let keyIsDown = false;
  const isRead = () => terminal.options.screenReaderMode === true;
  host.addEventListener('focusin', () => (terminal.options.screenReaderMode = true));
  host.addEventListener('focusout', ({ relatedTarget }) => {
    if (!host.contains(relatedTarget as Node | null)) terminal.options.screenReaderMode = false;
  });

  terminal.onKey(({ domEvent }) => {
    // It was pressed just before the keyboard came here: its letter is sent, and the browser writes it, too.
    keyIsDown = true;
    if (!isRead() || domEvent.type !== 'keydown') return;
    domEvent.preventDefault();
    domEvent.stopPropagation();
  });
  host.addEventListener('keydown', () => (keyIsDown = true), true);
  host.addEventListener('keyup', () => (keyIsDown = false), true);
  host.addEventListener('input', (event) => {
    const { data, inputType, composed } = event as InputEvent;
    const isTyped = composed && keyIsDown;
    if (isRead() && data && inputType === 'insertText' && !isTyped) terminal.input(data);
  });
}
