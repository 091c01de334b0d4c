/** Texts as a chat shows them: an agent may read or write whole files. */
const LONGEST_INPUT = 24_000;
const LONGEST_OUTPUT = 16_000;

const cut = (text: string, length: number): string => (text.length > length ? `${text.slice(0, length)}\n…` : text);

export const cutInput = (text: string): string => cut(text, LONGEST_INPUT);
export const cutOutput = (text: string): string => cut(text, LONGEST_OUTPUT);

/** For a single line. */
export const shortened = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length - 1)}…` : text;
