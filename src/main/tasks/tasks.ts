import type { NativeCore } from '../../core/core.ts';
import { endLines, isRunSession, worktreeLogOf } from '../../shared/consoles.ts';
import type { TaskBatch } from '../../shared/runs.ts';
import type { NativeTaskBatch } from '../../shared/tasks.ts';
import { ConsoleLogs } from './console-logs.ts';
import { Recap } from './recap.ts';
import { RunMonitor, type RunProgress } from './run-monitor.ts';
import { Speakers } from './speakers.ts';
import { TaskRunner } from './task-runner.ts';
import { TaskStream } from './task-stream.ts';

export interface Tasks {
  stream: TaskStream;
  runner: TaskRunner;
  logs: ConsoleLogs;
  monitor: RunMonitor;
  recap: Recap;
  /** Hears how the run gets on. */
  progress(progress: RunProgress): void;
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
    // What a watcher complained about is mended without it by and by; a run that was stopped has built before.
    const stopped = told.exits
      .filter((exit) => exit.cancelled && !isRunSession(exit.taskId))
      .map((exit) => exit.taskId);
    const batch = {
      output,
      exits: told.exits.map((exit) => speakers.ended(exit)),
      problems: told.problems.filter(({ taskId }) => !stopped.includes(taskId)),
      resets: [...told.resets, ...stopped],
    };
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
  const progress = (progress: RunProgress) => {
    monitor.progress(progress);
    const { app } = monitor;
    if (app && progress.ended !== undefined) page.push({ output: [], exits: [], problems: [], resets: [], app });
  };
  return { progress, stream, runner: new TaskRunner(stream), logs, monitor, recap, clear };
}
