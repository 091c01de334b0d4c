import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { FromMirrorWorker, ToMirrorWorker } from './mirror-messages.ts';
import { Mirror, type MirrorCallbacks, type ScreenMirror } from './mirror.ts';
import { RemoteMirror } from './remote-mirror.ts';

const SHELLS_PER_WORKER = 3;
/** Leaves two processors to the rest of the machine. */
const MAX_WORKERS = Math.max(1, Math.min(4, availableParallelism() - 2));

type Thread = { worker: Worker; mirrors: Map<string, RemoteMirror> };

/** Spreads the screen mirrors over worker threads, and parses on this thread where none can run. */
export class MirrorPool {
  #threads: Thread[] = [];
  #broken = false;

  constructor(
    private script: URL,
    private maxWorkers = MAX_WORKERS,
  ) {}

  readonly make = (id: string, cols: number, rows: number, callbacks: MirrorCallbacks): ScreenMirror => {
    const thread = this.#pick();
    if (!thread) return new Mirror(cols, rows, callbacks);
    const tell = (message: ToMirrorWorker) => thread.worker.postMessage(message);
    const mirror = new RemoteMirror(id, cols, rows, callbacks, tell, () => thread.mirrors.delete(id));
    thread.mirrors.set(id, mirror);
    return mirror;
  };

  #pick(): Thread | undefined {
    const shells = this.#threads.reduce((sum, { mirrors }) => sum + mirrors.size, 0);
    const wanted = Math.min(this.maxWorkers, Math.floor(shells / SHELLS_PER_WORKER) + 1);
    const started = !this.#broken && this.#threads.length < wanted ? this.#start() : undefined;
    return started ?? [...this.#threads].sort((a, b) => a.mirrors.size - b.mirrors.size)[0];
  }

  #start(): Thread | undefined {
    try {
      const worker = new Worker(this.script);
      const thread: Thread = { worker, mirrors: new Map() };
      worker.on('message', (message: FromMirrorWorker) => thread.mirrors.get(message.id)?.receive(message));
      worker.on('error', (error) => {
        console.warn('[pty host] mirror worker failed; its shells now parse on the host thread:', error);
        this.#lose(thread);
      });
      worker.on('exit', () => this.#lose(thread));
      worker.unref();
      this.#threads.push(thread);
      return thread;
    } catch (error) {
      console.warn('[pty host] mirror worker could not start; parsing on the host thread:', error);
      this.#broken = true;
      return undefined;
    }
  }

  #lose(thread: Thread): void {
    const at = this.#threads.indexOf(thread);
    if (at < 0) return;
    this.#threads.splice(at, 1);
    this.#broken ||= this.#threads.length === 0;
    for (const mirror of thread.mirrors.values()) mirror.orphan();
    thread.mirrors.clear();
  }
}
