import { resolve } from 'node:path';
import { worktreeLogOf } from '../../shared/consoles.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Task } from '../../shared/workspace.ts';
import type { TaskOutcome, TaskStream } from './task-stream.ts';

/** Programs print no colours into anything but a terminal unless told to; our consoles show them. */
const COLOURS = { FORCE_COLOR: '1', CLICOLOR_FORCE: '1', CARGO_TERM_COLOR: 'always' };
/** And Python keeps to itself what it prints until there is a lot of it. */
const AT_ONCE = { PYTHONUNBUFFERED: '1' };

/** Has programs speak as they would in a terminal. Whoever has said anything about it already is right. */
function asInTerminal(): Record<string, string> {
  const { env } = process;
  const wanted = env['NO_COLOR'] === undefined ? { ...COLOURS, ...AT_ONCE } : AT_ONCE;
  return Object.fromEntries(Object.entries(wanted).filter(([name]) => env[name] === undefined));
}

/** Runs the tasks that a workspace lists. */
export class TaskRunner {
  #started = new Set<string>();

  constructor(private stream: TaskStream) {}

  isRunning(taskId: string): boolean {
    return this.stream.isRunning(taskId);
  }

  hasStarted(taskId: string): boolean {
    return this.#started.has(taskId);
  }

  /** @param ended hears how a started one ends, and what it said */
  async run(task: Task, ended?: (outcome: TaskOutcome) => void): Promise<Outcome> {
    const busy: Outcome = { ok: false, error: `"${task.name}" is already running.` };
    if (!(await this.stream.afterStop(task.id))) return { ok: false, error: `"${task.name}" was stopped.` };
    if (this.isRunning(task.id)) return busy;
    // Many packages of one repository have a "dev": the line says whose it is.
    const place = /^.+: /.exec(task.name)?.[0] ?? '';
    this.stream.log(task.id, `${place}${[task.command, ...task.args].join(' ')}\n`);
    const command = task.command.startsWith('.') ? resolve(task.cwd, task.command) : task.command;
    const start = this.stream.launch(task.id, command, task.args, {
      cwd: task.cwd,
      env: { ...asInTerminal(), ...task.env },
      openInput: true,
      collect: ended !== undefined,
      name: task.name,
      // A task that names no matcher is read by all of them.
      matchers: task.problemMatchers?.length ? task.problemMatchers : undefined,
    });
    if (start.ok) {
      this.#started.add(task.id);
      if (ended) void this.stream.wait(task.id).then(ended);
      return { ok: true };
    }
    await this.stream.told(task.id);
    return start.busy ? busy : { ok: false, error: start.error ?? 'Could not start task.' };
  }

  cancel(taskId: string): void {
    this.stream.cancel(taskId);
  }

  /** Ends the tasks of a checkout. What others do there, a commit or its set-up, comes to its own end. */
  cancelIn(console: string): void {
    for (const id of this.#started) if (worktreeLogOf(id) === console) this.cancel(id);
  }

  /** Ends everything that runs, the steps of a run included. */
  disposeAll(): void {
    this.stream.cancelAll();
  }
}
