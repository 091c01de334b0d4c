import type { daemons, runs } from '../../shared/channels/runs.ts';
import type { DaemonState } from '../../shared/runs.ts';
import type { Root } from '../root.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function runHandlers({ tasks, workspace, workspaceTasks }: Root): Handlers<typeof runs> {
  return {
    async runProject(mode: unknown) {
      const planned = await workspace.planRun(mode === 'build' ? 'build' : 'run');
      return 'error' in planned ? { ok: false, error: planned.error } : cannotYet('run a project')();
    },
    attachAppLog: notYet({ ok: false, reason: 'This version of Tarvik cannot follow an app yet.' }),
    detachAppLog: notYet(undefined),
    runTask: (taskId) => workspaceTasks.run(taskId),
    cancelTask: (taskId) => tasks.runner.cancel(taskId),
  };
}

export function daemonHandlers(): Handlers<typeof daemons> {
  const none: DaemonState = { jvms: [], memoryBytes: 0, stopOnQuit: false, surveying: false };
  return {
    state: notYet(none),
    refresh: notYet(none),
    stop: notYet(0),
    stopOwn: notYet(0),
    watch: notYet(undefined),
    setStopOnQuit: notYet(undefined),
  };
}
