/**
 * What a page can do on the one connection it has to the main process. Arguments and answers arrive as they
 * were sent: absent ones stay absent, byte arrays stay byte arrays.
 */
export interface Wire {
  /** Asks and waits; a handler's failure rejects with "Error invoking remote method '<channel>': Error: <message>". */
  request(channel: string, args: unknown[]): Promise<unknown>;
  /** Tells and forgets. Messages and requests of one page arrive in the order they were made. */
  tell(channel: string, args: unknown[]): void;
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
