/** The window's small preferences: their keys and how each is read back. Setters live in the store. */
import type { StoredName } from '../../shared/settings.ts';
import type { ThemeMode } from '../../shared/theme.ts';
import { readChoice, readText } from '../state/storage.ts';

export const AUTO_SAVE_KEY = 'tarvik.autosave';
export const SKIN_KEY = 'tarvik.skin';
export const TERM_BORDER_KEY = 'tarvik.skin.border';
export const TERM_TITLE_KEY = 'tarvik.skin.title';
export const THEME_KEY = 'tarvik.theme';

export const TERM_BORDER_DEFAULT = '#3d4046';
export const TERM_TITLE_DEFAULT = '#a8adb5';

export type Skin = 'panels' | 'terminal';

export const readStoredThemeMode = (): ThemeMode => readChoice(THEME_KEY, ['dark', 'light', 'system']);
export const readStoredSkin = (): Skin => readChoice(SKIN_KEY, ['panels', 'terminal']);
export const readStoredAutoSave = (): boolean => readText(AUTO_SAVE_KEY) !== 'off';

export function readStoredColor(key: StoredName, fallback: string): string {
  const stored = readText(key);
  return stored && /^#[0-9a-f]{6}$/i.test(stored) ? stored : fallback;
}

/** The system's own colour scheme, followed in mode "system"; nothing where it cannot be asked. */
export const SYSTEM_DARK = typeof matchMedia === 'function' ? matchMedia('(prefers-color-scheme: dark)') : null;
