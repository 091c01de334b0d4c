import type { Terminal } from '@xterm/xterm';

/** A place between cells; the row counts from the oldest line kept. A row's end is the next row's start. */
type Place = { row: number; column: number };
/** Where a selection key takes the moving end. */
export type Move =
  | 'cellLeft'
  | 'cellRight'
  | 'rowUp'
  | 'rowDown'
  | 'wordLeft'
  | 'wordRight'
  | 'lineStart'
  | 'lineEnd'
  | 'bufferStart'
  | 'bufferEnd';

/** What a move reads of the terminal. */
type Grid = { columns: number; lastRow: number; text(row: number): string };

const WORD_SEPARATORS = ' \t()[]{}\'"`,;:|<>';
const separates = (character: string | undefined) => character === undefined || WORD_SEPARATORS.includes(character);

export function moved(from: Place, move: Move, grid: Grid): Place {
  let { row, column } = from;
  const text = grid.text(row).trimEnd();
  switch (move) {
    case 'cellLeft':
      column -= 1;
      if (column < 0 && row > 0) return { row: row - 1, column: column + grid.columns };
      break;
    case 'cellRight':
      column += 1;
      if (column > grid.columns && row < grid.lastRow) return { row: row + 1, column: column - grid.columns };
      break;
    case 'rowUp':
      row -= 1;
      break;
    case 'rowDown':
      row += 1;
      break;
    case 'wordLeft':
      column -= 1;
      while (column > 0 && separates(text[column])) column -= 1;
      while (column > 0 && !separates(text[column - 1])) column -= 1;
      break;
    case 'wordRight':
      while (column < text.length && !separates(text[column])) column += 1;
      while (column < text.length && separates(text[column])) column += 1;
      break;
    case 'lineStart':
      column = 0;
      break;
    case 'lineEnd':
      column = text.length;
      break;
    case 'bufferStart':
      return { row: 0, column: 0 };
    case 'bufferEnd':
      return { row: grid.lastRow, column: grid.columns };
  }
  return {
    row: Math.min(Math.max(row, 0), grid.lastRow),
    column: Math.min(Math.max(column, 0), grid.columns),
  };
}

/** Selecting with Shift and the keys that move a caret. */
export class KeyboardSelection {
  #anchor: Place | null = null;
  #focus: Place | null = null;

  constructor(private terminal: Terminal) {}

  get exists(): boolean {
    return this.#anchor !== null;
  }

  move(move: Move): void {
    const { buffer, cols, rows } = this.terminal;
    const { baseY, cursorX, cursorY } = buffer.active;
    if (!this.#anchor || !this.#focus) {
      // A selection made with the mouse is taken up where it is.
      const selected = this.terminal.getSelectionPosition();
      const cursor = { row: baseY + cursorY, column: cursorX };
      this.#anchor = selected ? { row: selected.start.y, column: selected.start.x } : cursor;
      this.#focus = selected ? { row: selected.end.y, column: selected.end.x } : cursor;
    }
    this.#focus = moved(this.#focus, move, {
      columns: cols,
      lastRow: baseY + rows - 1,
      text: (row) => buffer.active.getLine(row)?.translateToString(true) ?? '',
    });
    this.#apply(this.#anchor, this.#focus);
  }

  selectAll(): void {
    const { buffer, cols, rows } = this.terminal;
    this.terminal.selectAll();
    this.#anchor = { row: 0, column: 0 };
    this.#focus = { row: buffer.active.baseY + rows - 1, column: cols };
  }

  clear(): void {
    if (!this.exists) return;
    this.forget();
    this.terminal.clearSelection();
  }

  /** The mouse selects now; the next key begins from what it selected. */
  forget(): void {
    this.#anchor = null;
    this.#focus = null;
  }

  #apply(anchor: Place, focus: Place): void {
    const { buffer, cols, rows } = this.terminal;
    const cells = (focus.row - anchor.row) * cols + focus.column - anchor.column;
    const start = cells < 0 ? focus : anchor;
    if (cells) this.terminal.select(start.column, start.row, Math.abs(cells));
    else this.terminal.clearSelection();
    const top = buffer.active.viewportY;
    if (focus.row < top) this.terminal.scrollToLine(focus.row);
    else if (focus.row >= top + rows) this.terminal.scrollToLine(focus.row - rows + 1);
  }
}
