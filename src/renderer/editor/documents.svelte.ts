/**
 * The open documents: one record each, however many panes show it. Panes hold only ids, so that a stored layout
 * can open everything again.
 */
import { SvelteMap } from 'svelte/reactivity';
import { inside, movedPath } from '../../shared/paths.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { failureText } from '../failure.ts';
import { nameOf } from '../files/paths.ts';
import { noteUse } from '../panes/layout-tree.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { type DocumentTab, fileTab, type Reveal } from './documents.ts';
import { takeUpText } from './kept-texts.ts';

const RECENT_FILES = 30;

/** Where the documents of one kind come from, and how they differ from a file. */
type DocumentSource = {
  /** How their ids begin. */
  prefix: string;
  /** Null when there is nothing to show any more: its tab goes. */
  read(id: string): Promise<DocumentTab | null>;
  /** What its tab is called, also before it has been read: later it would push the other tabs about. */
  label?(id: string): string;
  /** Its ids mean another thing in each checkout. */
  perCheckout?: boolean;
  /** The save key, with the document in front: what is typed there is written by nothing else. */
  save?(tab: DocumentTab): Promise<void>;
  /** No pane shows it any more. What could not be saved was given up: somebody was asked. */
  closed?(tab: DocumentTab): void;
};

export class Documents {
  /** Subjects with documents of their own add theirs. */
  readonly kinds: DocumentSource[] = [{ prefix: '/', read: (path) => this.#readFile(path) }];

  readonly #coming = new Map<string, Promise<DocumentTab>>();

  /** A file was opened with text that an earlier page could not save. */
  readonly tookUp = new Listeners<[tab: DocumentTab]>();

  constructor(
    private folder: Folder,
    private sections: Sections,
    private panes: Panes,
    private docks: Docks,
  ) {
    folder.moved.add(() => {
      this.recentFiles = [];
      this.#movedTo = null;
    });
    sections.isLocal = (id) => this.kindOf(id)?.perCheckout ?? false;
  }

  tabs = $state<DocumentTab[]>([]);
  /** A place that the editor shows as soon as it has that document in front of the focused pane. */
  pendingReveal = $state.raw<{ tabId: string; target: Reveal } | null>(null);
  /** By document, what is typed for a file on its way: whoever has chosen one goes on at once, perhaps to the next. */
  readonly ahead = new SvelteMap<string, { typed: string; isComposing?: boolean }>();
  /** Set by the editor whose selection changed last; asked only when somebody wants the text, which may be long. */
  readSelection: () => string = () => '';
  recentFiles = $state<string[]>([]);

  get editorSelection(): string {
    return this.readSelection();
  }

  /** Where the folder on screen is by now: somebody has moved it, and the window is about to follow. */
  #movedTo = $state<string | null>(null);

  documentOf(id: string | null): DocumentTab | null {
    return this.tabs.find((tab) => tab.id === id && this.#isHere(tab)) ?? null;
  }

  labelOf(id: string): string {
    return this.documentOf(id)?.name ?? this.kindOf(id)?.label?.(id) ?? (nameOf(id) || id);
  }

  #isHere({ root }: DocumentTab): boolean {
    return root === undefined || root === this.#root;
  }

  get #root(): string | undefined {
    return this.#movedTo ?? this.folder.workspace?.rootPath;
  }

  /** A checkout stands in another folder now. Whoever types in one of its documents goes on there. */
  moveRoot(from: string, to: string): void {
    if (this.#root !== undefined && inside(this.#root, from)) this.#movedTo = movedPath(this.#root, from, to);
    for (const tab of this.tabs) {
      if (tab.root === undefined || !inside(tab.root, from)) continue;
      tab.root = movedPath(tab.root, from, to);
      if (tab.file !== undefined) tab.file = movedPath(tab.file, from, to);
    }
  }

  /** The document in front of the focused pane. */
  get activeTab(): DocumentTab | null {
    return this.documentOf(this.panes.activeTabId);
  }

  /**
   * Opens a file and goes into it.
   * @param typed what was typed for it while it was looked for
   */
  async openFile(path: string, reveal?: Reveal, groupId: string | null = null, typed = ''): Promise<void> {
    // Before the file is read: a click elsewhere during a slow read does not change where the tab lands.
    this.panes.placeItem(groupId, { kind: 'file', id: path });
    if (reveal) this.pendingReveal = { tabId: path, target: reveal };
    const keys = $state({ typed: (this.ahead.get(path)?.typed ?? '') + typed });
    this.ahead.set(path, keys);
    await this.#followOpened(path);
    const isWaitedFor = this.sections.paneGroups.some(({ items }) => items.some(({ id }) => id === path));
    if (!isWaitedFor || !isText(this.documentOf(path))) this.ahead.delete(path);
  }

  /** Its folder comes back with a file in front: whoever went there and types on means that. */
  awaitFront(): void {
    const id = this.panes.activeTabId;
    const tab = this.documentOf(id);
    if (!id?.startsWith('/') || this.ahead.has(id) || (tab && !isText(tab))) return;
    const keys = $state({ typed: '' });
    this.ahead.set(id, keys);
  }

  /** Opens a file beside whoever chooses among several: the next key is for their list, not for the text. */
  async showFile(path: string): Promise<void> {
    this.panes.showItem(null, { kind: 'file', id: path });
    await this.#followOpened(path);
  }

  async #followOpened(path: string): Promise<void> {
    this.revealEditor();
    this.rememberFile(path);
    await this.ensureTab(path);
  }

  /** Opens the document behind a tab, unless it is open. An id that names nothing adds none. */
  async ensureTab(id: string): Promise<void> {
    if (!this.documentOf(id)) await this.build(id);
  }

  /** Builds a document anew, in the place of the one that is open; null when there is nothing to show. */
  async build(id: string): Promise<DocumentTab | null> {
    const kind = this.kindOf(id);
    const root = this.folder.workspace?.rootPath;
    const before = this.documentOf(id);
    const tab = (await kind?.read(id)) ?? null;
    if (!isText(tab)) this.ahead.delete(id);
    if (tab && kind?.perCheckout) tab.root = root;
    // Whoever asked twice gets one.
    const open = this.tabs.find((other) => other.id === id && other.root === tab?.root);
    if (!tab || (open && open !== before)) return open ?? null;
    this.tabs = [...this.tabs.filter((other) => other !== before), tab];
    const built = this.tabs.at(-1)!;
    if (built.kind === 'file' && built.dirty) this.tookUp.tell(built);
    return built;
  }

  /** Whoever asks again meanwhile gets the same: what was typed there is taken up once, or the second would end it. */
  #readFile(path: string): Promise<DocumentTab> {
    const coming = this.#coming.get(path) ?? readFileTab(path).finally(() => this.#coming.delete(path));
    this.#coming.set(path, coming);
    return coming;
  }

