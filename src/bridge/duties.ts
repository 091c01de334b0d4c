import type { Ends, Leave } from '../shared/wire.ts';
import { clipboardDuties } from './clipboard.ts';
import { loadNothing } from './ended.ts';
import { keyboardRests } from './keyboard-rest.ts';

/** What only a page can do for the main process. Each answers null when the browser does not let it. */
const duties: Record<string, (...args: any[]) => unknown> = {
  async leave(ends: Ends) {
    const work: Promise<unknown>[] = [];
    const detail: Leave = { ends, waitUntil: (promise) => void work.push(promise) };
    dispatchEvent(new CustomEvent('leave', { detail }));
    const done = await Promise.allSettled(work);
    return done.every((one) => one.status === 'rejected' || one.value !== false);
  },
  /** Pushes are heard in their order: this answer says that the ones before it have been. */
  hear() {},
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
  /** Whether the desktop shows an icon of the program, with a menu that wants to be told. */
  statusItem(shown: boolean) {
    document.documentElement.toggleAttribute('data-status-item', shown);
  },
  openLink(address: string) {
    // With "noopener" the browser would not tell whether it has opened anything.
    const opened = open(address, '_blank');
    if (opened) opened.opener = null;
    return opened !== null;
  },
  edit(command: string) {
    document.execCommand(command);
  },
  /** Once the page has nothing else to do: whoever opens the first dialog types at once. */
  async loadDialogs(address: string) {
    const known = connection;
    if (document.readyState !== 'complete') await new Promise((loaded) => addEventListener('load', loaded));
    await new Promise((idle) => setTimeout(() => requestIdleCallback(idle), UNHURRIED));
    // Over another connection it is asked for again.
    if (known === connection) layDialogs(address);
  },
  /** Lays the dialogs over the page; they are a page of another origin, which stays for the next time. */
  async showDialogs(address: string, dark: boolean) {
    if (!document.body) await new Promise((parsed) => addEventListener('DOMContentLoaded', parsed, { once: true }));
    const holder = layDialogs(address);
    // A frame lets the page through only while both are of one scheme.
    holder.style.colorScheme = dark ? 'dark' : 'light';
    holder.showModal();
    holder.querySelector('iframe')!.focus();
  },
  hideDialogs() {
    dialogs?.close();
  },
  /** Their own connection was lost: the next one begins with another. */
  dropDialogs() {
    connection++;
    dialogs?.remove();
    dialogs = null;
  },
  /** A small window of ours, or that one brought to the front: a browser knows it by its name. */
  openWindow(address: string, width?: number, height?: number) {
    const name = new URL(address).search;
    const shown = width === undefined ? open('', name) : open(address, name, `popup,width=${width},height=${height}`);
    shown?.focus();
    return shown !== null;
  },
  /** How large the page is, and how large it can become here. */
  windowRoom: () => ({
    page: { width: innerWidth, height: innerHeight },
    screen: {
      width: screen.availWidth - (outerWidth - innerWidth),
      height: screen.availHeight - (outerHeight - innerHeight),
    },
  }),
  /** What the browser draws around the page is added. */
  sizeWindow(width: number, height: number) {
    resizeTo(width + outerWidth - innerWidth, height + outerHeight - innerHeight);
  },
  closeWindow: () => close(),
  loadNothing,
  keyboardRests,
  ...clipboardDuties,
};

const UNHURRIED = 1_000;
let dialogs: HTMLDialogElement | null = null;
/** How often it was lost. */
let connection = 0;

function layDialogs(address: string): HTMLDialogElement {
  if (dialogs) return dialogs;
  const holder = (dialogs = frameOver(address));
  const frame = holder.querySelector('iframe')!;
  // Until its page is there it would leave every key to the browser, and the window's page has no use for them.
  frame.inert = true;
  holder.onkeydown = (event) => event.preventDefault();
  frame.onload = () => {
    frame.inert = false;
    if (holder.open) frame.focus();
  };
  document.body.append(holder);
  return holder;
}

function frameOver(address: string): HTMLDialogElement {
  const holder = document.createElement('dialog');
  const frame = document.createElement('iframe');
  const all =
    'position:fixed;inset:0;width:100%;height:100%;max-width:none;max-height:none;margin:0;padding:0;border:0';
  holder.style.cssText = `${all};background:none`;
  frame.style.cssText = all;
  frame.src = address;
  holder.oncancel = (event) => event.preventDefault();
  const style = document.createElement('style');
  style.textContent = '.dialogs::backdrop { background: none }';
  holder.className = 'dialogs';
  holder.append(style, frame);
  return holder;
}

export async function perform(duty: string, args: unknown[]): Promise<unknown> {
  try {
    return (await duties[duty]!(...args)) ?? null;
  } catch (error) {
    console.warn(`The browser did not do "${duty}":`, error);
    return null;
  }
}
