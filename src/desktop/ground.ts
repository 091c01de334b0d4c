import type { ThemeMode } from '../shared/theme.ts';

type Colours = { dark: string; light: string };

/** What is seen where no page has painted yet: the colour of the theme in use. */
export class Ground {
  theme: ThemeMode = 'system';
  systemIsDark = false;

  constructor(
    private colours: Colours,
    private sections: Colours,
  ) {}

  /** Whether dark colours are in use: as chosen, or as the system has it. */
  get dark(): boolean {
    return this.theme === 'system' ? this.systemIsDark : this.theme === 'dark';
  }

  get colour(): string {
    return this.colours[this.dark ? 'dark' : 'light'];
  }

  /** As a style sheet. A page may show it before anybody knows what the system prefers. */
  get sheet(): string {
    const rule = (theme: 'dark' | 'light') => {
      const ground = `background: ${this.colours[theme]}`;
      return `html, #sketch { ${ground} } #sketch > i { background: ${this.sections[theme]} }`;
    };
    const layers = '#sketch { position: fixed; inset: 0 } #sketch > i { position: absolute }';
    if (this.theme !== 'system') return `${layers} ${rule(this.theme)}`;
    return `${layers} ${rule('light')} @media (prefers-color-scheme: dark) { ${rule('dark')} }`;
  }
}
