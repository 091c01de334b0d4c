import type { BuildProblem, NativeTaskBatch } from '../../shared/tasks.ts';

type Output = NativeTaskBatch['output'][number];
type Exit = NativeTaskBatch['exits'][number];
type Entry = { output: Output } | { exit: Exit } | { problem: BuildProblem } | { reset: string };

/** How long a batch gathers after its first entry, so that a line printed in pieces travels whole. */
const GATHER_MS = 12;
/** Every batch costs the page one redraw: never more than one a frame. */
const APART_MS = 17;
const BATCH_SIZE = 512 * 1024;
const CROWDED_SIZE = 4 * BATCH_SIZE;
const PIECE_SIZE = 64 * 1024;
/** How long a begun line waits for its rest: others speak in the same console, but never in the middle of it. */
const LINE_MS = 50;

interface BegunLine {
  text: string;
  timer: NodeJS.Timeout;
}

/** What programs said and how they ended, in the order it happened, handed out in batches to one reader. */
export class Batches {
  #entries: Entry[] = [];
  #size = 0;
  #gatheringSince = 0;
  #lastTaken = 0;
  #lastCrowded = 0;
  /** What each program's two streams have begun, without the line's end. */
  #begun = new Map<string, BegunLine>();
  #closed = false;
  #arrived: (() => void) | null = null;
  #interrupted: (() => void) | null = null;

  constructor(private taken: (batch: NativeTaskBatch) => void) {}

  /** More is waiting than the reader can take soon: who can pause should. */
  get crowded(): boolean {
    return this.#size > CROWDED_SIZE;
  }

  say(taskId: string, stream: Output['stream'], chunk: string): void {
    const key = keyOf(taskId, stream);
    const begun = this.#begun.get(key);
    const text = (begun?.text ?? '') + chunk;
    let end = text.lastIndexOf('\n') + 1;
    if (text.length - end > PIECE_SIZE) end = text.length;
    this.#tell(taskId, stream, text.slice(0, end));
    if (begun && end === 0) {
      begun.text = text;
      return;
    }
    clearTimeout(begun?.timer);
    this.#begun.delete(key);
    if (end === text.length) return;
    const timer = setTimeout(() => this.#waited(taskId, stream), LINE_MS);
    this.#begun.set(key, { text: text.slice(end), timer });
  }

  /** Tarvik's own words, which are whole lines. */
  narrate(taskId: string, text: string): void {
    this.#tell(taskId, 'system', text);
  }

  end(exit: Exit): void {
    for (const stream of ['stdout', 'stderr'] as const) this.#tellBegun(exit.taskId, stream);
    this.#add({ exit });
  }

  report(problem: BuildProblem): void {
    this.#add({ problem });
  }

  reset(taskId: string): void {
    this.#add({ reset: taskId });
  }

  /** The next batch; null when nothing came within `ms`, or when all is told and the reader is asked to leave. */
  async next(ms: number): Promise<NativeTaskBatch | null> {
    if (this.#entries.length === 0 && !this.#closed) await this.#sleep(ms, true);
    if (this.#entries.length === 0) return null;
    const due = Math.max(this.#gatheringSince + GATHER_MS, this.#lastTaken + APART_MS);
    const left = due - performance.now();
    if (left > 0 && !this.#closed) await this.#sleep(left, false);
    return this.#take();
  }

  /** A waiting reader is answered at once, and so is everyone who asks later. */
  close(): void {
    this.#closed = true;
    this.#interrupted?.();
  }

  #tell(taskId: string, stream: Output['stream'], chunk: string): void {
    if (!chunk) return;
    this.#size += chunk.length;
    const last = this.#entries.at(-1);
    if (last && 'output' in last && last.output.taskId === taskId && last.output.stream === stream) {
      if (last.output.chunk.length + chunk.length <= PIECE_SIZE) {
        last.output.chunk += chunk;
        return;
      }
    }
    this.#add({ output: { taskId, stream, chunk } });
  }

  /** A question, or progress: its rest may never come. A program that was paused has had no time for it. */
  #waited(taskId: string, stream: Output['stream']): void {
    const begun = this.#begun.get(keyOf(taskId, stream));
    if (begun && (this.crowded || performance.now() - this.#lastCrowded < LINE_MS)) begun.timer.refresh();
    else this.#tellBegun(taskId, stream);
  }

  #tellBegun(taskId: string, stream: Output['stream']): void {
    const key = keyOf(taskId, stream);
    const begun = this.#begun.get(key);
    if (!begun) return;
    clearTimeout(begun.timer);
    this.#begun.delete(key);
    this.#tell(taskId, stream, begun.text);
  }

  #add(entry: Entry): void {
    if (this.#entries.length === 0) this.#gatheringSince = performance.now();
    this.#entries.push(entry);
    this.#arrived?.();
  }

  #sleep(ms: number, untilArrival: boolean): Promise<void> {
    return new Promise((resolve) => {
      const wake = () => {
        clearTimeout(timer);
        this.#arrived = this.#interrupted = null;
        resolve();
      };
      const timer = setTimeout(wake, ms);
      this.#interrupted = wake;
      if (untilArrival) this.#arrived = wake;
    });
  }

  #take(): NativeTaskBatch {
    const batch: NativeTaskBatch = { output: [], exits: [], problems: [], resets: [] };
    let size = 0;
    let count = 0;
    for (const entry of this.#entries) {
      if ('output' in entry) {
        if (size > 0 && size + entry.output.chunk.length > BATCH_SIZE) break;
        size += entry.output.chunk.length;
        batch.output.push(entry.output);
      } else if ('exit' in entry) batch.exits.push(entry.exit);
      else if ('problem' in entry) batch.problems.push(entry.problem);
      else {
        // Whoever reads a batch takes its resets first.
        batch.problems = batch.problems.filter(({ taskId }) => taskId !== entry.reset);
        batch.resets.push(entry.reset);
      }
      count += 1;
    }
    this.#entries.splice(0, count);
    this.#lastTaken = this.#gatheringSince = performance.now();
    if (this.crowded) this.#lastCrowded = this.#lastTaken;
    this.#size -= size;
    this.taken(batch);
    return batch;
  }
}

const keyOf = (taskId: string, stream: string) => `${stream} ${taskId}`;
