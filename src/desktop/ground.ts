import type { ThemeMode } from '../shared/theme.ts';

/** What is seen where no page has painted yet: the colour of the theme in use. */
export class Ground {
  theme: ThemeMode = 'system';
  systemIsDark = false;

  constructor(private colours: { dark: string; light: string }) {}

  /** Whether dark colours are in use: as chosen, or as the system has it. */
  get dark(): boolean {
    return this.theme === 'system' ? this.systemIsDark : this.theme === 'dark';
  }

  get colour(): string {
    return this.colours[this.dark ? 'dark' : 'light'];
  }

  /** As a style sheet. A page may show it before anybody knows what the system prefers. */
  get sheet(): string {
    const { light, dark } = this.theme === 'system' ? this.colours : { light: this.colour, dark: this.colour };
    return `html { background: ${light} } @media (prefers-color-scheme: dark) { html { background: ${dark} } }`;
  }
}
