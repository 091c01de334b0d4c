/**
 * Colours, cursor moves, hyperlinks and titles: all that a terminal obeys and does not print. One that is never
 * finished ends with its line.
 */
const ESCAPES =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]+[0-~]|[@-Z\\^_]|\][^\x07\x1b\n]*|\[[0-?]*[ -/]*)/g;
/** The beginning of one at the end of a text. No line feed is in it: a stray escape holds up nothing. */
const BEGUN = /\x1b(?:\[[0-?]*[ -/]*|\][^\x07\x1b\n]*\x1b?|[ -/]+)?$/;
const LONGEST = 8_192;

export function withoutEscapes(text: string): string {
  return text.includes('\x1b') ? text.replace(ESCAPES, '') : text;
}

/** The escape that begins at the end of this text and whose rest is still to come; else nothing. */
export function begunEscape(text: string): string {
  const end = text.slice(-LONGEST);
  return end.includes('\x1b') ? (BEGUN.exec(end)?.[0] ?? '') : '';
}
