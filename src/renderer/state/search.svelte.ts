/** The search palette, and Find in Files as its popup, its tool window and the keys share it. */
import type { TextSearchOptions } from '../../shared/files.ts';
import { DockState } from './docks.svelte.ts';
import { FindSearch } from './find-search.svelte.ts';

export type PaletteScope = 'file' | 'action' | 'line' | 'recent';

export class SearchState extends DockState {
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
  findFocus = $state(0);
  findPopupOpen = $state(false);
  findPopupFocus = $state(0);

  readonly find = new FindSearch((inputs) => tarvik.searchText(inputs));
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

  openPalette(scope: PaletteScope): void {
    this.paletteScope = scope;
    this.paletteOpen = true;
    this.paletteFocus += 1;
  }

  /** Forgets the results of the folder that the window leaves. */
  clearFind(): void {
    this.find.clear();
    this.findSelected = 0;
    this.findCollapsed = {};
  }
}
