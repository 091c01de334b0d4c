import { setTimeout as sleep } from 'node:timers/promises';
import type { NativeCore } from '../../core/core.ts';
import { isCommitSession, sessionName, worktreeLogOf } from '../../shared/consoles.ts';
import type { NativeTaskBatch, TaskStart } from '../../shared/tasks.ts';

/** Whoever waits hears at once; this only ends a wait now and then. */
const POLL_MS = 60_000;
const PATIENCE_MS = 1_000;
/** How much of a program's output its starter can have back: the end of it says how it went. */
const COLLECT_LIMIT = 256 * 1024;

export interface LaunchOptions {
  cwd?: string;
  env?: Record<string, string>;
  /** For what watches: it would end with its input. */
  openInput?: boolean;
  /** For what puts back what it has moved aside when it is stopped as in a terminal. */
  interrupts?: boolean;
  /** Problem matchers by name: none given are all, an empty list is none. */
  matchers?: string[];
  /** Shows output and problems as this console's, and keeps the program's end from the page: one step of a run. */
  console?: string;
  /** What the developer calls it. */
  name?: string;
  /** Gives the program's output to whoever waits for its end. */
  collect?: boolean;
  /** Answers what is shown of what it says. */
  pick?(output: string): string;
}

export interface TaskOutcome {
  code: number | null;
  cancelled: boolean;
  output?: string;
}

/** The program could not be started at all; the message is one sentence for the developer. */
class TaskStartFailure extends Error {}

/** The one way by which the main process starts programs for the developer, and hears from them. */
export class TaskStream {
  #pumping = false;
  #polling: Promise<void> | null = null;
  #waiting = new Map<string, ((outcome: TaskOutcome) => void)[]>();
  #consoles = new Map<string, string>();
  #names = new Map<string, string>();
  #folders = new Map<string, string>();
  #collected = new Map<string, string>();
  #picks = new Map<string, NonNullable<LaunchOptions['pick']>>();
  /** Consoles in which a sequence of programs is under way, also between two of them. */
  #sequences = new Set<string>();
  /** Asked to end, and not yet at their end. */
  #stopping = new Set<string>();
  /** By the id that is to start: who waits for such an end. */
  #starts = new Map<string, { dropped: boolean }>();
  #consoleOf = (taskId: string): string => this.#consoles.get(taskId) ?? taskId;

  constructor(
    private native: () => NativeCore,
    private sink: (batch: NativeTaskBatch) => void,
    private launched?: (command: string, ended: Promise<unknown>) => void,
    /** Whoever shows the output is still busy with what it had: the programs wait too, rather than fill the memory. */
    private keepUp?: () => Promise<unknown>,
  ) {}

