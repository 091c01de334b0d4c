/** What may be typed into a coding agent, and whether it took it: read from its terminal's rows. */
import { blank, findQuestion, unbox } from './agent-screen.ts';

export const ENTER = '\r';

/** The row to type into stands near the bottom, above at most a few lines of hints. */
const LAST_ROWS = 10;
const INPUT_ROW = /^\s{0,2}[❯›](?:\s|$)/u;
const START_LENGTH = 24;
/** Where the row to type into is out of reach, the end of what stands there tells as much. */
const END_LENGTH = 24;
/** Of a longer message, so much tells it from any other text. */
const TELLING_LENGTH = 8;
/** What agents draw in the place of a long paste. */
const PASTE_NOTE = /^\[Pasted (?:text|content)\b/i;

export function agentAwaitsInput(cols: number, lines: readonly string[]): boolean {
  const rows = lines.map(unbox);
  return !findQuestion(cols, rows) && inputRows(rows).length > 0;
}

/** Whether a message still stands where it was typed: by its start, or by its end when it is long. */
export function inputHolds(lines: readonly string[], message: string): boolean {
  const rows = lines.map(unbox);
  const row = inputRows(rows).at(-1);
  if (row === undefined) return endsWith(rows, message);
  const typed = oneLine(row.replace(/^\s*[❯›]/u, ''));
  const start = oneLine(message).slice(0, START_LENGTH);
  if (!typed || !start) return false;
  if (message.includes('\n') && PASTE_NOTE.test(typed)) return true;
  if (typed.length >= start.length) return typed.startsWith(start);
  const isWholeLine = message.includes('\n') && typed === oneLine(message.trimStart().split('\n', 1)[0]!);
  return (isWholeLine || typed.length >= TELLING_LENGTH) && start.startsWith(typed);
}

/**
 * What to write so that a text stands in the agent's input row; `ENTER` sends it.
 * @param asWords a "!" at its start begins no command of the shell
 */
export function agentInputKeys(text: string, asWords = false): string {
  const words = text.trim();
  return unsentKeys(asWords && words.startsWith('!') ? ` ${words}` : words);
}

/** What to write so that somebody can go on with a text, as far as it had come. */
export function unsentKeys(text: string): string {
  const typed = text.replace(/\r\n?/g, '\n').replace(/[\0-\x08\x0b-\x1f\x7f]/g, '');
  // A line break by itself would send what stands before it.
  return typed.includes('\n') ? `\x1b[200~${typed}\x1b[201~` : typed;
}

/** A message of many lines moves the row that it begins in far up, or out of the screen. */
function endsWith(rows: readonly string[], message: string): boolean {
  const end = unspaced(message).slice(-END_LENGTH);
  return end.length === END_LENGTH && unspaced(lastRows(rows).join('')).includes(end);
}

const lastRows = (rows: readonly string[]) => rows.filter((row) => !blank(row)).slice(-LAST_ROWS);
const inputRows = (rows: readonly string[]) => lastRows(rows).filter((row) => INPUT_ROW.test(row));

const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
const unspaced = (text: string) => text.replace(/\s+/g, '');
