import { buildJvms, stopBuildJvms } from './build-jvms.ts';
import type { TasksCore } from './contract.ts';
import { Sessions } from './sessions.ts';

const sessions = new Sessions();

export const tasks: TasksCore = {
  taskStart: (...launch) => sessions.start(...launch),
  taskNext: (ms) => sessions.next(ms),
  taskLog: (id, text) => sessions.log(id, text),
  taskEnd: (taskId, code, cancelled) => sessions.end({ taskId, code, cancelled }),
  taskRunning: (id) => sessions.isRunning(id),
  taskRunningIds: () => sessions.ids(),
  taskCancel: (id) => sessions.cancel(id),
  taskCancelAll: () => sessions.cancelAll(),
  taskShutdown: () => sessions.close(),
  buildJvms,
  stopBuildJvms,
};
