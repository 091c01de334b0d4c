/** How every terminal of the page sets its text; the box-drawing font is drawn for exactly this row. */
export const BOX_FONT_FAMILY = 'Tarvik Box';
export const TERMINAL_FONT_FAMILY = `"${BOX_FONT_FAMILY}", JetBrains Mono, SF Mono, ui-monospace, Menlo, monospace`;
export const TERMINAL_FONT_SIZE = 13;
export const TERMINAL_LINE_HEIGHT = 1.25;
