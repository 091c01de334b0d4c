import type { TaskEnd } from './tasks.ts';

/**
 * One console for each checkout shows all that runs there. A worktree's ids stand behind "worktree:<name>:", those of
 * every project but the first behind "project:<name>:".
 */
export const RUN_SESSION_ID = 'tarvik:run';
export const COMMIT_SESSION_ID = 'tarvik:commit';

const isSession = (id: string, name: string) => id === name || id.endsWith(`:${name}`);
export const isRunSession = (id: string) => isSession(id, RUN_SESSION_ID);
export const isCommitSession = (id: string) => isSession(id, COMMIT_SESSION_ID);

/** Whether a task fetches what a Gradle project depends on, as a sync does by itself. */
export const isSync = (id: string) => /(?:^|[^\w-])gradle-sync(?:-\d+)?$/.test(id);

/** The run console of the checkout that a task belongs to. */
export function worktreeLogOf(taskId: string): string {
  return (/^(?:worktree|project):[^:]*:/.exec(taskId)?.[0] ?? '') + RUN_SESSION_ID;
}

/** The worktree or the project that a task belongs to, by its folder; null for the first project. */
export const checkoutName = (taskId: string): string | null =>
  /^(?:worktree|project):([^:]*):/.exec(taskId)?.[1] ?? null;

/** Whether a task runs in the checkout whose ids have this prefix; those of the first project have none. */
export const isTaskOf = (taskPrefix: string, taskId: string): boolean =>
  worktreeLogOf(taskId) === taskPrefix + RUN_SESSION_ID;

/** The worktree whose run console this is; null for the main checkout's and for any other id. */
export function sessionWorktree(console: string): string | null {
  return /^worktree:(.*):tarvik:run$/s.exec(console)?.[1] ?? null;
}

const OWN_NAMES: Record<string, string> = {
  [RUN_SESSION_ID]: 'run',
  [COMMIT_SESSION_ID]: 'commit',
  setup: 'set-up',
  'android:emulator:create': 'new emulator',
};

/** What to call a task by its id alone: what Tarvik itself runs, or the last word of a project's task. */
export function sessionName(taskId: string): string {
  const id = taskId.replace(/^(?:worktree|project):[^:]*:/, '');
  return OWN_NAMES[id] ?? id.split('/').at(-1)!;
}

/** How a task's end reads in its console: the mark, and before it whose end it is where several speak. */
export const endLines = ({ taskId, code, cancelled, name }: TaskEnd): string =>
  (name === undefined ? '' : `\n${name} ended.`) + endMarker(taskId, code, cancelled);

/** The line that ends a task in its console. */
export function endMarker(taskId: string, code: number | null, cancelled: boolean): string {
  if (cancelled) return '\n[stopped]\n';
  if (isRunSession(taskId) || isCommitSession(taskId)) return code === 0 ? '\n[done]\n' : '\n[failed]\n';
  return `\n[exited with code ${code ?? 'unknown'}]\n`;
}
