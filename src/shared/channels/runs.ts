import type { Outcome } from '../outcome.ts';
import type { AppLogStart, DaemonState, TaskAtWork, TaskBatch } from '../runs.ts';
import { event, message, request } from './kinds.ts';

export const runs = {
  runProject: request<(mode: 'run' | 'build') => Outcome>('run:project'),
  attachAppLog: request<() => AppLogStart>('appLog:attach'),
  /** Dropped by hand, it begins anew where it is wanted again; else it goes on. */
  detachAppLog: message<(dropped?: boolean) => void>('appLog:detach'),
  runTask: request<(taskId: string) => Outcome>('task:run'),
  cancelTask: request<(taskId: string) => void>('task:cancel'),
  /**
   * What would be lost if Tarvik ended, or if these folders were closed while others stay open. An app that runs goes on
   * without its log, and a sync is begun again.
   */
  atWork: request<(closed?: string[], open?: string[]) => TaskAtWork[]>('task:atWork'),
  /** Ends the tasks and the run of folders that were closed, unless their checkout is open by another folder. */
  endTasks: message<(closed: string[], open: string[]) => void>('task:endAll'),
  clearConsole: message<(console: string) => void>('task:clear'),
  onTaskBatch: event<(batch: TaskBatch) => void>('task:batch'),
};

export const daemons = {
  state: request<() => DaemonState>('daemons:state'),
  refresh: request<() => DaemonState>('daemons:refresh'),
  stop: request<(pids: Iterable<number>) => number>('daemons:stop', (pids) => [[...pids]]),
  stopOwn: request<() => number>('daemons:stopOwn'),
  watch: message<(on: boolean) => void>('daemons:watch'),
  setStopOnQuit: message<(on: boolean) => void>('daemons:stopOnQuit'),
  onState: event<(state: DaemonState) => void>('daemons:state'),
};
