import { join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { isThemeMode, THEME_MODE_DEFAULT, type ThemeMode } from '../../shared/theme.ts';
import { JsonFile } from '../profile/json-file.ts';

/** Keeps the page's theme for the next start: the window opens in its colours before the page can say so. */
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
  }

  async choose(mode: ThemeMode): Promise<void> {
    if (mode === this.desktop.theme) return;
    this.desktop.theme = mode;
    await this.#file.update(() => ({ mode }));
  }
}
