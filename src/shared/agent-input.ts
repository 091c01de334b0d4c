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

/** All but tabs and line breaks. */
const CONTROL = /[\0-\x08\x0b-\x1f\x7f]/g;
/** Shift+Enter, as agents and shells know it. */
export const NEW_LINE = '\x1b\r';
/** Above the row to type into and below it; the upper one may say how many rows are out of sight. */
const FIELD_RULE = /^─{3}.*─{3}\s*$/u;
const FIELD_BEGINS = /^[❯›!](?:\s|$)/u;
/** A row that the terminal had to wrap has none. */
const ROW_SIGN = /^(?:[❯›!](?:\s|$)|\s{2})/u;
/** At the right edge of the first row, and in the rule above it. */
const MORE_ABOVE = /↑(?: \d+ more ─+)?\s*$/u;
/** Below the rows to type into there are at most so many of hints. */
const HINTS = 3;
const PASTE_NOTES = /\[Pasted(?:text|content)[^\]]*\]/i;
const PICTURE_NOTES = /\[Image ?#\d+\] ?/g;
/** So many signs at either end tell that two texts are one, in which somebody has mended a word. */
const ALIKE = 8;
/** What is typed at once in larger pieces is taken for a paste, of which only a note is shown. */
const MOST_KEYS = 500;

export function agentAwaitsInput(cols: number, lines: readonly string[]): boolean {
  const rows = lines.map(unbox);
  return !findQuestion(cols, rows) && inputRows(rows).length > 0;
}

/** Codex draws its row before it asks whether it may work in the folder. Below it stands no more until it has begun. */
const BEFORE_CODEX_BEGINS = /^\s*(?:\? for shortcuts\s*)?$/;

/** Whether an agent that was just started has asked all that it begins with, and its first message may stand in its row. */
export function takesFirstMessage(cols: number, lines: readonly string[]): boolean {
  const row = lines.findLastIndex((line) => INPUT_ROW.test(line));
  const isCodex = lines[row]?.trimStart().startsWith('›');
  const hasBegun = !isCodex || lines.slice(row + 1).some((line) => !BEFORE_CODEX_BEGINS.test(line));
  return hasBegun && agentAwaitsInput(cols, lines);
}

/** Claude Code does so, too: until it has begun its mode stands there alone. */
const CLAUDE_MODE = /^\s*(?:⏸|⏵⏵) [^·(]+ on\s*$/;

/** Whether it may still ask something: it has drawn its row, and says more in a moment, unless that is all it ever says. */
export function mayYetAsk(lines: readonly string[]): boolean {
  return CLAUDE_MODE.test(lines.findLast((line) => line.trim() !== '') ?? '');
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

const wordsIn = (text: string) => text.replace(/\r\n?/g, '\n').replace(CONTROL, '').trim();

/**
 * Whether an agent takes a text for the name of something that it then does: commands of the shell may be part of that.
 * With one more slash it is a path, and so a text like any other.
 */
export const namesCommand = (text: string): boolean => /^\/[^\s/]*(?:\s|$)/.test(wordsIn(text));

/**
 * What to write so that a text stands in the agent's input row; `ENTER` sends it.
 * @param asWords a "!" at its start begins no command of the shell
 */
export function agentInputKeys(text: string, asWords = false): string {
  const words = wordsIn(text);
  const typed = asWords && words.startsWith('!') ? ` ${words}` : words;
  // A line break by itself would send what stands before it, and a tab completes it.
  return /[\n\t]/.test(typed) ? `\x1b[200~${typed}\x1b[201~` : typed;
}

/**
 * What an agent's own field holds of a text that somebody has typed there: as it stands there now, for agents complete
 * names, and who goes back to mend a word types it elsewhere. Empty where that text is not in the field, but in a question
 * or a form: that may ask for a password.
 */
export function fieldHolds(cols: number, lines: readonly string[], typed: string): string {
  const field = typed.trim() ? inputField(lines) : null;
  const [shown, wanted] = [unspaced(field?.rows.join('') ?? ''), unspaced(typed)];
  if (!field || !shown) return '';
  const [start, end] = [shown.split(PASTE_NOTES)[0]!, shown.split(PASTE_NOTES).at(-1)!];
  const isWhole = !field.isCut && !PASTE_NOTES.test(shown);
  // A picture's note is the agent's own. Read from the screen, a long path would have a blank where its row ends.
  const isTyped = [shown, shown.replace(PICTURE_NOTES, '')].includes(wanted);
  if (isWhole ? isTyped : (field.isCut || wanted.startsWith(start)) && wanted.endsWith(end)) return typed;
  const length = Math.min(ALIKE, shown.length, wanted.length);
  const isAlike = wanted.startsWith(shown.slice(0, length)) || wanted.endsWith(shown.slice(-length));
  // What is out of sight nobody can read: better the words as they were typed than without some of them.
  return !isAlike ? '' : isWhole ? joined(field.rows, cols).replace(PICTURE_NOTES, '') : typed;
}

/** The rows of what is being written to an agent, without the signs before them. */
function inputField(lines: readonly string[]): { rows: string[]; isCut: boolean } | null {
  const begin = lines.findLastIndex((line) => FIELD_BEGINS.test(line));
  const bottom = lines.findLastIndex((line) => FIELD_RULE.test(line));
  const top = lines.findLastIndex((line, at) => at < bottom && FIELD_RULE.test(line));
  const isCut = MORE_ABOVE.test(lines[bottom > begin ? top : begin] ?? '');
  if (begin < 0 && !isCut) return null;
  let rows = lines.slice(begin);
  if (bottom > begin) {
    if (top < 0 || (begin !== top + 1 && !isCut)) return null;
    rows = lines.slice(top + 1, bottom);
  } else {
    const last = rows.findLastIndex((row) => !blank(row));
    const hints = rows.findLastIndex((row, at) => at < last && blank(row));
    if (hints > 0 && last - hints <= HINTS) rows = rows.slice(0, hints);
  }
  return { rows: rows.map((row) => row.replace(MORE_ABOVE, '').replace(ROW_SIGN, '').trimEnd()), isCut };
}

/** Where the next word would have had room there was a line break. */
function joined(rows: readonly string[], cols: number): string {
  return rows.reduce((text, row, at) => {
    const before = rows[at - 1]!.length + 2;
    const isFull = before + 1 + row.split(' ', 1)[0]!.length >= cols - 2;
    return text + (!isFull ? '\n' : before >= cols - 3 ? '' : ' ') + row;
  });
}

/** What to write so that a first message stands there: pasted, it answers no question that comes up at this moment. */
export const firstMessageKeys = (text: string): string => `\x1b[200~${text.replace(CONTROL, '')}\x1b[201~`;

/** What to write so that a text stands there as if somebody had just typed it. */
export function unsentKeys(text: string): string {
  const words = text.replace(/\r\n?/g, '\n').replace(CONTROL, '');
  const isPaste = words.length > MOST_KEYS || words.includes('\t');
  return isPaste ? `\x1b[200~${words}\x1b[201~` : words.replaceAll('\n', NEW_LINE);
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
