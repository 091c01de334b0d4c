/**
 * What a page can do on the one connection it has to the main process. Arguments and answers arrive as they
 * were sent: absent ones stay absent, byte arrays stay byte arrays.
 */
export interface Wire {
  /** Asks and waits, about the open folder or the one named; a handler's failure rejects with "Error invoking remote method '<channel>': Error: <message>". */
  request(channel: string, args: unknown[], folder?: string): Promise<unknown>;
  /**
   * Tells and forgets; false when the connection has ended. Messages and requests of one page arrive in the order they
   * were made.
   */
  tell(channel: string, args: unknown[]): boolean;
  /** Receives what the main process pushes; answers how to stop. */
  listen(channel: string, receive: (...payload: unknown[]) => void): () => void;
  /** Receives the direct lines to hosts that the main process introduces on this channel. */
  listenForLines(channel: string, receive: (line: Line, ...payload: unknown[]) => void): () => void;
}

/** A direct connection between a page and a host program; the main process takes no part in it. */
export interface Line {
  post(message: unknown): void;
  receive: ((message: unknown) => void) | null;
  closed: (() => void) | null;
  close(): void;
}

/**
 * What ends: the page alone, which begins anew; the program, which somebody outside has asked to quit; or the window,
 * which the person closes, and with it what runs there.
 */
export type Ends = 'page' | 'program' | 'window';

/**
 * The detail of the event "leave" that a page hears on its window before the main process closes or reloads it or
 * quits. Nothing that a page sends later is sure to arrive: whatever must not be lost goes into `waitUntil`.
 *
 *     window.addEventListener('leave', (event) => (event as CustomEvent<Leave>).detail.waitUntil(saveAll()));
 *
 * While anything is unsaved the page also cancels its own `beforeunload`; the event follows then too. Work that comes
 * to `false` could not be done: a window that was only to be closed or reloaded stays as it is, and the page asks on.
 */
export interface Leave {
  ends: Ends;
  waitUntil(work: Promise<unknown>): void;
}

/** Keys of the menu, as "CmdOrCtrl+Shift+I"; the native ones are left to the browser. */
export interface Shortcut {
  keys: string;
  native: boolean;
  edits?: true;
}

/** What a page answers when the browser does not let it look into the clipboard. */
export const CLIPBOARD_REFUSED = 'refused';

export const SOCKET_PATH = '/.socket';
export const LINE_PATH = '/.line';
/** The code with which a connection ends when the same page was opened elsewhere. */
export const CLOSED_BY_ANOTHER = 4001;
