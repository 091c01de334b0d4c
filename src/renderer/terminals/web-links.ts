/** Web addresses, also those that a program or the terminal broke over several rows. */
import type { IBuffer, IBufferRange, IDisposable, Terminal } from '@xterm/xterm';
import { isMarking } from './hyperlinks.ts';
import { LogicalLine, readRow, type RowText } from './rows.ts';

/** Programs that break their lines themselves leave a column or two free. */
const EDGE = 2;
/** How far an address is followed up and down. */
const MAX_LENGTH = 2_048;
const ADDRESS = /(?:https?|HTTPS?):\/\/[^\s"'!*(){}|\\^<>`]*[^\s"':,.!?{}|\\^~[\]`()<>]/g;

type FoundLink = { text: string; range: IBufferRange };

export function openWebLinks(terminal: Terminal): IDisposable {
  return terminal.registerLinkProvider({
    provideLinks(y, callback) {
      const links = findLinks(terminal.buffer.active, terminal.cols, y);
      const activate = (_: unknown, address: string) => isMarking(terminal) || tarvik.openLink(address);
      callback(links.map((link) => ({ ...link, activate })));
    },
  });
}

/** The addresses that cover a row, counted from 1. */
export function findLinks(buffer: IBuffer, cols: number, y: number): FoundLink[] {
  return linesAround(buffer, cols, y - 1).flatMap((line) =>
    [...line.text.matchAll(ADDRESS)].flatMap(({ 0: text, index }) => {
      const range = line.rangeOf(index, text.length);
      return isAddress(text) && range.start.y <= y && y <= range.end.y ? [{ text, range }] : [];
    }),
  );
}

function linesAround(buffer: IBuffer, cols: number, y: number): LogicalLine[] {
  const asked = readRow(buffer, y);
  if (!asked) return [];
  const rows = [asked];
  for (let length = 0; length < MAX_LENGTH;) {
    const above = readRow(buffer, rows[0]!.y - 1);
    if (!above || !mayJoin(above, rows[0]!, cols)) break;
    rows.unshift(above);
    const text = content(above);
    // An address that goes on below began behind the last blank.
    if (/\s/.test(text.trim())) break;
    length += text.length;
  }
  for (let length = 0; length < MAX_LENGTH;) {
    const below = readRow(buffer, rows.at(-1)!.y + 1);
    if (!below || !mayJoin(rows.at(-1)!, below, cols)) break;
    rows.push(below);
    const text = content(below).trimStart();
    if (/\s/.test(text.trimEnd())) break;
    length += text.length;
  }
  return join(rows, cols);
}

function join(rows: readonly RowText[], cols: number): LogicalLine[] {
  const lines: LogicalLine[] = [];
  rows.forEach((row, at) => {
    const open = lines.at(-1);
    if (open && row.soft) return open.append(row, 0, row.written);
    if (open && continuesAddress(open.text, rows[at - 1]!, row, cols)) {
      open.trimEnd();
      return open.append(row, indent(row), row.written);
    }
    const line = new LogicalLine();
    line.append(row, 0, row.written);
    lines.push(line);
  });
  return lines;
}

const content = ({ text, written }: RowText) => text.slice(0, written);
const indent = (row: RowText) => content(row).length - content(row).trimStart().length;

function reachesEdge(row: RowText, cols: number): boolean {
  const { length } = content(row).trimEnd();
  return length > 0 && row.to[length - 1]! >= cols - EDGE;
}

const mayJoin = (above: RowText, below: RowText, cols: number) =>
  below.soft || (reachesEdge(above, cols) && content(below).trim() !== '');

/** Whether a program broke an address here: it had no room for what the next row begins with. */
function continuesAddress(text: string, above: RowText, below: RowText, cols: number): boolean {
  if (!mayJoin(above, below, cols)) return false;
  const last = /\S*$/.exec(text.trimEnd())![0];
  const next = /^\S*/.exec(content(below).trimStart())![0];
  const room = cols - below.at[indent(below)]! - EDGE;
  return /https?:\/\//i.test(last) && last.length + next.length > room;
}

/** Only what a browser reads as it stands there: nobody is to land on another host than the one they see. */
function isAddress(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, username, password, host } = new URL(text);
  const login = username && (password ? `${username}:${password}@` : `${username}@`);
  return text.toLowerCase().startsWith(`${protocol}//${login}${host}`.toLowerCase());
}
