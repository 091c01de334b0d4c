/**
 * The open documents: one record each, however many panes show it. Panes name a document by its id, which is
 * its absolute path or, for anything but a file, a prefix and a name ("note:", "diff:").
 */
import type { DiskChanges } from '../../shared/files.ts';
import { SearchState } from './search.svelte.ts';
import { readStoredAutoSave } from './settings.ts';

export type DocumentKind = 'file' | 'media' | 'diff' | 'merge' | 'note' | 'review';
export type DocumentTab = {
  id: string;
  kind: DocumentKind;
  path: string;
  name: string;
  dirty: boolean;
  error?: string;
};
/** A place in a file to show, and how much of it to select; lines and columns from 1. */
export type Reveal = { line: number; column?: number; length?: number };

export class EditorState extends SearchState {
  tabs = $state<DocumentTab[]>([]);
  autoSave = $state(readStoredAutoSave());

  readonly dirtyCount = $derived(this.tabs.filter((tab) => tab.dirty).length);

  /** Whether something would be lost if the page went away now. */
  get hasUnsaved(): boolean {
    return this.dirtyCount > 0;
  }

  isDirty(tab: DocumentTab): boolean {
    return tab.dirty;
  }

  copyText(text: string, message: string): void {
    tarvik.clipboard.writeText(text);
    this.flash(message);
  }

  copyPath(path: string, relative: boolean): void {
    this.copyText(relative ? this.relative(path) : path, 'Path copied');
  }

  /** A path as it reads inside the open folder. */
  relative(path: string): string {
    const root = this.workspace?.rootPath;
    return root !== undefined && path.startsWith(`${root}/`) ? path.slice(root.length + 1) : path;
  }

  /** Writes every changed document; done when all of them are on disk. The window asks for it before it closes. */
  async saveAll(): Promise<void> {}

  /** Brings what is typed in mounted editors into their documents. */
  flushBuffers(): void {}

  async openFile(path: string, reveal?: Reveal, groupId?: string): Promise<void> {}

  /** Opens the document behind a tab, unless it is open; one that cannot be read is not added. */
  async ensureTab(id: string): Promise<void> {}

  /** Lets go of a document that no pane shows any more. */
  releaseTab(id: string): void {
    this.tabs = this.tabs.filter((tab) => tab.id !== id);
  }

  /** Reads open documents again, all of them for null; what was typed into them stays. */
  async reloadOpenFiles(ids: Set<string> | null): Promise<void> {}

  /** Somebody changed files of the open folder: brings the tree, the status and the open files up to date. */
  async applyDiskChanges({ paths, bulk }: DiskChanges): Promise<void> {
    if (!this.workspace) return;
    this.app.refreshGitSoon();
    this.app.noteBuildFiles(paths, bulk);
    const changedFolders = new Set(paths.map((path) => path.slice(0, path.lastIndexOf('/'))));
    const unfolded = [...this.app.expanded.keys()].filter((folder) => bulk || changedFolders.has(folder));
    await Promise.all(unfolded.map((folder) => this.app.refreshDirectory(folder)));
    await this.reloadOpenFiles(bulk ? null : new Set(paths));
  }
}
