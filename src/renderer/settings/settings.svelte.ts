/** What the developer chose for the window, and the pages on which it is chosen. */
import * as settings from './stored-settings.ts';
import type { ThemeMode } from '../../shared/theme.ts';
import { writeText } from '../state/storage.ts';

export class Settings {
  keymapHelpOpen = $state(false);
  settingsOpen = $state(false);
  settingsPage = $state<'editor' | 'appearance' | 'keymap' | 'agents' | 'tools' | 'github' | 'about'>('editor');

  themeMode = $state(settings.readStoredThemeMode());
  systemDark = $state(settings.SYSTEM_DARK?.matches ?? true);
  skin = $state(settings.readStoredSkin());
  termBorder = $state(settings.readStoredColor(settings.TERM_BORDER_KEY, settings.TERM_BORDER_DEFAULT));
  termTitle = $state(settings.readStoredColor(settings.TERM_TITLE_KEY, settings.TERM_TITLE_DEFAULT));

  get theme(): 'dark' | 'light' {
    if (this.themeMode === 'system') return this.systemDark ? 'dark' : 'light';
    return this.themeMode;
  }

  /** On the page that was last looked at, or on one that is meant. */
  open(page = this.settingsPage): void {
    this.settingsPage = page;
    this.settingsOpen = true;
  }

  start(): void {
    settings.SYSTEM_DARK?.addEventListener('change', (event) => (this.systemDark = event.matches));
  }

  setThemeMode(mode: ThemeMode): void {
    this.themeMode = mode;
    writeText(settings.THEME_KEY, mode);
  }

  setSkin(skin: settings.Skin): void {
    this.skin = skin;
    writeText(settings.SKIN_KEY, skin);
  }

  toggleSkin(): void {
    this.setSkin(this.skin === 'terminal' ? 'panels' : 'terminal');
  }

  // A colour control reports all the while it is dragged, and the window shows each colour at once.
  setTermBorder(color: string): void {
    this.termBorder = color;
    writeText(settings.TERM_BORDER_KEY, color);
  }

  setTermTitle(color: string): void {
    this.termTitle = color;
    writeText(settings.TERM_TITLE_KEY, color);
  }

  resetTermColors(): void {
    this.setTermBorder(settings.TERM_BORDER_DEFAULT);
    this.setTermTitle(settings.TERM_TITLE_DEFAULT);
  }
}
