import { noScreen, type TerminalColors, type TerminalScreen, type TerminalSnapshot } from '../../shared/terminals.ts';
import type { FromMirrorWorker, ToMirrorWorker } from './mirror-messages.ts';
import { Mirror, mirrorBacklog, type MirrorCallbacks, type ScreenMirror } from './mirror.ts';

type Wait = {
  answer: (value: TerminalSnapshot | TerminalScreen | null) => void;
  first?: (screen: TerminalSnapshot) => void;
};

/** The host's side of a mirror that parses on a worker thread, or on this one once the worker has died. */
export class RemoteMirror implements ScreenMirror {
  #backlog;
  #waits = new Map<number, Wait>();
  #token = 0;
  /** Who answers the program's queries by the last request, so that a replacement goes on the same way. */
  #answering = true;
  #colors: TerminalColors | undefined;
  #local: Mirror | undefined;
  #disposed = false;

  constructor(
    private id: string,
    private cols: number,
    private rows: number,
    private callbacks: MirrorCallbacks,
    private tell: (message: ToMirrorWorker) => void,
    private leave: () => void,
  ) {
    this.#backlog = mirrorBacklog(callbacks.flow);
    tell({ kind: 'create', id, cols, rows });
  }

  write(data: string): void {
    if (this.#disposed) return;
    if (this.#local) return this.#local.write(data);
    this.#backlog.wrote(data.length);
    this.tell({ kind: 'write', id: this.id, data });
  }

  resize(cols: number, rows: number): void {
    if (cols < 1 || rows < 1) return;
    Object.assign(this, { cols, rows });
    if (this.#local) this.#local.resize(cols, rows);
    else this.tell({ kind: 'resize', id: this.id, cols, rows });
  }

  async snapshot(first: (screen: TerminalSnapshot) => void): Promise<TerminalSnapshot> {
    this.#answering = false;
    if (this.#local) return this.#local.snapshot(first);
    const snapshot = await this.#ask<TerminalSnapshot>('snapshot', first);
    return snapshot ?? { cols: this.cols, rows: this.rows, data: '' };
  }

  async picture(): Promise<TerminalSnapshot> {
    if (this.#local) return this.#local.picture();
    return (await this.#ask<TerminalSnapshot>('picture')) ?? { cols: this.cols, rows: this.rows, data: '' };
  }

  async screen(): Promise<TerminalScreen> {
    if (this.#local) return this.#local.screen();
    return (await this.#ask<TerminalScreen>('screen')) ?? noScreen();
  }

  colors(colors: TerminalColors): void {
    this.#colors = colors;
    if (this.#local) this.#local.colors(colors);
    else this.tell({ kind: 'colors', id: this.id, colors });
  }

  clear(): void {
    if (this.#local) this.#local.clear();
    else this.tell({ kind: 'clear', id: this.id });
  }

  release(): void {
    this.#answering = true;
    if (this.#local) this.#local.release();
    else this.tell({ kind: 'release', id: this.id });
  }

  dispose(): void {
    this.#disposed = true;
    this.leave();
    if (this.#local) return this.#local.dispose();
    this.tell({ kind: 'dispose', id: this.id });
    this.#endWaits();
  }

  receive(message: FromMirrorWorker): void {
    switch (message.kind) {
      case 'reply':
        this.callbacks.reply(message.data);
        break;
      case 'parsed':
        this.#backlog.acknowledged(message.chars);
        break;
      case 'first':
        this.#waits.get(message.token)?.first?.(message.screen);
        break;
      default:
        this.#waits.get(message.token)?.answer(message.kind === 'screen' ? message.screen : message.snapshot);
        this.#waits.delete(message.token);
    }
  }

  /** The worker died with the screen it held; only later output shows in the new one. */
  orphan(): void {
    this.#endWaits();
    this.#backlog.reset();
    if (this.#disposed) return;
    this.#local = new Mirror(this.cols, this.rows, this.callbacks, this.#answering);
    if (this.#colors) this.#local.colors(this.#colors);
  }

  /** Null when there is nobody to answer any more. */
  #ask<T>(kind: 'snapshot' | 'picture' | 'screen', first?: Wait['first']): Promise<T | null> {
    if (this.#disposed) return Promise.resolve(null);
    const token = ++this.#token;
    return new Promise((resolve) => {
      this.#waits.set(token, { answer: resolve as Wait['answer'], first });
      this.tell({ kind, id: this.id, token });
    });
  }

  #endWaits(): void {
    for (const { answer } of this.#waits.values()) answer(null);
    this.#waits.clear();
  }
}
