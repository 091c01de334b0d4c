/** Tasks, runs and builds, and the log console of each checkout that they write into. */
import { TreeState } from './tree.svelte.ts';

export class TaskState extends TreeState {
  /** Raised when the window moves to another folder: an answer about the one left is dropped. */
  workspaceSeq = 0;
  /** The log console stands still while the developer reads, or until the app runs again. */
  appLogPaused = $state(false);
  appLogAfterRestart = $state(false);

  async refreshTasks(): Promise<void> {}

  /** Forgets the text of every console; what runs goes on. */
  disposeConsoles(): void {}
}
