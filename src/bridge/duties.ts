import type { Leave } from '../shared/wire.ts';

/** What only a page can do for the main process. Each answers null when the browser does not let it. */
const duties: Record<string, (...args: any[]) => unknown> = {
  async leave() {
    const work: Promise<unknown>[] = [];
    const detail: Leave = { waitUntil: (promise) => void work.push(promise) };
    dispatchEvent(new CustomEvent('leave', { detail }));
    await Promise.allSettled(work);
  },
  title(text: string) {
    document.title = text;
  },
  /** Shows where the page has not painted, and behind it while the window grows. */
  background(colour: string) {
    document.documentElement.style.background = colour;
  },
  /** "none" where nobody else draws a title bar: the page then draws the window's buttons. */
  frame(kind: string) {
    document.documentElement.dataset.frame = kind;
  },
  openLink(address: string) {
    open(address, '_blank', 'noopener');
  },
  edit(command: string) {
    document.execCommand(command);
  },
  async clipboardFormats() {
    return (await navigator.clipboard.read()).flatMap((item) => item.types);
  },
  async readClipboard(format: string) {
    const item = (await navigator.clipboard.read()).find(({ types }) => types.includes(format));
    return item ? new Uint8Array(await (await item.getType(format)).arrayBuffer()) : null;
  },
  async writeClipboard(format: string, content: Uint8Array<ArrayBuffer>) {
    await navigator.clipboard.write([new ClipboardItem({ [format]: new Blob([content], { type: format }) })]);
  },
};

export async function perform(duty: string, args: unknown[]): Promise<unknown> {
  try {
    return (await duties[duty]!(...args)) ?? null;
  } catch (error) {
    console.warn(`The browser did not do "${duty}":`, error);
    return null;
  }
}
