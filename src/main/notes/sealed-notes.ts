/**
 * The notes file: the letters "TVNT1", 12 bytes that are new for every write, a tag of 16 bytes, and the notes as JSON,
 * sealed with AES-256-GCM. The name that the file had, without its ending, is sealed with it: no file can stand in for
 * another. Thousands of notes are sealed in steps, between which the program does its other work.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { setImmediate as breathe } from 'node:timers/promises';
import type { Note } from '../../shared/notes.ts';

const MAGIC = Buffer.from('TVNT1');
const IV_LENGTH = 12;
const TAG_LENGTH = 16;
const HEAD_LENGTH = MAGIC.length + IV_LENGTH + TAG_LENGTH;
const CIPHER = 'aes-256-gcm';

/** How long (ms) a step may take. */
const STEP = 5;
const PIECE = 1_000_000;

export const FOREIGN = 'The notes file is not one Tarvik wrote.';
const CHANGED = 'Your notes could not be decrypted: the file was changed outside Tarvik, or sealed with another key.';

/** Each note as it stands in the file; notes are never changed, only replaced. */
const written = new WeakMap<Note, Buffer>();

function textOf(note: Note): Buffer {
  const text = written.get(note) ?? Buffer.from(JSON.stringify(note));
  written.set(note, text);
  return text;
}

function* piecesOf(notes: readonly Note[]): Generator<Buffer> {
  const comma = Buffer.from(',');
  yield Buffer.from('{"version":1,"notes":[');
  for (const [index, note] of notes.entries()) {
    if (index > 0) yield comma;
    yield textOf(note);
  }
  yield Buffer.from(']}');
}

async function inSteps(pieces: Iterable<Buffer>, use: (piece: Buffer) => void): Promise<void> {
  let began = performance.now();
  for (const piece of pieces) {
    use(piece);
    if (performance.now() - began < STEP) continue;
    await breathe();
    began = performance.now();
  }
}

/** What a file of that name is to hold. */
export async function seal(notes: readonly Note[], key: Buffer, name: string): Promise<Buffer> {
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv(CIPHER, key, iv, { authTagLength: TAG_LENGTH }).setAAD(Buffer.from(name));
  const sealed: Buffer[] = [];
  await inSteps(piecesOf(notes), (piece) => sealed.push(cipher.update(piece)));
  sealed.push(cipher.final());
  return Buffer.concat([MAGIC, iv, cipher.getAuthTag(), ...sealed]);
}

export function isSealed(file: Buffer): boolean {
  return file.length >= HEAD_LENGTH && file.subarray(0, MAGIC.length).equals(MAGIC);
}

/** The notes in a file that `isSealed`; fails with one sentence where they cannot be had. */
export async function unseal(file: Buffer, key: Buffer, name: string): Promise<Note[]> {
  const iv = file.subarray(MAGIC.length, HEAD_LENGTH - TAG_LENGTH);
  const decipher = createDecipheriv(CIPHER, key, iv, { authTagLength: TAG_LENGTH })
    .setAAD(Buffer.from(name))
    .setAuthTag(file.subarray(HEAD_LENGTH - TAG_LENGTH, HEAD_LENGTH));
  const text: Buffer[] = [];
  await inSteps(slices(file.subarray(HEAD_LENGTH)), (piece) => text.push(decipher.update(piece)));
  try {
    text.push(decipher.final());
  } catch {
    throw new Error(CHANGED);
  }
  const { notes } = JSON.parse(Buffer.concat(text).toString());
  if (!Array.isArray(notes)) throw new Error(FOREIGN);
  return notes;
}

function* slices(buffer: Buffer): Generator<Buffer> {
  for (let at = 0; at < buffer.length; at += PIECE) yield buffer.subarray(at, at + PIECE);
}
