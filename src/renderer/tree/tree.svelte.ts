/** The project tree: which folders are unfolded, and which entry is chosen. */
import type { DirectoryEntry } from '../../shared/files.ts';
import type { Diffs } from '../diffs/diffs.svelte.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import { folderOf } from '../files/paths.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { inside } from '../../shared/paths.ts';

/** Letters that come one after the other within this time are one name. */
const TYPING_MS = 1_000;

export type TreeRow = DirectoryEntry & { depth: number };

export class Tree {
  /** A folder is unfolded exactly when its listing is here. */
  expanded = $state.raw<ReadonlyMap<string, DirectoryEntry[]>>(new Map());
  selectedPath = $state<string | null>(null);

  /** The tree from top to bottom, as it is unfolded. */
  readonly visibleRows = $derived.by(() => rowsOf(this.expanded, this.folder.workspace?.rootPath ?? ''));
  readonly selectedRow = $derived(this.visibleRows.find((row) => row.path === this.selectedPath) ?? null);

  constructor(
    private folder: Folder,
    private panes: Panes,
    private docks: Docks,
    private documents: Documents,
    private diffs: Diffs,
  ) {
    folder.moved.add(() => {
      this.expanded = new Map();
      this.selectedPath = null;
    });
    folder.changed.add(({ paths, bulk }) => {
      const folders = new Set(paths.map(folderOf));
      for (const unfolded of this.expanded.keys()) {
        if (bulk || folders.has(unfolded)) void this.refreshDirectory(unfolded);
      }
    });
  }

  // Folders

  isExpanded(directory: string): boolean {
    return this.expanded.has(directory);
  }

  async expandDirectory(directory: string): Promise<void> {
    const root = this.folder.workspace?.rootPath;
    const entries = await tarvik.listDirectory(directory);
    if (root === this.folder.workspace?.rootPath) this.expanded = new Map(this.expanded).set(directory, entries);
  }

  /** Forgets what was unfolded below it too: it comes back with its folders closed. */
  collapseDirectory(directory: string): void {
    this.expanded = new Map([...this.expanded].filter(([folder]) => !inside(folder, directory)));
  }

  async toggleDirectory(directory: string): Promise<void> {
    if (this.isExpanded(directory)) this.collapseDirectory(directory);
    else await this.expandDirectory(directory);
  }

  /** Reads the listing of a folder again, if it is unfolded. */
  async refreshDirectory(directory: string): Promise<void> {
    const before = this.expanded.get(directory);
    if (!before) return;
    const entries = await tarvik.listDirectory(directory).catch(() => before);
    // It may have been folded, or the whole folder left, while the answer was on its way.
    if (this.expanded.has(directory)) this.expanded = new Map(this.expanded).set(directory, entries);
  }

  /** Folds every folder but the project's own. */
  collapseAll(): void {
    const root = this.folder.workspace?.rootPath;
    this.expanded = new Map([...this.expanded].filter(([directory]) => directory === root));
  }

  // The chosen entry, as the keys move it

  select(path: string | null): void {
    this.selectedPath = path;
  }

  moveSelection(step: number): void {
    const rows = this.visibleRows;
    const at = rows.findIndex((row) => row.path === this.selectedPath);
    const next = at < 0 ? (step > 0 ? 0 : rows.length - 1) : Math.max(0, Math.min(rows.length - 1, at + step));
    if (rows[next]) this.selectedPath = rows[next].path;
  }

  /** To the first or the last row. */
  moveToEnd(isLast: boolean): void {
    const row = this.visibleRows.at(isLast ? -1 : 0);
    if (row) this.selectedPath = row.path;
  }

  /** A name on its way, for as long as nobody chose another row by other means. */
  #typed = { name: '', until: 0, chosen: null as string | null };

  /**
   * Somebody types the name of a row, or takes back a letter of it with an empty one. False: there is no name being
   * typed, and the key means something else.
   */
  typeName(letter: string, now: number): boolean {
    const { until, chosen } = this.#typed;
    const before = now < until && chosen === this.selectedPath ? this.#typed.name : '';
    if (before === '' && !letter.trim()) return false;
    const name = letter === '' ? before.slice(0, -1) : before + letter.toLowerCase();
    const isRepeated = [...name].every((other) => other === name[0]);
    // The same letter again and again walks through all that begin with it.
    const next = this.#rowNamed(name, isRepeated) ?? (isRepeated && this.#rowNamed(name[0] ?? '', true));
    if (next) this.selectedPath = next.path;
    this.#typed = { name, until: now + TYPING_MS, chosen: this.selectedPath };
    return true;
  }

  /** The chosen row, or the next one down and around that begins with a name. */
  #rowNamed(name: string, isOther: boolean): TreeRow | undefined {
    const rows = this.visibleRows;
    const from = rows.findIndex((row) => row.path === this.selectedPath) + (isOther ? 1 : 0);
    const inTurn = [...rows.slice(Math.max(0, from)), ...rows.slice(0, Math.max(0, from))];
    return name === '' ? undefined : inTurn.find((row) => row.name.toLowerCase().startsWith(name));
  }

  /** With nothing chosen the first row is meant, which wears the ring. */
  async activateSelection(): Promise<void> {
    if (this.selectedPath === null) this.moveToEnd(false);
    if (this.selectedPath === null) return;
    if (this.selectedRow?.isDirectory) await this.toggleDirectory(this.selectedPath);
    else await this.documents.openFile(this.selectedPath);
  }

  /** What a click does: the keys after it are for the chosen entry. */
  async showSelection(): Promise<void> {
    if (this.selectedPath === null || this.selectedRow?.isDirectory) return this.activateSelection();
    await this.documents.showFile(this.selectedPath);
  }

  /** Of the first row, too, with nothing chosen. */
  async expandSelection(): Promise<void> {
    if (!this.selectedRow) this.moveToEnd(false);
    const row = this.selectedRow;
    if (!row?.isDirectory) return;
    if (this.isExpanded(row.path)) this.moveSelection(1);
    else await this.expandDirectory(row.path);
  }

  collapseSelection(): void {
    if (this.selectedPath === null) return;
    if (this.isExpanded(this.selectedPath)) return this.collapseDirectory(this.selectedPath);
    const parent = folderOf(this.selectedPath);
    if (parent && parent !== this.folder.workspace?.rootPath) this.selectedPath = parent;
  }

  /** Shows where the file in front lies in the project. */
  async revealActiveFile(): Promise<void> {
    const tab = this.documents.documentOf(this.panes.activeTabId);
    const path = tab ? this.diffs.placeOf(tab) : null;
    const root = this.folder.workspace?.rootPath;
    if (path === null || root === undefined || !path.startsWith(`${root}/`)) return;
    const folders = this.folder.relative(path).split('/').slice(0, -1);
    for (let depth = 1; depth <= folders.length; depth++) {
      await this.expandDirectory([root, ...folders.slice(0, depth)].join('/'));
    }
    this.selectedPath = path;
    this.docks.show('files');
  }
}

function rowsOf(expanded: ReadonlyMap<string, DirectoryEntry[]>, root: string): TreeRow[] {
  const rows: TreeRow[] = [];
  const add = (directory: string, depth: number) => {
    for (const entry of expanded.get(directory) ?? []) {
      rows.push({ ...entry, depth });
      if (entry.isDirectory) add(entry.path, depth + 1);
    }
  };
  add(root, 0);
  return rows;
}
