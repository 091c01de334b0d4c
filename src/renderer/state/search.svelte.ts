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
    this.showBottom('find');
  }

  /** Searches for what is asked now; with `again` the files are read afresh. */
  async runFind(again = false): Promise<void> {}

  /** Writes a file edited in the preview that no tab holds. */
  async savePreviewedFile(path: string, content: string): Promise<boolean> {
    const saved = await tarvik.saveFile(path, content);
    if (saved.ok) void this.app.refreshGit();
    else this.flash(saved.error || 'Could not save that file.');
    return saved.ok;
  }

  /** Forgets the results of the folder that the window leaves. */
  clearFind(): void {
    this.findSelected = 0;
    this.findCollapsed = {};
  }
}
