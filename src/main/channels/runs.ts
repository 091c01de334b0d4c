import type { daemons, runs } from '../../shared/channels/runs.ts';
import type { DaemonState } from '../../shared/runs.ts';
import type { Root } from '../root.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

/** What is built and run is the folder in the window, with its devices and variants. */
export const NOT_OPEN = { ok: false, error: 'The window has moved on to another folder.' } as const;

export function runHandlers({ folders, tasks, workspace, workspaceTasks }: Root): Handlers<typeof runs> {
  return {
    async runProject(mode: unknown) {
      if (!folders.isOpen(this.folder)) return NOT_OPEN;
      const planned = await workspace.planRun(mode === 'build' ? 'build' : 'run');
      return 'error' in planned ? { ok: false, error: planned.error } : cannotYet('run a project')();
    },
    attachAppLog: notYet({ ok: false, reason: 'This version of Tarvik cannot follow an app yet.' }),
    detachAppLog: notYet(undefined),
    runTask(taskId) {
      return folders.isOpen(this.folder) ? workspaceTasks.run(taskId) : NOT_OPEN;
    },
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
