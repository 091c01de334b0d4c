import { resolve } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { Task } from '../../shared/workspace.ts';
import type { TaskStream } from './task-stream.ts';

/** Runs the tasks that a workspace lists. */
export class TaskRunner {
  constructor(private stream: TaskStream) {}

  isRunning(taskId: string): boolean {
    return this.stream.isRunning(taskId);
  }

  run(task: Task): Outcome {
    const busy: Outcome = { ok: false, error: `"${task.name}" is already running.` };
    if (this.isRunning(task.id)) return busy;
    this.stream.log(task.id, `${[task.command, ...task.args].join(' ')}\n`);
    const command = task.command.startsWith('.') ? resolve(task.cwd, task.command) : task.command;
    const start = this.stream.launch(task.id, command, task.args, {
      cwd: task.cwd,
      env: task.env,
      // A task that names no matcher is read by all of them.
      matchers: task.problemMatchers?.length ? task.problemMatchers : undefined,
    });
    if (start.ok) return { ok: true };
    return start.busy ? busy : { ok: false, error: start.error ?? 'Could not start task.' };
  }

  cancel(taskId: string): void {
    this.stream.cancel(taskId);
  }

  /** Ends everything that runs, the steps of a run included. */
  disposeAll(): void {
    this.stream.cancelAll();
  }
}
