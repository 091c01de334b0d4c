/** A page that talks to the main process: the main window's, or that of a small extra window. */
export interface Page {
  readonly id: number;
  /** Pushes an event to this page; nothing happens when it has gone. */
  send(channel: string, ...payload: unknown[]): void;
  readonly gone: boolean;
}

/** Where the main process answers its pages. Each name is taken once. */
export interface Channels {
  /** A request: what the handler answers, or fails with, goes back to the page. */
  handle(channel: string, answer: (page: Page, ...args: unknown[]) => unknown): void;
  /** A one-way message. */
  listen(channel: string, receive: (page: Page, ...args: unknown[]) => void): void;
}
