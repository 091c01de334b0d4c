/** A text as what it began with and what was typed since: a long one costs no more to keep than a short one. */
import { DiskForm, plainText } from './disk-form.ts';
import type { FilePlace, TextStamp } from './files.ts';

/** So many letters from a place on give way to others. Places count in the text whose lines end with a line feed alone. */
export type Edit = [at: number, length: number, text: string];

/**
 * Beside the edits stands when the text as it was then was sent to its file, and whether what others wrote was taken back.
 */
export type Typed = Edit | 'saving' | 'undone' | 'redone';

export const isTyped = (value: unknown): value is Typed =>
  Array.isArray(value)
    ? Number.isInteger(value[0]) && Number.isInteger(value[1]) && typeof value[2] === 'string'
    : value === 'saving' || value === 'undone' || value === 'redone';

export type Version = { baseline: string; content: string; undone: boolean };
/** `stamp`: of the file when it held `baseline`. `place`: where it was then; its path may lead elsewhere by now. */
export type KeptVersion = Version & { stamp: TextStamp; place?: FilePlace };

const encoder = new TextEncoder();
/** A hash is made of so many bytes at a time: for larger pieces Chromium fetches new memory, ten times as slowly. */
const STEP = 2 ** 18;

/** Tells a text from any other. Null: with half a character in it a text is none in UTF-8, and has none. */
export async function printOf(text: string): Promise<string | null> {
  if (!text.isWellFormed()) return null;
  const bytes = new Uint8Array(STEP);
  const hashes: string[] = [];
  for (let at = 0; at < text.length;) {
    // Longer than there is room for, so that it never ends within a character.
    const { read, written } = encoder.encodeInto(text.slice(at, at + STEP + 2), bytes);
    hashes.push(new Uint8Array(await crypto.subtle.digest('SHA-1', bytes.subarray(0, written))).join());
    at += read;
  }
  return hashes.join(' ');
}

const PIECE = 8_192;

/** A long text in short pieces: of an edit only those are written anew where it is. */
class Pieces {
  #pieces: string[] = [];

  constructor(text: string) {
    for (let at = 0; at < text.length; at += PIECE) this.#pieces.push(text.slice(at, at + PIECE));
    this.#pieces.push('');
  }

  replace([at, length, text]: Edit): void {
    const [first, start] = this.#find(0, at);
    const [last, end] = this.#find(first, start + length);
    const pieces = this.#pieces;
    pieces.splice(first, last - first + 1, pieces[first]!.slice(0, start) + text + pieces[last]!.slice(end));
  }

  #find(from: number, at: number): [piece: number, at: number] {
    let piece = from;
    for (; piece < this.#pieces.length - 1 && at > this.#pieces[piece]!.length; piece++)
      at -= this.#pieces[piece]!.length;
    return [piece, at];
  }

  text(): string {
    return this.#pieces.join('');
  }
}

/**
 * What has come of a text, beside what it began with: where one of those that were on their way to the file stands there
 * now, it is that one.
 */
export function versionOf(baseline: string, typed: readonly Typed[], onDisk: string | null): Version {
  const form = new DiskForm(baseline);
  const pieces = new Pieces(plainText(baseline));
  let beginning = baseline;
  let undone = false;
  for (const entry of typed) {
    if (entry === 'saving') {
      const text = onDisk === null ? null : form.textFor(pieces.text());
      if (text === onDisk && text !== null) beginning = text;
    } else if (typeof entry === 'string') {
      undone = entry === 'undone';
    } else {
      if (form.isMixed) form.follow([lineChange(pieces.text(), entry)]);
      pieces.replace(entry);
    }
  }
  return { baseline: beginning, content: form.textFor(pieces.text()), undone };
}

function lineChange(plain: string, [at, length, text]: Edit) {
  const lineAt = (place: number) => plain.slice(0, place).split('\n').length;
  return { range: { startLineNumber: lineAt(at), endLineNumber: lineAt(at + length) }, text };
}

/** Letters that follow each other are one edit. Those before `from` stay as they are. */
export function addEdit(typed: Typed[], edit: Edit, from = 0): void {
  const last = typed.length > from ? typed.at(-1) : undefined;
  const [at, length, text] = edit;
  if (Array.isArray(last) && length === 0 && at === last[0] + last[2].length) last[2] += text;
  else typed.push(edit);
}
