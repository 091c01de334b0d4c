import type { Readable, Writable } from 'node:stream';

type Parameters = Record<string, unknown>;
type Listener = (parameters: any, session: string | undefined) => void;

/** Speaks with the browser over its debugging pipe: one message of JSON after another, each ended by a zero byte. */
export class Devtools {
  #waiting = new Map<number, { resolve(value: any): void; reject(error: Error): void }>();
  #listeners = new Map<string, Set<Listener>>();
  #lastId = 0;
  #ended = false;

  constructor(
    private output: Writable,
    input: Readable,
  ) {
    let parts: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      for (let from = 0; ;) {
        const end = chunk.indexOf(0, from);
        parts.push(chunk.subarray(from, end < 0 ? undefined : end));
        if (end < 0) break;
        this.#receive(JSON.parse(Buffer.concat(parts).toString()));
        parts = [];
        from = end + 1;
      }
    });
    input.on('error', () => this.end());
    input.on('close', () => this.end());
    output.on('error', () => this.end());
  }

  /** Asks the browser, or one page when its session is given. Rejects when the browser refuses or is gone. */
  send<T = any>(method: string, parameters: Parameters = {}, session?: string): Promise<T> {
    if (this.#ended) return Promise.reject(new Error('The browser has ended.'));
    const id = ++this.#lastId;
    this.output.write(`${JSON.stringify({ id, method, params: parameters, sessionId: session })}\0`);
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject }));
  }

  on(event: string, listener: Listener): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  end(): void {
    this.#ended = true;
    for (const { reject } of this.#waiting.values()) reject(new Error('The browser has ended.'));
    this.#waiting.clear();
  }

  #receive(message: any): void {
    if (message.id === undefined) {
      for (const listener of this.#listeners.get(message.method) ?? []) listener(message.params, message.sessionId);
      return;
    }
    const question = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) question?.reject(new Error(message.error.message));
    else question?.resolve(message.result);
  }
}