  forget(tab: DocumentTab): void {
    this.ahead.delete(tab.id);
    this.tabs = this.tabs.filter((other) => other !== tab);
  }

  kindOf(id: string): DocumentSource | undefined {
    return this.kinds.find(({ prefix }) => id.startsWith(prefix));
  }

  /** Shows a picture or sound as the text that it is made of. */
  async openAsText(path: string): Promise<void> {
    const read = fileTab(await tarvik.readFile(path, true));
    const tab = this.documentOf(path);
    if (tab) Object.assign(tab, { media: undefined, error: undefined }, read);
  }

  /** Whoever opens something wants to see it: a panel that covers the panes steps back. */
  revealEditor(): void {
    if (this.sections.panelVisible) this.docks.setPanelZoom('split');
  }

  rememberFile(path: string): void {
    if (!path.startsWith('/')) return;
    this.recentFiles = noteUse(this.recentFiles, path, RECENT_FILES);
  }
}

/** Nobody writes into a picture, nor where a file could not be read. */
const isText = (tab: DocumentTab | null): boolean => tab?.kind === 'file' && tab.error === undefined;

async function readFileTab(path: string): Promise<DocumentTab> {
  const failed = (error: unknown) => ({ content: '', languageId: 'plaintext', error: failureText(error) });
  const tab = fileTab({ ...(await tarvik.readFile(path).catch(failed)), path });
  if (tab.kind === 'file') await takeUpText(tab);
  return tab;
}
