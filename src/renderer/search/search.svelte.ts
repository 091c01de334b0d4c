/** The search palette, and Find in Files as its popup, its tool window and the keys share it. */
import type { TextSearchOptions, TextSearchResult } from '../../shared/files.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import type { Saving } from '../editor/saving.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { FindSearch } from './find-search.svelte.ts';

export type PaletteScope = 'file' | 'action' | 'line' | 'recent';

type FoundFile = TextSearchResult['results'][number];

type Match = FoundFile['matches'][number];

export class Search {
  constructor(
    private folder: Folder,
    private docks: Docks,
    private documents: Documents,
    private saving: Saving,
  ) {
    folder.moved.add(() => this.clearFind());
  }

  start(): void {
    tarvik.onTextFound((inputs, found) => this.find.showPart(inputs, found));
  }

  paletteOpen = $state(false);
  paletteScope = $state<PaletteScope>('file');
  /** Raised each time the palette is asked for, so that its field takes the focus again. */
  paletteFocus = $state(0);

  findQuery = $state('');
  findCaseSensitive = $state(false);
  findWholeWord = $state(false);
  findRegex = $state(false);
  findMask = $state('');
  findSelected = $state(0);
  /** By relative path: the files whose matches are folded. */
  findCollapsed = $state<Record<string, true>>({});
  findPopupOpen = $state(false);
  findPopupFocus = $state(0);

  readonly find = new FindSearch(
    async (inputs) => {
      // The files are searched as they lie on disk.
      await this.saving.autoSaveAll();
      return tarvik.searchText(inputs);
    },
    (showResult) => this.#keepChoice(showResult),
  );
  readonly findInputs = $derived<TextSearchOptions>({
    query: this.findQuery,
    caseSensitive: this.findCaseSensitive,
    wholeWord: this.findWholeWord,
    regex: this.findRegex,
    fileMask: this.findMask,
  });
  /** The results on hand answer another question than the fields ask. */
  readonly findStale = $derived(this.find.staleFor(this.findInputs));
  readonly findSearching = $derived(this.find.searching);
  /** Every match in the order of the list, folded files included. */
  readonly findRows = $derived(
    (this.find.result?.results ?? []).flatMap((file) => file.matches.map((match) => ({ file, match }))),
  );

  openPalette(scope: PaletteScope): void {
    this.paletteScope = scope;
    this.paletteOpen = true;
    this.paletteFocus += 1;
  }

  /** Opens the popup; one line of text selected in the editor becomes the question. */
  openFindInFiles(seed = ''): void {
    const query = seed.trim();
    if (query && !query.includes('\n')) this.findQuery = query;
    this.findPopupOpen = true;
    this.findPopupFocus += 1;
    void this.runFind(true);
  }

  /** Moves the popup's results, with the row chosen there, into the panel. */
  openFindWindow(): void {
    this.findPopupOpen = false;
    this.docks.show('find');
  }

  /** Searches for what is asked now; with `again` the files are read afresh. */
  async runFind(again = false): Promise<void> {
    if (!this.folder.workspace) return this.find.clear();
    await this.find.run(this.findInputs, again);
  }

  /** Another question begins at its first match; with other answers to the same one the chosen match stays chosen. */
  #keepChoice(showResult: () => void): void {
    const { resultKey, isPart } = this.find;
    const chosen = this.findRows[this.findSelected];
    showResult();
    if (this.find.resultKey !== resultKey) {
      this.findSelected = 0;
      this.findCollapsed = {};
      return;
    }
    // Nobody has gone down the list yet: its first match is the chosen one, also when it comes last.
    if (isPart && this.findSelected === 0) return;
    const same = this.findRows.findIndex(
      ({ file, match }) =>
        file.path === chosen?.file.path && match.line === chosen.match.line && match.column === chosen.match.column,
    );
    this.findSelected = same >= 0 ? same : Math.max(0, Math.min(this.findSelected, this.findRows.length - 1));
  }

  async openMatch(file: FoundFile, match: Match, typed?: string): Promise<void> {
    const row = this.findRows.findIndex((found) => found.file.path === file.path && found.match === match);
    if (row >= 0) this.findSelected = row;
    await this.documents.openFile(file.path, match, null, typed);
  }

  /** Walks through the matches without leaving the editor, around both ends. */
  async stepMatch(step: 1 | -1): Promise<void> {
    const row = this.findRows.at((this.findSelected + step) % this.findRows.length);
    if (row) await this.openMatch(row.file, row.match);
  }

  toggleFindFile(relative: string): void {
    const { [relative]: folded, ...others } = this.findCollapsed;
    this.findCollapsed = folded ? others : { ...others, [relative]: true };
  }

  /** Forgets the results of the folder that the window leaves. */
  clearFind(): void {
    this.find.clear();
    this.findSelected = 0;
    this.findCollapsed = {};
  }
}
