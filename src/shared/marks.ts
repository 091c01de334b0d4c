/** Marks in a text from outside, for all that would not show. */

/** So many blanks push out of sight what follows. */
const BLANKS = /[ \t]{40,}/gu;
/**
 * Signs that do not show, or turn round those beside them. Some pictures are made of several signs with such a one in
 * between, and lines from Windows end with a carriage return.
 */
const HIDDEN =
  /(?!\t|(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}\ufe0f])[\u200d\ufe0f]|(?<=[#*\d])\ufe0f\u20e3)([\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\u2800]|[^\S ])\1*/gu;
const BOTH = new RegExp(`${BLANKS.source}|${HIDDEN.source}`, 'gu');

type Place = {
  /** More of the line follows. */
  goesOn?: boolean;
  /** Where lines are broken, many blanks hide nothing. */
  keepsBlanks?: boolean;
};

/** The text in pieces; of those that are marks the screen alone knows. */
export function marked(text: string, { goesOn, keepsBlanks }: Place = {}): { text: string; isMark: boolean }[] {
  const end = !goesOn && text.endsWith('\r') ? text.length - 1 : text.length;
  const pieces: { text: string; isMark: boolean }[] = [];
  let at = 0;
  for (const { 0: found, 1: sign, index } of text.slice(0, end).matchAll(keepsBlanks ? HIDDEN : BOTH)) {
    if (index > at) pieces.push({ text: text.slice(at, index), isMark: false });
    pieces.push({ text: markFor(found, sign), isMark: true });
    at = index + found.length;
  }
  if (at < text.length) pieces.push({ text: text.slice(at), isMark: false });
  return pieces;
}

function markFor(found: string, sign: string | undefined): string {
  if (sign === undefined) return `${found.length} blanks`;
  const mark = sign === '\n' ? '↵' : `U+${sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`;
  const count = found.length / sign.length;
  return count > 1 ? `${mark} × ${count}` : mark;
}
