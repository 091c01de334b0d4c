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

  /** A page with nothing but this colour. It may be shown before anybody knows what the system prefers. */
  page(title: string): string {
    const { light, dark } = this.theme === 'system' ? this.colours : { light: this.colour, dark: this.colour };
    return `<!doctype html><title>${title}</title><style>html { background: ${light} }
      @media (prefers-color-scheme: dark) { html { background: ${dark} } }</style>`;
  }
}
