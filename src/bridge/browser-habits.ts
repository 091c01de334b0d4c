import { letterOrDigit } from '../shared/pressed-key.ts';
import type { Shortcut } from '../shared/wire.ts';

interface Shell {
  mac: boolean;
  /** The menu's shortcuts, which act on keys that the page left alone. */
  shortcuts(): Shortcut[];
  /** Runs the menu item of a shortcut, by its place in the list. */
  choose(index: number): void;
  /** Opens an address outside the program; null where the browser itself is outside. */
  openLink: ((address: string) => void) | null;
}

const WITH_CONTROL = new Set([...'wrspfgontjhudeklmbq0123456789+-=_', 'F4', 'F5']);
const WITH_ALT = new Set(['ArrowLeft', 'ArrowRight', 'Home', 'd', 'e', 'f']);
/**
 * These offer to erase what the program has stored, or to end its processes. By Ctrl+Shift+C, which copies in a shell,
 * each click would choose an element for the developer tools.
 */
const WITH_SHIFT = new Set(['Control+Delete', 'Control+a', 'Control+c', 'Escape']);
const ALONE = new Set(['F1', 'F3', 'F5', 'F6', 'F7', 'F10', 'F11', 'F12']);

/**
 * A browser does much by itself that would tear a person out of the program: Ctrl+W closes the window, Alt+Left goes
 * back, a dropped file replaces the page. Here the last listener of all takes that from it, after the page had its
 * chance; text fields keep their editing keys.
 */
export function tameBrowser(shell: Shell): void {
  const takeKey = (event: KeyboardEvent, used: boolean) => {
    if (event.defaultPrevented || event.isComposing) return;
    const pressed = namesOf(event).map((name) => describe(event, name, shell.mac));
    const index = shell.shortcuts().findIndex(({ keys }) => pressed.includes(keys));
    const shortcut = shell.shortcuts()[index];
    if (shortcut?.native || (shortcut?.edits && isEditable(event.target))) return;
    if (shortcut && !used) shell.choose(index);
    if ((shortcut && !used) || isBrowsers(event, shell.mac)) event.preventDefault();
  };
  last('keydown', (event: KeyboardEvent) => takeKey(event, false));
  addEventListener(
    'keydown',
    (event) => {
      // Whoever keeps a key to himself keeps it from us too, but not from the browser.
      const stop = event.stopPropagation;
      event.stopPropagation = () => {
        takeKey(event, true);
        stop.call(event);
      };
    },
    { capture: true },
  );
  last('contextmenu', (event: Event) => event.preventDefault());
  for (const type of ['dragover', 'drop']) {
    last(type, (event: DragEvent) => {
      const { dataTransfer } = event;
      // A field takes the text of a link. Anywhere else the browser would open its page beside the program's own.
      const isField = event.target instanceof Element && event.target.matches(':read-write');
      const isLink = dataTransfer?.types.includes('text/uri-list') && !isField;
      if (event.defaultPrevented || !dataTransfer || !(isLink || dataTransfer.types.includes('Files'))) return;
      dataTransfer.dropEffect = 'none';
      event.preventDefault();
    });
  }

  // The page stays where it is: what leads elsewhere is opened outside, or not at all.
  (globalThis as any).navigation?.addEventListener('navigate', (event: any) => {
    if (event.cancelable && new URL(event.destination.url).origin !== location.origin) event.preventDefault();
  });
  const { openLink } = shell;
  if (!openLink) return;
  for (const type of ['click', 'auxclick']) {
    last(type, (event: MouseEvent) => {
      const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>('a[href]');
      const elsewhere = link?.target || event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1;
      if (event.defaultPrevented || !link || !elsewhere) return;
      event.preventDefault();
      openLink(link.href);
    });
  }
  window.open = (address) => {
    if (address) openLink(String(address));
    return null;
  };
}

/** Listens behind every other listener of the page: one that joins during the event comes last. */
function last(type: string, listener: (event: any) => void): void {
  const join = () => {
    removeEventListener(type, listener);
    addEventListener(type, listener);
  };
  addEventListener(type, join, { capture: true });
}

/** Whether it is written into; the hidden field of a console, which only shows, is not. */
function isEditable(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return !target.readOnly;
  return target instanceof HTMLElement && (target.isContentEditable || target.role === 'application');
}

/** By its sign and by its place, as the browser does: with a Russian keyboard, too, it closes the window at Ctrl+W. */
function namesOf(event: KeyboardEvent): string[] {
  const sign = event.key.length === 1 ? event.key.toLowerCase() : event.key;
  return [sign, letterOrDigit(event) ?? sign];
}

function describe(event: KeyboardEvent, name: string, mac: boolean): string {
  const parts = [];
  if (mac ? event.metaKey : event.ctrlKey) parts.push('CmdOrCtrl');
  if (mac && event.ctrlKey) parts.push('Ctrl');
  if (event.altKey) parts.push('Alt');
  if (event.shiftKey && event.key !== '+') parts.push('Shift');
  return [...parts, name.length === 1 ? name.toUpperCase() : name].join('+');
}

function isBrowsers(event: KeyboardEvent, mac: boolean): boolean {
  const withControl = mac ? event.metaKey : event.ctrlKey;
  return namesOf(event).some((key) => {
    if (event.shiftKey && WITH_SHIFT.has(withControl ? `Control+${key}` : key)) return true;
    if (withControl) return WITH_CONTROL.has(key);
    // Option and an arrow move by words in a Mac's text field.
    if (event.altKey) return !mac && WITH_ALT.has(key);
    // Some keyboards have keys for going back, reloading and more.
    return ALONE.has(key) || key.startsWith('Browser');
  });
}
