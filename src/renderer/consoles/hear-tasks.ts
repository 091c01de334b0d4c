import type { TaskState } from '../state/tasks.svelte.ts';

/** Hears what programs say: first what they said before this page was there, as after a reload. */
export async function hearTasks(app: TaskState): Promise<void> {
  const before = await tarvik.recallTasks().catch(() => null);
  if (before) {
    app.runningTaskIds = [...before.running, ...app.runningTaskIds];
    app.applyTaskBatch(before);
  }
  // Not sooner: the answer holds all that was pushed ahead of it.
  tarvik.onTaskBatch((batch) => app.applyTaskBatch(batch));
}