  /** Begins at start-up, not at the first task: a console speaks before its program exists. */
  pump(): void {
    if (this.#polling) return;
    this.#pumping = true;
    this.#polling = this.#poll();
  }

  /** Waits for the poll in flight, which must not outlive the process, and answers everyone who still waits. */
  async stop(): Promise<void> {
    this.#pumping = false;
    this.native().taskShutdown();
    await this.#polling;
    this.#giveUp();
  }

  launch(taskId: string, command: string, args: string[], options: LaunchOptions = {}): TaskStart {
    const { cwd, env, matchers, openInput, interrupts, console, name, collect, pick } = options;
    const start = this.native().taskStart(
      taskId,
      command,
      [...args],
      cwd,
      env && { ...env },
      matchers && [...matchers],
      openInput,
      interrupts,
    );
    if (!start.ok) return start;
    // Nothing is heard of the program before this turn of the event loop ends.
    if (console !== undefined) this.#consoles.set(taskId, console);
    if (name !== undefined) this.#names.set(taskId, name);
    if (cwd !== undefined) this.#folders.set(taskId, cwd);
    if (collect) this.#collected.set(taskId, '');
    if (pick) this.#picks.set(taskId, pick);
    try {
      this.launched?.(command, this.wait(taskId));
    } catch {
      // Whoever watches launches has no say in them.
    }
    return start;
  }

  /** Runs a program to its end; a start that is refused throws `TaskStartFailure`. */
  run(taskId: string, command: string, args: string[], options?: LaunchOptions): Promise<TaskOutcome> {
    const start = this.launch(taskId, command, args, options);
    if (start.ok) return this.wait(taskId);
    const reason = start.busy ? 'Something is already running here.' : start.error;
    return Promise.reject(new TaskStartFailure(reason ?? 'The program could not be started.'));
  }

  /** Settles when that session ends, however it ends. */
  wait(taskId: string): Promise<TaskOutcome> {
    return new Promise((resolve) => {
      this.#waiting.set(taskId, [...(this.#waiting.get(taskId) ?? []), resolve]);
    });
  }

  log(taskId: string, text: string): void {
    this.native().taskLog(taskId, text);
  }

  isRunning(taskId: string): boolean {
    return this.native().taskRunning(taskId);
  }

  runningIds(): string[] {
    return this.native().taskRunningIds();
  }

  /** What the page can stop: a step is not, but the sequence that it belongs to. */
  shownIds(): string[] {
    return [...this.runningIds().filter((id) => !this.#consoles.has(id)), ...this.#sequences];
  }

  /** The commits whose hooks may be running, and where. */
  commits(): { taskId: string; root: string }[] {
    return [...this.#folders]
      .filter(([taskId]) => isCommitSession(taskId) && this.isRunning(taskId))
      .map(([taskId, root]) => ({ taskId, root }));
  }

  shownIn(console: string): string[] {
    return this.shownIds().filter((id) => worktreeLogOf(id) === console);
  }

  nameOf(taskId: string): string {
    return this.#names.get(taskId) ?? sessionName(taskId);
  }

  /** Settles once the page has been told all that was said there until now: what it adds itself stands below that. */
  async told(taskId: string): Promise<void> {
    const mark = `${taskId}#told`;
    this.#consoles.set(mark, worktreeLogOf(taskId));
    const told = this.wait(mark);
    this.end(mark, { code: 0, cancelled: false });
    await told;
  }

  cancel(taskId: string): void {
    const start = this.#starts.get(taskId);
    if (start) start.dropped = true;
    if (this.isRunning(taskId) || this.#sequences.has(taskId)) this.#stopping.add(taskId);
    this.native().taskCancel(taskId);
  }

  /**
   * Whoever starts right after a Stop, of the same id or of `stopped`, waits here for that end. False: another Stop has
   * taken the start back.
   */
  async afterStop(taskId: string, stopped = taskId): Promise<boolean> {
    if (!this.#stopping.has(stopped)) return true;
    const start = { dropped: false };
    this.#starts.set(taskId, start);
    await this.wait(stopped);
    if (this.#starts.get(taskId) === start) this.#starts.delete(taskId);
    return !start.dropped;
  }

  /** Ends every program whose id begins so, and waits until they have ended. */
  async endThoseOf(prefix: string): Promise<void> {
    const ids = this.runningIds().filter((id) => id.startsWith(prefix));
    const ended = ids.map((id) => this.wait(id));
    for (const id of ids) this.cancel(id);
    await Promise.all(ended);
  }

  cancelAll(): void {
    this.native().taskCancelAll();
  }

  /** What follows in this console is a sequence of programs, until its `end`. */
  begin(taskId: string): void {
    this.#sequences.add(taskId);
  }

  /** Told after all that was said before, like the end of a program. */
  end(taskId: string, { code, cancelled }: Pick<TaskOutcome, 'code' | 'cancelled'>): void {
    this.native().taskEnd(taskId, code, cancelled);
  }

  deliver(batch: NativeTaskBatch): void {
    for (const { taskId, stream, chunk } of batch.output) {
      const text = this.#collected.get(taskId);
      if (text === undefined || stream === 'system') continue;
      const all = text + chunk;
      // Cut only now and then: each cut copies what is kept.
      this.#collected.set(taskId, all.length > 2 * COLLECT_LIMIT ? all.slice(-COLLECT_LIMIT) : all);
    }
    this.sink({
      output: batch.output.flatMap((said) => {
        const folder = this.#folders.get(said.taskId);
        const pick = said.stream === 'stdout' ? this.#picks.get(said.taskId) : undefined;
        const chunk = pick ? pick(said.chunk) : said.chunk;
        if (chunk === '') return [];
        return { ...said, chunk, taskId: this.#consoleOf(said.taskId), ...(folder !== undefined && { folder }) };
      }),
      exits: batch.exits.filter((exit) => !this.#consoles.has(exit.taskId)),
      problems: batch.problems.map((problem) => ({ ...problem, taskId: this.#consoleOf(problem.taskId) })),
      resets: [...new Set(batch.resets.map(this.#consoleOf))],
    });
    for (const { taskId, code, cancelled } of batch.exits) {
      this.#sequences.delete(taskId);
      this.#stopping.delete(taskId);
      const output = this.#collected.get(taskId)?.slice(-COLLECT_LIMIT);
      const waiting = this.#waiting.get(taskId) ?? [];
      const known = [this.#consoles, this.#names, this.#folders, this.#collected, this.#picks, this.#waiting];
      for (const entries of known) entries.delete(taskId);
      for (const answer of waiting) answer({ code, cancelled, ...(output !== undefined && { output }) });
    }
  }

  async #poll(): Promise<void> {
    try {
      while (this.#pumping) {
        const batch = await this.native().taskNext(POLL_MS);
        if (!batch) continue;
        this.deliver(batch);
        // A page that hangs slows the programs down, but stops none.
        await Promise.race([this.keepUp?.(), sleep(PATIENCE_MS, null, { ref: false })]);
      }
    } catch (error) {
      console.error('Tarvik no longer hears from the programs it runs:', error);
      this.#pumping = false;
      this.#giveUp();
    }
  }

  #giveUp(): void {
    const waiting = [...this.#waiting.values()].flat();
    this.#waiting.clear();
    for (const answer of waiting) answer({ code: null, cancelled: true });
  }
}
