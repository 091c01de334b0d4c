import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { isThemeMode, THEME_MODE_DEFAULT, type ThemeMode } from '../../shared/theme.ts';
import { JsonFile } from '../profile/json-file.ts';

/** The page's frame tone in each theme: what shows before the page has painted. */
const FRAME_COLOR = { dark: '#090a0b', light: '#eef0f3' };

/**
 * Keeps the window's ground in the colour of the page's theme, from before the page is there: the page knows its mode
 * too, but the window opens before it can say so.
 */
export class Theme {
  #file: JsonFile<{ mode: ThemeMode }>;

  constructor(private desktop: Desktop) {
    this.#file = new JsonFile(join(desktop.folders.profile, 'theme.json'), (found) => {
      const mode = (found as { mode?: unknown } | undefined)?.mode;
      return { mode: isThemeMode(mode) ? mode : THEME_MODE_DEFAULT };
    });
  }

  /** Takes up the mode of the last run. */
  async restore(): Promise<void> {
    this.desktop.theme = (await this.#file.read()).mode;
    this.#paint();
    this.desktop.on('dark', () => this.#paint());
  }

  async choose(mode: ThemeMode): Promise<void> {
    if (mode === this.desktop.theme) return;
    this.desktop.theme = mode;
    await this.#file.update(() => ({ mode }));
  }

  #paint(): void {
    this.desktop.background = FRAME_COLOR[this.desktop.dark ? 'dark' : 'light'];
  }
}
