/** The text of a terminal's rows, with the cells that each letter came from. */
import type { IBuffer, IBufferRange } from '@xterm/xterm';

export type RowText = {
  /** Counted from 0, as the columns are. */
  y: number;
  text: string;
  /** For each unit of the text, where its cell begins and ends. */
  at: number[];
  to: number[];
  /** How much of the text was written: the cells behind it are only empty. */
  written: number;
  /** The terminal broke the row above here. */
  soft: boolean;
};

export function readRow(buffer: IBuffer, y: number): RowText | null {
  const line = y < 0 ? undefined : buffer.getLine(y);
  if (!line) return null;
  const row: RowText = { y, text: '', at: [], to: [], written: 0, soft: line.isWrapped };
  for (let x = 0; x < line.length; x++) {
    const cell = line.getCell(x)!;
    const width = cell.getWidth();
    if (width === 0) continue;
    const letters = cell.getChars();
    row.text += letters || ' ';
    while (row.at.length < row.text.length) {
      row.at.push(x);
      row.to.push(x + width);
    }
    if (letters) row.written = row.text.length;
  }
  return row;
}

type Cell = { y: number; x: number; to: number };

/** A line as a program printed it, put together from the rows it takes. */
export class LogicalLine {
  text = '';
  cells: Cell[] = [];

  append({ y, text, at, to }: RowText, from: number, end: number): void {
    this.text += text.slice(from, end);
    for (let unit = from; unit < end; unit++) this.cells.push({ y, x: at[unit]!, to: to[unit]! });
  }

  trimEnd(): void {
    this.text = this.text.trimEnd();
    this.cells.length = this.text.length;
  }

  /** Where a part of the text stands, as links want to know it. */
  rangeOf(start: number, length: number): IBufferRange {
    const [first, last] = [this.cells[start]!, this.cells[start + length - 1]!];
    return { start: { x: first.x + 1, y: first.y + 1 }, end: { x: last.to, y: last.y + 1 } };
  }
}

/** No path is longer: of a line that fills thousands of rows only the part around the pointer is looked at. */
const REACH = 1_024;

/** The rows around one that the terminal broke by itself. */
export function logicalLine(buffer: IBuffer, y: number, columns: number): LogicalLine {
  const reach = Math.ceil(REACH / columns);
  let top = y;
  while (top > Math.max(0, y - reach) && buffer.getLine(top)?.isWrapped) top--;
  const line = new LogicalLine();
  for (let row = readRow(buffer, top); row;) {
    const next = readRow(buffer, row.y + 1);
    const goesOn = next?.soft === true && next.y <= y + reach;
    line.append(row, 0, goesOn ? row.text.length : row.written);
    row = goesOn ? next : null;
  }
  return line;
}
