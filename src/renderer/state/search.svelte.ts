/** The search palette, and Find in Files as its popup, its tool window and the keys share it. */
import { DockState } from './docks.svelte.ts';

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

  openPalette(scope: PaletteScope): void {
    this.paletteScope = scope;
    this.paletteOpen = true;
    this.paletteFocus += 1;
  }

  /** Forgets the results of the folder that the window leaves. */
  clearFind(): void {
    this.findSelected = 0;
    this.findCollapsed = {};
  }
}
