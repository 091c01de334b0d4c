import type { daemons as declaredDaemons, runs } from '../../shared/channels/runs.ts';
import { isRunSession, isSync, RUN_SESSION_ID, worktreeLogOf } from '../../shared/consoles.ts';
import type { Root } from '../root.ts';
import type { Planned } from '../runs/run.ts';
import { isOn, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

/** What is built and run is the folder in the window, with its devices and variants. */
export const NOT_OPEN = { ok: false, error: 'The window has moved on to another folder.' } as const;

export function runHandlers(root: Root): Handlers<typeof runs> {
  const { folder, folders, native, tasks, workspace, workspaceTasks, runService } = root;
  const sessionOf = (path: string) => native().gitWorktreeTaskPrefix(path) + RUN_SESSION_ID;

  /** The consoles of folders that are closed, but for those whose checkout is open by another folder. */
  function sessionsLeft(closed: unknown, open: unknown): Set<string> {
    const kept = new Set(textsOf(open).map(sessionOf));
    return new Set(
      textsOf(closed)
        .map(sessionOf)
        .filter((session) => !kept.has(session)),
    );
  }

  /** What the window would run now, for the checkout in it. */
  async function plan(asked: unknown, mode: 'run' | 'build'): Promise<Planned> {
    const { rootPath } = workspace;
    const place = { folder: rootPath ?? '', session: folder.taskPrefix() + RUN_SESSION_ID, home: folder.home };
    const planned = folders.isOpen(asked) ? await workspace.planRun(mode) : NOT_OPEN;
    // Planning takes a while when the devices or variants must be read first.
    if (workspace.rootPath !== rootPath) return NOT_OPEN;
    return 'plan' in planned ? { plan: { ...planned.plan, ...place } } : planned;
  }

  return {
    async runProject(mode: unknown) {
      const planned = await plan(this.folder, mode === 'build' ? 'build' : 'run');
      return 'plan' in planned ? runService.start(planned.plan) : { ok: false, error: planned.error };
    },
    attachAppLog() {
      return runService.attach(plan(this.folder, 'run'));
    },
    detachAppLog: (dropped: unknown) => runService.detach(isOn(dropped)),
    runTask(taskId) {
      return folders.isOpen(this.folder) ? workspaceTasks.run(taskId) : NOT_OPEN;
    },
    clearConsole: (console) => tasks.recap.forget(console),
    cancelTask: (taskId) => (isRunSession(taskId) ? runService.cancel(taskId) : tasks.runner.cancel(taskId)),
    atWork(closed: unknown, open: unknown) {
      const sessions = closed === undefined ? null : sessionsLeft(closed, open);
      const ends = (id: string) =>
        !sessions || (sessions.has(worktreeLogOf(id)) && (isRunSession(id) || tasks.runner.hasStarted(id)));
      const followed = tasks.monitor.app?.session;
      const ids = tasks.stream.shownIds().filter((id) => id !== followed && !isSync(id) && ends(id));
      return ids.map((id) => ({ id, name: isRunSession(id) ? 'A build' : tasks.stream.nameOf(id) }));
    },
    endTasks(closed: unknown, open: unknown) {
      for (const session of sessionsLeft(closed, open)) {
        runService.cancel(session);
        tasks.runner.cancelIn(session);
      }
    },
  };
}

export function daemonHandlers({ daemons }: Root): Handlers<typeof declaredDaemons> {
  return {
    state: () => daemons.state,
    refresh: () => daemons.refresh(),
    stop: (pids: unknown) => daemons.stop(Array.isArray(pids) ? pids.filter(Number.isInteger) : []),
    stopOwn: () => daemons.stopOwn(),
    watch: (on: unknown) => daemons.watch(isOn(on)),
    setStopOnQuit: (on: unknown) => daemons.setStopOnQuit(isOn(on)),
  };
}
