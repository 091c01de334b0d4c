import { realpath } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import type { NativeCore } from '../../core/core.ts';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import { Turns } from '../../shared/turns.ts';
import type { WorkspaceService } from '../workspace/workspace-service.ts';
import { type FolderLists, isFolder } from './folder-lists.ts';
import type { FolderWatch } from './folder-watch.ts';
import type { OpenedFolders } from './opened-folders.ts';
import { repositoryOf } from './repository-of.ts';

interface Concerned {
  native: () => NativeCore;
  folders: OpenedFolders;
  workspace: WorkspaceService;
  watch: FolderWatch;
  lists: FolderLists;
  /** Names the main window. */
  entitle(title: string): void;
}

/** The one place where a folder is opened, and where everything that depends on it is told. */
export class FolderOpener {
  #turns = new Turns();
  #home: { name: string; path: string } | null = null;

  constructor(private concerned: Concerned) {}

  /**
   * Answers null for what is no folder. Openings happen one after another, so that the last one asked for is open in
   * the end, everywhere; one that fails half way leaves the folder open that was.
   */
  open(path: unknown): Promise<OpenedWorkspace | null> {
    return this.#turns.next(() => this.#open(path));
  }

  async #open(path: unknown): Promise<OpenedWorkspace | null> {
    if (typeof path !== 'string' || !isAbsolute(path) || !(await isFolder(path))) return null;
    const root = await realpath(path).catch(() => null);
    if (!root) return null;
    const { workspace } = this.concerned;
    const before = workspace.rootPath;
    let opened;
    try {
      // Side by side, for each of them walks through the folder.
      const [detected, told] = await Promise.allSettled([workspace.open(root), this.#tellCore(root)]);
      if (told.status === 'rejected') throw told.reason;
      if (detected.status === 'rejected') throw detected.reason;
      opened = detected.value;
    } catch (error) {
      const moved = before !== null && workspace.rootPath !== before;
      await Promise.all([this.#tellCore(before), moved && workspace.open(before)]).catch((also) =>
        console.error('Tarvik could not go back to the folder that was open:', also),
      );
      throw error;
    }
    return this.#present(opened);
  }

  /** Names the folder, in the window and in the list of recent ones. */
  async #present(opened: Awaited<ReturnType<WorkspaceService['open']>>): Promise<OpenedWorkspace> {
    const { folders, lists, entitle } = this.concerned;
    const root = opened.rootPath;
    const found = await repositoryOf((await folders.git()).gitRoot() ?? root);
    const isLinked = found !== null && found.repository !== found.checkout;
    const name = isLinked ? basename(found.repository) : opened.name;
    // A worktree comes and goes; what is opened again is its project, unless that has no files of its own.
    const hasFiles = isLinked && (await repositoryOf(found.repository)) !== null;
    await lists.remember(hasFiles ? found.repository : root);
    entitle(`${name}, Tarvik`);
    const repository = found ? { repository: found.repository } : {};
    this.#home = { name: basename(found?.repository ?? root), path: found?.repository ?? root };
    return { ...opened, name, ...repository, taskPrefix: this.taskPrefix() };
  }

  async #tellCore(root: string | null): Promise<void> {
    const { native, watch, folders } = this.concerned;
    native().setRoots(root === null ? [] : [root]);
    await Promise.all([root === null ? watch.stop() : watch.follow(root), folders.open(root)]);
  }

  /** The project in the window, whichever of its checkouts that is. */
  get home(): { name: string; path: string } {
    return this.#home ?? { name: '', path: '' };
  }

  /** Stands before the id of every console and task of the open checkout: two worktrees never share one. */
  taskPrefix(): string {
    const { native, workspace } = this.concerned;
    return workspace.rootPath === null ? '' : native().gitWorktreeTaskPrefix(workspace.rootPath);
  }
}
