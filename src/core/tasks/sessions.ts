import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { NativeTaskBatch, TaskStart } from '../../shared/tasks.ts';
import { Batches } from './batches.ts';
import { guard } from './guard.ts';
import { ProblemReader } from './matchers.ts';
import type { Finding } from './matchers.ts';
import { ownerFolders } from './owner-folders.ts';
import { Program } from './program.ts';

/** More rows than anyone reads; a linter let loose on a whole disk would drown the editor. */
const MOST_PROBLEMS = 10_000;

/** Everything that runs for the developer, one program an id. */
export class Sessions {
  /** An id is free again once its end has been told, not before: its readers must not mix two runs. */
  #running = new Map<string, Program>();
  #batches = new Batches((batch) => this.#told(batch));
  #paused = false;
  #closed = false;

  start(
    id: string,
    command: string,
    args: string[],
    cwd?: string,
    env?: Record<string, string>,
    matchers?: string[],
    openInput?: boolean,
    interrupts?: boolean,
  ): TaskStart {
    if (this.#closed) return { ok: false, busy: false, error: 'Tarvik is quitting.' };
    if (this.#running.has(id)) return { ok: false, busy: true, error: null };
    const folder = cwd ?? homedir();
    const readers = matchers?.length === 0 ? null : this.#problemReaders(id, folder, matchers);
    const launch = { command, args, cwd: folder, env: { ...process.env, ...env }, openInput, interrupts };
    const program = Program.start(launch, guard, {
      output: (stream, chunk) => {
        this.#batches.say(id, stream, chunk);
        readers?.[stream].read(chunk);
        if (!this.#paused && this.#batches.crowded) this.#pause();
      },
      ended: (code, cancelled) => {
        readers?.stdout.end();
        readers?.stderr.end();
        this.#batches.end({ taskId: id, code, cancelled });
      },
    });
    if (typeof program === 'string') return { ok: false, busy: false, error: program };
    this.#running.set(id, program);
    if (readers) this.#batches.reset(id);
    if (this.#paused) program.pause();
    return { ok: true, busy: false, error: null };
  }

  next(ms: number): Promise<NativeTaskBatch | null> {
    return this.#batches.next(ms);
  }

  log(id: string, text: string): void {
    this.#batches.narrate(id, text);
  }

  end(exit: NativeTaskBatch['exits'][number]): void {
    this.#batches.end(exit);
  }

  isRunning(id: string): boolean {
    return this.#running.has(id);
  }

  ids(): string[] {
    return [...this.#running.keys()];
  }

  /** Whoever asks twice does not want to wait. */
  cancel(id: string): void {
    const program = this.#running.get(id);
    if (program?.isCancelled) program.hurry();
    else program?.cancel();
  }

  cancelAll(): void {
    for (const program of this.#running.values()) program.cancel();
  }

  /** The polite signal now; the guard sees to what ignores it after this process has gone. */
  close(): void {
    this.#closed = true;
    this.cancelAll();
    this.#batches.close();
  }

  /** Two streams are two texts: a line of one never continues the other's. */
  #problemReaders(taskId: string, folder: string, matchers?: string[]) {
    const seen = new Set<string>();
    const files = new Map<string, boolean>();
    const folderOf = ownerFolders(folder);
    const found = (finding: Finding, owner?: string) => {
      const file = resolve(folderOf(owner), finding.file);
      const key = `${file}:${finding.line}:${finding.column}:${finding.message}`;
      if (seen.has(key) || seen.size >= MOST_PROBLEMS) return;
      if (!files.has(file)) files.set(file, statSync(file, { throwIfNoEntry: false })?.isFile() ?? false);
      if (!files.get(file)) return;
      seen.add(key);
      this.#batches.report({ ...finding, file, taskId });
    };
    const afresh = () => {
      if (seen.size === 0) return;
      seen.clear();
      files.clear();
      this.#batches.reset(taskId);
    };
    const reader = () => new ProblemReader(found, matchers, afresh);
    return { stdout: reader(), stderr: reader() };
  }

  #pause(): void {
    this.#paused = true;
    for (const program of this.#running.values()) program.pause();
  }

  #told(batch: NativeTaskBatch): void {
    for (const exit of batch.exits) this.#running.delete(exit.taskId);
    if (!this.#paused || this.#batches.crowded) return;
    this.#paused = false;
    for (const program of this.#running.values()) program.resume();
  }
}
