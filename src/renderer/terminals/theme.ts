/** The two palettes of all terminals. They follow the window's dark or light theme and none of its skins. */
import './terminal.css';
import type { ISearchDecorationOptions } from '@xterm/addon-search';
import type { ITheme, Terminal } from '@xterm/xterm';
import type { TerminalColors } from '../../shared/terminals.ts';

type TerminalTheme = 'dark' | 'light';

/** The names of the colours 0 to 15. */
const ANSI_ORDER = [
  ...['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'],
  ...[
    'brightBlack',
    'brightRed',
    'brightGreen',
    'brightYellow',
    'brightBlue',
    'brightMagenta',
    'brightCyan',
    'brightWhite',
  ],
] as const;

type Palette = Record<'background' | 'foreground' | 'cursor' | 'selectionBackground', string> & ITheme;

const palette = (background: string, foreground: string, selectionBackground: string, ansi: string): Palette => ({
  background,
  foreground,
  cursor: foreground,
  selectionBackground,
  ...Object.fromEntries(ansi.split(' ').map((color, at) => [ANSI_ORDER[at]!, color])),
});

const TERMINAL_PALETTES: Record<TerminalTheme, Palette> = {
  dark: palette(
    '#18191c',
    '#c5c8ce',
    '#ffffff26',
    '#282a2e #d85f5f #65b978 #d3a653 #4d76bb #9a77d0 #58a8b0 #c5c8ce ' +
      '#6e737b #ea7676 #7ccb89 #e7be68 #6b91d0 #b294e4 #74c2c9 #e2e4e8',
  ),
  // Programs written for dark terminals print text in white and lay bars of bright black behind it.
  light: palette(
    '#fcfcfd',
    '#34373d',
    '#4966c85c',
    '#34373d #c94444 #2e8a4b #a87818 #3f69b1 #7d59bf #2a838c #525760 ' +
      '#dcdfe4 #d05a5a #3f9a5a #b88a2c #5a82c8 #8a6ac6 #3a939c #6b717b',
  ),
};

const MINIMUM_CONTRAST: Record<TerminalTheme, number> = { dark: 1, light: 4.5 };

/** The current match is also selected, which hides its fill: the outline shows it. */
const SEARCH_DECORATIONS: Record<TerminalTheme, ISearchDecorationOptions> = {
  dark: {
    matchBackground: '#2f3955',
    activeMatchBackground: '#6582da',
    activeMatchBorder: '#6582da',
    matchOverviewRuler: '#6e737b',
    activeMatchColorOverviewRuler: '#6b91d0',
  },
  light: {
    matchBackground: '#dce1f3',
    activeMatchBackground: '#4966c8',
    activeMatchBorder: '#4966c8',
    matchOverviewRuler: '#a9afb8',
    activeMatchColorOverviewRuler: '#4966c8',
  },
};

/** A console's selection: the ground with so much of the ink mixed in, which its view does per cell. */
export const CONSOLE_SELECTION = {
  dark: { focused: { color: '#4c4e51', mix: 30 }, unfocused: { color: '#343538', mix: 16 } },
  light: { focused: { color: '#d0d1d3', mix: 22 }, unfocused: { color: '#e4e4e6', mix: 12 } },
} as const;

let current: TerminalTheme = 'dark';
const listeners = new Set<() => void>();

export function setTerminalTheme(theme: TerminalTheme): void {
  if (theme === current) return;
  current = theme;
  for (const listener of listeners) listener();
}

export function onTerminalTheme(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const terminalTheme = (): TerminalTheme => current;
const terminalPalette = (): Palette => TERMINAL_PALETTES[current];
/** What programs hear that ask for colours. */
export function terminalColors(): TerminalColors {
  const { foreground, background, cursor, ...colors } = terminalPalette();
  return { foreground, background, cursor, ansi: ANSI_ORDER.map((name) => colors[name]!) };
}
export const terminalContrast = (): number => MINIMUM_CONTRAST[current];
export const searchDecorations = (): ISearchDecorationOptions => SEARCH_DECORATIONS[current];

/** The scroll track is the window's; the component would draw a line beside it. */
const frame = (): ITheme => ({
  ...terminalPalette(),
  ...(current === 'dark' ? thumb('#3d404699', '#555960cc') : thumb('#cacfd699', '#a9afb8cc')),
  overviewRulerBorder: terminalPalette().background,
});

const thumb = (resting: string, pointed: string): ITheme => ({
  scrollbarSliderBackground: resting,
  scrollbarSliderHoverBackground: pointed,
  scrollbarSliderActiveBackground: pointed,
});

/** The view draws the caret itself; a block cursor must still leave its letter readable. */
export const shellTheme = (): ITheme => ({
  ...frame(),
  cursor: 'rgba(0, 0, 0, 0)',
  cursorAccent: terminalPalette().foreground,
});

export const consoleTheme = (): ITheme => ({
  ...frame(),
  cursor: terminalPalette().background,
  selectionBackground: CONSOLE_SELECTION[current].focused.color,
  selectionInactiveBackground: CONSOLE_SELECTION[current].unfocused.color,
});

/** Gives a terminal that is already there the colours of the current theme. */
export function repaint(terminal: Terminal, theme: ITheme): void {
  terminal.options.theme = theme;
  terminal.options.minimumContrastRatio = terminalContrast();
}

const DIM_INK = 0.65;

/** Dim text at half strength, as the component draws it, is too faint on light ground. */
function dimStyleSheet(): string {
  const { foreground, background, ...colors } = TERMINAL_PALETTES.light;
  const ink = (hex: string) => {
    const [red, green, blue] = [1, 3, 5].map((at) => parseInt(hex.slice(at, at + 2), 16));
    return `rgba(${red}, ${green}, ${blue}, ${DIM_INK})`;
  };
  const light = ":root[data-theme='light'] .xterm .xterm-rows";
  const rule = (cells: string, hex: string) => `${light} .xterm-dim${cells} { color: ${ink(hex)}; }`;
  // On reversed default colours the component takes text for invisible and turns it grey.
  const reversed = ".xterm-bg-257:not([class*='xterm-fg-'])";
  return [
    rule(":not([class*='xterm-fg-'])", foreground),
    ...ANSI_ORDER.map((name, index) => rule(`.xterm-fg-${index}`, colors[name as keyof typeof colors] as string)),
    `${light} ${reversed} { color: ${background} !important; }`,
    `${light} .xterm-dim${reversed} { color: ${ink(background)} !important; }`,
  ].join('\n');
}

const style = document.createElement('style');
style.dataset.terminalDim = '';
style.textContent = dimStyleSheet();
document.head.append(style);
