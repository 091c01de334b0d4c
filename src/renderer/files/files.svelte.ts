/**
 * What a person changes in the project tree: new files and folders, names, copies, moves and the trash. Every change
 * can be taken back where that is possible. What was typed into an open file is on disk before the file moves, and its
 * document goes with it: one left behind would be saved where nothing is any more.
 */
import { inside } from '../../shared/paths.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import { answered, failureText } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import { findGroup } from '../panes/layout-tree.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Operation, OperationHistory, WayBack } from '../state/operation-history.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Tree } from '../tree/tree.svelte.ts';
import { folderOf, nameOf } from './paths.ts';

type Copied = { paths: string[]; cut: boolean };

export class Files {
  /** Replaced whole by every copy: it goes to the main process as it is. */
  fileClipboard = $state.raw<Copied | null>(null);
  renamingPath = $state<string | null>(null);
  creatingIn = $state.raw<{ directory: string; isDirectory: boolean } | null>(null);

  constructor(
    private notice: Notice,
    private folder: Folder,
    private history: OperationHistory,
    private sections: Sections,
    private git: Git,
    private documents: Documents,
    private saving: Saving,
    private terminals: Terminals,
    private tree: Tree,
  ) {
    // What was copied stays: it may be meant for the folder that one goes to.
    folder.moved.add(() => {
      this.renamingPath = null;
      this.creatingIn = null;
    });
  }

