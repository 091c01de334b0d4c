import { worktreeLogOf } from '../../shared/consoles.ts';
import type { NativeTaskBatch } from '../../shared/tasks.ts';

type Output = NativeTaskBatch['output'][number];

/** Ends a line in its middle, and its colours with it. */
const BREAK = '\x1b[0m\n';

/** Several programs speak in one console: who begins while another's question or progress stands there, begins a line. */
export class Speakers {
  /** By console: whose line has no end yet. */
  #unfinished = new Map<string, string>();

  take(said: Output): Output {
    const console = worktreeLogOf(said.taskId);
    const speaker = this.#unfinished.get(console);
    if (said.chunk.endsWith('\n')) this.#unfinished.delete(console);
    else this.#unfinished.set(console, said.taskId);
    const interrupts = speaker !== undefined && speaker !== said.taskId && !said.chunk.startsWith('\n');
    return interrupts ? { ...said, chunk: BREAK + said.chunk } : said;
  }

  /** The line that tells a program's end stands alone. */
  ended(taskId: string): void {
    this.#unfinished.delete(worktreeLogOf(taskId));
  }
}
