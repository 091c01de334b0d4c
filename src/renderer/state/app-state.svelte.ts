/**
 * The workbench's one store. Its families, each extending the one before:
 * shell, panes, tabs, docks, search, documents, editor, tree, file changes, tasks, devices, runs, terminals, mentions,
 * agents, git, remotes, workspaces.
 */
import { WorkspaceState } from './workspaces.svelte.ts';

export class AppState extends WorkspaceState {
  /** What runs as long as the page does, in this order; called once, right after the store is built. */
  start(): void {
    this.followSystemTheme();
    this.startTerminals();
    $effect.root(() => {
      this.followTabUse();
    });
    this.watchDeviceLists();
    tarvik.onTaskBatch((batch) => this.applyTaskBatch(batch));
    tarvik.onFilesChanged((changes) => void this.applyDiskChanges(changes));
    tarvik.terminal.onQuitting(() => (this.quitting = true));
  }
}
