import type { DiskChanges, DirectoryEntry, FileStamp } from '../shared/files.ts';
import type { OpenedWorkspace } from '../shared/folder.ts';
import type { TerminalSession } from '../shared/terminals.ts';
import type { FoundRepository, WorktreeRow } from '../shared/worktrees.ts';

type Subscription<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void;

declare global {
  /** The page's one road to the rest of the program, there before its own scripts run. */
  const tarvik: {
    platform: string;
    openFolderDialog(): Promise<OpenedWorkspace | null>;
    openFolder(folder: string): Promise<OpenedWorkspace | null>;
    getRecentFolders(): Promise<string[]>;
    forgetFolder(folder: string): Promise<string[]>;
    getFavouriteFolders(): Promise<string[]>;
    setFavourite(folder: string, on: boolean): Promise<string[]>;
    listDirectory(directory: string): Promise<DirectoryEntry[]>;
    fileStamps(paths: string[]): Promise<FileStamp[]>;
    setTheme(mode: string): void;
    onFilesChanged: Subscription<[DiskChanges]>;
    terminal: { list(): Promise<TerminalSession[]>; onQuitting: Subscription<[]> };
    worktrees: {
      listFor(roots: string[]): Promise<WorktreeRow[][]>;
      findRepositories(folder: string): Promise<FoundRepository[]>;
    };
  };
}
