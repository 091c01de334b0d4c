import { readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { isThemeMode, THEME_MODE_DEFAULT, type ThemeMode } from '../../shared/theme.ts';

/** The page's frame tone in each theme: what shows before the page has painted. */
export const FRAME_COLOR = { dark: '#090a0b', light: '#eef0f3' };

/** The mode that the page last chose. The page knows it too, but the window opens before the page can say so. */
export function readThemeMode(file: string): ThemeMode {
  try {
    const mode: unknown = JSON.parse(readFileSync(file, 'utf8'))?.mode;
    return isThemeMode(mode) ? mode : THEME_MODE_DEFAULT;
  } catch {
    return THEME_MODE_DEFAULT;
  }
}

export async function writeThemeMode(file: string, mode: ThemeMode): Promise<void> {
  await writeFile(file, JSON.stringify({ mode }, null, 2));
}
