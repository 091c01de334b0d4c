/** The project tree and the files copied or cut in it. */
import type { DirectoryEntry } from '../../shared/files.ts';
import { EditorState } from './editor.svelte.ts';
import { noteUse } from './layout-tree.ts';

const RECENT_FILES = 30;

export class TreeState extends EditorState {
  /** A folder is unfolded exactly when its listing is here. */
  expanded = $state.raw<ReadonlyMap<string, DirectoryEntry[]>>(new Map());
  fileClipboard = $state.raw<{ paths: string[]; cut: boolean } | null>(null);
  recentFiles = $state<string[]>([]);
  selectedPath = $state<string | null>(null);

  rememberFile(path: string): void {
    this.recentFiles = noteUse(this.recentFiles, path, RECENT_FILES);
  }

  /** Folds every folder but the project's own. */
  collapseAll(): void {
    const root = this.workspace?.rootPath;
    this.expanded = new Map([...this.expanded].filter(([directory]) => directory === root));
  }

  /** Shows where the document in front lies in the project. */
  revealActiveFile(): void {
    const tab = this.tabs.find((open) => open.id === this.activeTabId);
    if (!tab) return;
    this.selectedPath = tab.path;
    this.showSide('files');
  }

  async expandDirectory(directory: string): Promise<void> {
    const entries = await tarvik.listDirectory(directory);
    this.expanded = new Map(this.expanded).set(directory, entries);
  }

  /** Reads the listing of a folder again, if it is unfolded. */
  async refreshDirectory(directory: string): Promise<void> {
    const before = this.expanded.get(directory);
    if (!before) return;
    const entries = await tarvik.listDirectory(directory).catch(() => before);
    // It may have been folded, or the whole folder left, while the answer was on its way.
    if (this.expanded.has(directory)) this.expanded = new Map(this.expanded).set(directory, entries);
  }

  /** The window leaves its folder. */
  clearTree(): void {
    this.expanded = new Map();
    this.fileClipboard = null;
    this.recentFiles = [];
    this.selectedPath = null;
  }
}