  get #root(): string | null {
    return this.folder.workspace?.rootPath ?? null;
  }

  /** The window may be in another folder by now: what is made or pasted next would go where that entry lies. */
  #choose(path: string): void {
    if (this.#root !== null && inside(path, this.#root)) this.tree.select(path);
  }

  // Files made from a pane

  /** Where a file made from a pane goes: beside what the pane shows. */
  paneDirectory(groupId: string): string | null {
    const root = this.folder.workspace?.rootPath;
    if (root === undefined) return null;
    const group = findGroup(this.sections.layout, groupId);
    const front = group?.items.find((item) => item.id === group.activeId);
    if (front?.kind === 'terminal') {
      return this.terminals.shell(front.id)?.cwd || root;
    }
    const tab = this.documents.tabs.find((open) => open.id === front?.id);
    return tab?.kind === 'file' ? folderOf(tab.path) : root;
  }

  /** Makes the file on disk at once: everything about a document goes by its path. */
  async newFileInPane(groupId: string, name: string): Promise<void> {
    const directory = this.paneDirectory(groupId);
    if (!name.trim() || directory === null) return;
    const file = `${directory}/${name.trim()}`;
    if (this.documents.tabs.some((tab) => tab.id === file)) return this.documents.openFile(file, undefined, groupId);
    await this.createAt(directory, name.trim(), false, groupId);
  }

  /** Where something new goes: beside or into what is chosen. */
  targetDirectory(): string {
    const row = this.tree.selectedRow;
    if (row) return row.isDirectory ? row.path : folderOf(row.path);
    return (this.tree.selectedPath && folderOf(this.tree.selectedPath)) || (this.folder.workspace?.rootPath ?? '');
  }

  // New files and folders

  async beginCreate(isDirectory: boolean, directory = this.targetDirectory()): Promise<void> {
    if (!directory) return;
    const folder = this.#root;
    if (!this.tree.isExpanded(directory)) await this.tree.expandDirectory(directory);
    // The tree may be another folder's by now.
    if (folder === this.#root) this.creatingIn = { directory, isDirectory };
  }

  /** False: it was refused, and the name stays in its field. */
  async confirmCreate(typed: string): Promise<boolean> {
    const pending = this.creatingIn;
    const name = typed.trim();
    if (pending && name) return this.createAt(pending.directory, name, pending.isDirectory);
    this.creatingIn = null;
    return true;
  }

  /** Makes it on disk at once: everything about a document goes by its path. */
  async createAt(directory: string, name: string, isDirectory: boolean, pane: string | null = null): Promise<boolean> {
    const path = `${directory}/${name}`;
    const folder = this.#root;
    const pending = this.creatingIn;
    const { createDirectory, createFile } = tarvik.files;
    const made = await answered(() => (isDirectory ? createDirectory(path) : createFile(path)));
    if (!made.ok) {
      this.notice.refuse(made.error || 'Could not create.');
      return false;
    }
    // Somebody may have asked for another one meanwhile.
    if (this.creatingIn === pending) this.creatingIn = null;
    this.history.record({
      label: isDirectory ? 'Create folder' : 'Create file',
      detail: this.folder.relative(path),
      undo: this.#wayBack([path], () => this.#takeAway([path], directory)),
      folder,
    });
    await this.tree.refreshDirectory(directory);
    this.#choose(path);
    // Whoever has gone on to another folder does not want it in the panes there.
    if (!isDirectory && folder === this.#root) await this.documents.openFile(path, undefined, pane);
    void this.git.here.refresh();
    return true;
  }

  // The clipboard

  isCut(path: string): boolean {
    return this.fileClipboard?.cut === true && this.fileClipboard.paths.includes(path);
  }

  copyFiles(paths: string[]): void {
    this.#keep(paths, false);
  }

  cutFiles(paths: string[]): void {
    this.#keep(paths, true);
  }

  #keep(paths: string[], cut: boolean): void {
    if (paths.length === 0) return;
    this.fileClipboard = { paths: [...paths], cut };
    // It also clears the files that another program had put there: the last copy is the one that is pasted.
    this.notice.copyText(paths.join('\n'), withCount(cut ? 'Cut' : 'Copied', paths.length));
  }

  async pasteFiles(directory = this.targetDirectory()): Promise<void> {
    if (!directory) return;
    const sources = await this.#toPaste();
    if (!sources) return this.notice.refuse('Nothing to paste.');
    const { paths, cut } = sources;
    const folder = this.#root;
    const pasted = await this.#paste(paths, directory, cut);
    if (pasted.created.length > 0) this.#recordPaste(pasted.created, cut, paths, directory, folder);
    if (!pasted.ok) return this.notice.refuse(pasted.error || 'Could not paste.');
    // Somebody may have cut something else meanwhile.
    if (cut && this.fileClipboard === sources) this.fileClipboard = null;
    this.notice.flash(withCount(cut ? 'Moved' : 'Pasted', pasted.created.length));
  }

  /** A cut is always meant; else whatever was copied last, here or in another program. */
  async #toPaste(): Promise<Copied | null> {
    if (this.fileClipboard?.cut) return this.fileClipboard;
    const others = await tarvik.clipboard.readFilePaths().catch(() => []);
    return others.length > 0 ? { paths: others, cut: false } : this.fileClipboard;
  }

  async #paste(paths: string[], directory: string, move: boolean): Promise<Outcome & { created: string[] }> {
    if (move) {
      const saved = await this.#saveAllOf(paths);
      if (!saved.ok) return { ...saved, created: [] };
    }
    let created: string[] = [];
    const pasted = await answered(async () => {
      const answer = await tarvik.files.paste([...paths], directory, move);
      // Also what was done before one of them failed.
      created = answer.created;
      return answer;
    });
    if (created.length > 0) {
      if (move) created.forEach((path, index) => this.#follow(paths[index]!, path));
      await this.#relist([directory, ...(move ? paths.map(folderOf) : [])]);
      this.#choose(created[0]!);
      void this.git.here.refresh();
    }
    return { ...pasted, created };
  }

  #recordPaste(created: string[], move: boolean, sources: string[], directory: string, folder: string | null): void {
    const [first, ...others] = created.map((path) => this.folder.relative(path));
    const detail = others.length === 0 ? first : `${created.length} items into ${this.folder.relative(directory)}`;
    this.history.record({
      label: move ? 'Move' : 'Paste',
      detail,
      undo: this.#wayBack(created, () =>
        move ? this.#moveBack(created, sources, directory) : this.#takeAway(created, directory),
      ),
      folder,
    });
  }

  async duplicate(path: string): Promise<void> {
    const directory = folderOf(path);
    const folder = this.#root;
    const copied = await this.#paste([path], directory, false);
    if (copied.created.length > 0) this.#recordPaste(copied.created, false, [path], directory, folder);
    if (copied.ok) this.notice.flash('Duplicated');
    else this.notice.refuse(copied.error || 'Could not duplicate.');
  }

  // Names

  beginRename(path: string): void {
    this.renamingPath = path;
  }

  /** False: it was refused, and the name stays in its field. */
  async confirmRename(path: string, typed: string): Promise<boolean> {
    const [old, name] = [nameOf(path), typed.trim()];
    const target = `${folderOf(path)}/${name}`;
    const folder = this.#root;
    const renamed: Outcome = !name || name === old ? { ok: true } : await this.#rename(path, target);
    if (!renamed.ok) {
      this.notice.refuse(renamed.error || 'Could not rename.');
      return false;
    }
    if (this.renamingPath === path) this.renamingPath = null;
    if (!name || name === old) return true;
    this.history.record({
      label: 'Rename',
      detail: `${old} → ${name}`,
      undo: this.#wayBack([target], () => this.#rename(target, path, 'Could not rename it back.')),
      folder,
    });
    return true;
  }

  async #rename(from: string, to: string, fallback = ''): Promise<Outcome> {
    const saved = await this.#saveAllOf([from]);
    if (!saved.ok) return saved;
    const renamed = await answered(() => tarvik.files.rename(from, to));
    if (!renamed.ok) return { ok: false, error: renamed.error || fallback };
    const wasOpen = this.tree.isExpanded(from);
    this.#follow(from, to);
    await this.#relist([folderOf(to)]);
    if (wasOpen) await this.tree.expandDirectory(to);
    this.#choose(to);
    void this.git.here.refresh();
    return renamed;
  }

  // The trash

  /** Asks first. */
  async confirmTrash(path: string, isDirectory: boolean): Promise<void> {
    const folder = this.#root;
    if (await tarvik.files.confirmDelete(nameOf(path), isDirectory)) await this.trash(path, folder);
  }

  async trash(path: string, folder = this.#root): Promise<void> {
    const directory = folderOf(path);
    const rows = this.tree.visibleRows;
    const at = rows.findIndex((row) => row.path === path);
    const isDirectory = rows[at]?.isDirectory ?? false;
    const next = (rows.slice(at + 1).find((row) => !inside(row.path, path)) ?? rows[at - 1])?.path ?? null;
    const saved = await this.#saveAllOf([path]);
    if (!saved.ok) return this.notice.refuse(saved.error);
    const gone = await this.#moveToTrash(path);
    if (!gone.ok) return this.notice.refuse(gone.error || 'Could not delete.');
    this.history.record({ ...this.#deletion(path, isDirectory, gone.canRestore), folder });
    await this.#relist([directory]);
    if (this.tree.selectedPath === path) this.tree.select(next);
    this.notice.flash('Moved to trash');
    void this.git.here.refresh();
  }

  #deletion(path: string, isDirectory: boolean, canRestore: boolean): Operation {
    const entry = { label: 'Delete', detail: this.folder.relative(path) };
    if (canRestore) return { ...entry, undo: this.#wayBack([path], () => this.#putBack(path)) };
    return {
      ...entry,
      irreversible: isDirectory ? 'a folder is restored from the system Trash' : 'it is not a text file',
    };
  }

  // Ways back

  /** Shut for good where the files have gone meanwhile: what comes to their place later is somebody else's. */
  #wayBack(paths: string[], undo: () => Promise<Outcome>): () => Promise<WayBack> {
    let gone: WayBack | undefined;
    return async () => {
      if (gone) return gone;
      const outcome = await undo();
      if (outcome.ok) return outcome;
      const stamps = await tarvik.fileStamps(paths).catch(() => []);
      if (stamps.some(({ exists }) => !exists)) gone = { ...outcome, closed: true };
      return gone ?? outcome;
    };
  }

  async #putBack(path: string): Promise<Outcome> {
    const restored = await answered(() => tarvik.files.restore(path));
    if (!restored.ok) return { ok: false, error: restored.error || 'Could not recreate it.' };
    await this.#relist([folderOf(path)]);
    void this.git.here.refresh();
    return restored;
  }

  /** What was made goes again, unless somebody has written there since: that is no part of the making. */
  async #takeAway(paths: string[], directory: string): Promise<WayBack> {
    const saved = await this.#saveAllOf(paths);
    if (!saved.ok) return saved;
    const used = await tarvik.files.usedSince([...paths]).catch(failureText);
    if (used !== null) return { ok: false, error: used, closed: true };
    return this.#oneByOne(paths, [directory], 'Could not remove it.', (path) => this.#moveToTrash(path));
  }

  /** Under the names that they had: one may have been taken where they went. */
  async #moveBack(paths: string[], sources: string[], directory: string): Promise<Outcome> {
    return this.#oneByOne(paths, [directory], 'Could not move it back.', (path, index) =>
      this.#rename(path, sources[index]!),
    );
  }

  /** Stops at the first that fails; the tree then shows what was done until there. */
  async #oneByOne(
    paths: string[],
    directories: string[],
    fallback: string,
    step: (path: string, index: number) => Promise<Outcome>,
  ): Promise<Outcome> {
    let outcome: Outcome = { ok: true };
    for (const [index, path] of paths.entries()) {
      outcome = await answered(() => step(path, index));
      if (!outcome.ok) break;
    }
    await this.#relist(directories);
    void this.git.here.refresh();
    return outcome.ok ? outcome : { ok: false, error: outcome.error || fallback };
  }

  // What all of them need

  async #saveAllOf(paths: string[]): Promise<Outcome> {
    for (const path of paths) {
      const saved = await this.saving.saveWithin(path);
      if (!saved.ok) return { ok: false, error: saved.error || 'Could not save.' };
    }
    return { ok: true };
  }

  async #moveToTrash(path: string): Promise<Outcome<{ canRestore: boolean }>> {
    const gone = await answered(() => tarvik.files.trash(path));
    if (!gone.ok) return gone;
    this.saving.forgetWithin(path);
    this.tree.collapseDirectory(path);
    return gone;
  }

  #follow(from: string, to: string): void {
    if (from === to) return;
    this.tree.collapseDirectory(from);
    void this.saving.followMove(from, to);
  }

  async #relist(directories: string[]): Promise<void> {
    await Promise.all([...new Set(directories)].map((directory) => this.tree.refreshDirectory(directory)));
  }
}

const withCount = (word: string, count: number): string => (count === 1 ? word : `${word} ${count} items`);
