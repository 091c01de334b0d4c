import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import type { ThemeMode } from '../../shared/theme.ts';
import { FRAME_COLOR, readThemeMode, writeThemeMode } from './theme-file.ts';

/** Keeps the window's ground in the colour of the page's theme, from before the page is there. */
export class Theme {
  constructor(private desktop: Desktop) {}

  /** Takes up the mode of the last run. */
  restore(): void {
    this.desktop.theme = readThemeMode(this.#file);
    this.#paint();
    this.desktop.on('dark', () => this.#paint());
  }

  async choose(mode: ThemeMode): Promise<void> {
    if (mode === this.desktop.theme) return;
    this.desktop.theme = mode;
    await writeThemeMode(this.#file, mode);
  }

  get #file(): string {
    return join(this.desktop.folders.profile, 'theme.json');
  }

  #paint(): void {
    this.desktop.background = FRAME_COLOR[this.desktop.dark ? 'dark' : 'light'];
  }
}
