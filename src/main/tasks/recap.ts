import { endLines, worktreeLogOf } from '../../shared/consoles.ts';
import type { BuildProblem, NativeTaskBatch } from '../../shared/tasks.ts';

/** About as much as a console of the page keeps. */
const LONGEST = 1024 * 1024;

/** What a page that was not there yet has missed: the newest output, and what the last builds complained about. */
export class Recap {
  #output: NativeTaskBatch['output'] = [];
  #length = 0;
  #problems: BuildProblem[] = [];

  note({ output, exits, problems, resets }: NativeTaskBatch): void {
    const ends = exits.map((exit) => ({ taskId: exit.taskId, stream: 'system' as const, chunk: endLines(exit) }));
    for (const said of [...output, ...ends]) {
      this.#output.push(said);
      this.#length += said.chunk.length;
    }
    while (this.#length > LONGEST) this.#length -= this.#output.shift()!.chunk.length;
    if (resets.length + problems.length > 0) {
      this.#problems = [...this.#problems.filter(({ taskId }) => !resets.includes(taskId)), ...problems];
    }
  }

  /** That console was cleared: what it held does not come back with a new page. */
  forget(console: string): void {
    this.#output = this.#output.filter(({ taskId }) => worktreeLogOf(taskId) !== console);
    this.#length = this.#output.reduce((length, { chunk }) => length + chunk.length, 0);
  }

  get batch(): NativeTaskBatch {
    return { output: this.#output, exits: [], problems: this.#problems, resets: [] };
  }
}
