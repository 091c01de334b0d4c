import type { NativeCore } from '../../core/core.ts';
import { endLines, worktreeLogOf } from '../../shared/consoles.ts';
import type { TaskBatch } from '../../shared/runs.ts';
import type { NativeTaskBatch } from '../../shared/tasks.ts';
import { ConsoleLogs } from './console-logs.ts';
import { Recap } from './recap.ts';
import { RunMonitor } from './run-monitor.ts';
import { Speakers } from './speakers.ts';
import { TaskRunner } from './task-runner.ts';
import { TaskStream } from './task-stream.ts';

export interface Tasks {
  stream: TaskStream;
  runner: TaskRunner;
  logs: ConsoleLogs;
  monitor: RunMonitor;
  recap: Recap;
  /** Empties a console, for what follows. */
  clear(console: string): void;
}

/** What runs for the developer, and everyone who listens to it: the run monitor, the logs and then the page. */
export function createTasks(
  native: () => NativeCore,
  page: { push: (batch: TaskBatch) => void; keepUp?: () => Promise<unknown> },
  launched?: (command: string, ended: Promise<unknown>) => void,
): Tasks {
  const logs = new ConsoleLogs();
  const monitor = new RunMonitor();
  const recap = new Recap();
  const speakers = new Speakers(
    (console) => stream.shownIn(console),
    (taskId) => stream.nameOf(taskId),
  );
  const tell = (told: NativeTaskBatch) => {
    const output = told.output.map((said) => speakers.take(said)).filter(({ chunk }) => chunk !== '');
    const batch = { ...told, output, exits: told.exits.map((exit) => speakers.ended(exit)) };
    for (const { taskId, chunk } of batch.output) {
      monitor.output(taskId, chunk);
      logs.write(worktreeLogOf(taskId), chunk);
    }
    for (const exit of batch.exits) logs.write(worktreeLogOf(exit.taskId), endLines(exit));
    recap.note(batch);
    page.push(batch);
  };
  const stream: TaskStream = new TaskStream(native, tell, launched, page.keepUp);
  const clear = (console: string) => {
    recap.forget(console);
    page.push({ output: [], exits: [], problems: [], resets: [], cleared: [console] });
  };
  return { stream, runner: new TaskRunner(stream), logs, monitor, recap, clear };
}
