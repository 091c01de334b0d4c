import type { NativeTaskBatch, SurveyedJvm, TaskStart } from '../../shared/tasks.ts';

export interface TasksCore {
  taskStart(
    taskId: string,
    command: string,
    args: string[],
    cwd?: string,
    env?: Record<string, string>,
    matchers?: string[],
    openInput?: boolean, // its input never ends; otherwise it is empty
    interrupts?: boolean, // stopped as with Ctrl+C, with time to put back what it has moved aside
  ): TaskStart; // sync
  taskNext(ms: number): Promise<NativeTaskBatch | null>; // long poll, 250
  taskLog(taskId: string, text: string): void; // sync, and so are the rest of this block
  taskEnd(taskId: string, code: number | null, cancelled: boolean): void; // of what is no program: after all it said
  taskRunning(taskId: string): boolean;
  taskRunningIds(): string[];
  taskCancel(taskId: string): void;
  taskCancelAll(): void;
  taskShutdown(): void;

  buildJvms(): Promise<SurveyedJvm[]>;
  stopBuildJvms(pids: number[], graceMs?: number): Promise<number>; // how many stopped
}
