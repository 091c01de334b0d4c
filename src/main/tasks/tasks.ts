import type { NativeCore } from '../../core/core.ts';
import { endMarker, worktreeLogOf } from '../../shared/consoles.ts';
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
}

/** What runs for the developer, and everyone who listens to it: the run monitor, the logs and then the page. */
export function createTasks(
  native: () => NativeCore,
  page: { push: (batch: NativeTaskBatch) => void; keepUp?: () => Promise<unknown> },
  launched?: (command: string) => void,
): Tasks {
  const logs = new ConsoleLogs();
  const monitor = new RunMonitor();
  const recap = new Recap();
  const speakers = new Speakers();
  const tell = (told: NativeTaskBatch) => {
    const batch = { ...told, output: told.output.map((said) => speakers.take(said)) };
    for (const { taskId, chunk } of batch.output) {
      monitor.output(taskId, chunk);
      logs.write(worktreeLogOf(taskId), chunk);
    }
    for (const { taskId, code, cancelled } of batch.exits) {
      logs.write(worktreeLogOf(taskId), endMarker(taskId, code, cancelled));
      speakers.ended(taskId);
    }
    recap.note(batch);
    page.push(batch);
  };
  const stream = new TaskStream(native, tell, launched, page.keepUp);
  return { stream, runner: new TaskRunner(stream), logs, monitor, recap };
}
