import type { Host } from './host.ts';

/** A page that talks to the main process: the main window's, or that of a small extra window. */
export interface Page {
  readonly id: number;
  /** Where it was loaded from: "/" for the main window's page. */
  readonly path: string;
  /** What followed it in the address. */
  readonly query: URLSearchParams;
  readonly gone: boolean;
  /** Pushes an event to this page; nothing happens when it has gone. */
  send(channel: string, ...payload: unknown[]): void;
  /** Has the page do one of its duties (see bridge/duties.ts). Answers null when it cannot, or has gone. */
  ask(duty: string, ...args: unknown[]): Promise<unknown>;
  /** Settles once the page has heard all that was pushed to it, or has gone: whoever sends much waits for it. */
  keepUp(): Promise<unknown>;
  /**
   * Gives the page a direct line to a host program, on which the two talk without the main process:
   *
   *     page.introduce(host, 'terminal:port');
   *
   * The page receives it where it did `wire.listenForLines('terminal:port', (line) => …)`, the host where it did
   * `serveMain({ line: (line, channel, ...payload) => … })` (see hosts/main-process.ts). Each introduction makes a
   * new line; it ends when either side closes it, when the page is left or reloaded, and when the host ends.
   */
  introduce(host: Host, channel: string, ...payload: unknown[]): void;
  /**
   * An address from which this page can read, once, what a host program writes there (`serveMain({ stream: … })`).
   * A browser reads it ten times as fast as a line: it is for what comes by the hundred megabytes.
   */
  streamFrom(host: Host, channel: string, ...payload: unknown[]): string;
}

/** Who asks, and about which folder; unchecked, as all that comes from a page. */
export interface Asker {
  readonly page: Page;
  readonly folder?: unknown;
}

/** Where the main process answers its pages. Each name is taken once. */
export interface Channels {
  /** A request: what the handler answers, or fails with, goes back to the page. */
  handle(channel: string, answer: (asker: Asker, ...args: unknown[]) => unknown): void;
  /** A one-way message. */
  listen(channel: string, receive: (asker: Asker, ...args: unknown[]) => void): void;
}
