import { createHash, randomUUID } from 'node:crypto';
import { appendFile, copyFile, link, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { readFile as readDocument } from '../../core/files/documents.ts';
import { bytesOf, decode, encode, encodingOf } from '../../core/files/encodings.ts';
import type { Saved } from '../../shared/files.ts';
import { DiskForm } from '../../shared/disk-form.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import { Turns } from '../../shared/turns.ts';
import { printOf, type Typed, type Version, versionOf } from '../../shared/typed-text.ts';
import { bringToDisk } from './to-disk.ts';

const ENDING = '.typed';
const BASELINE = '.baseline';

/** What is kept of one file: the text that it began with lies beside it, as a copy of the file at that time. */
type Head = {
  path: string;
  /** Of the text that it began with, as the file has it. */
  hash: string;
  /** Those that it takes the place of. */
  instead: string[];
};
type Kept = Head & { name: string; typed: Typed[] };

/**
 * What was typed into files and is not in them yet. Only edits come here from the page, for its texts may be long; what
 * they belong to is copied from the disk.
 *
 * Before a file is written there stands here exactly what it is to hold, until it does: one that is found half written
 * gets that text at the next start.
 */
export class TypedFiles {
  #folder = '';
  /** By path: the newest of each. */
  readonly #kept = new Map<string, Kept>();
  /** By path: what other windows, or the last start, have left. */
  readonly #left = new Map<string, Kept[]>();
  readonly #turns = new Turns();

  async start(folder: string): Promise<void> {
    this.#folder = folder;
    await this.takeIn(folder);
  }

  /** Moves here what another window has left, once nobody else writes there. */
  async takeIn(folder: string): Promise<void> {
    const names = await readdir(folder);
    const found: Kept[] = [];
    for (const name of names.filter((name) => name.endsWith(ENDING)).map((name) => name.slice(0, -ENDING.length))) {
      const kept = await readKept(folder, name);
      if (kept) found.push(kept);
    }
    const replaced = new Set(found.flatMap(({ instead }) => instead));
    const wanted = found.filter(({ name }) => !replaced.has(name));
    for (const kept of wanted) {
      if (folder !== this.#folder) {
        for (const ending of [BASELINE, ENDING]) {
          await rename(join(folder, kept.name + ending), join(this.#folder, kept.name + ending));
        }
      }
      this.#left.set(kept.path, [...(this.#left.get(kept.path) ?? []), kept]);
      await this.#mend(kept).catch(console.error);
    }
    // Broken off half way, or done with.
    const known = new Set(wanted.map(({ name }) => name));
    const isOver = (name: string) => /\.(typed|baseline)$/.test(name) && !known.has(name.replace(/\.\w+$/, ''));
    for (const name of names.filter(isOver)) await rm(join(folder, name), { force: true });
  }

  /** The end came in the middle of a save: the file is neither the old text nor the new one. */
  async #mend(kept: Kept): Promise<void> {
    const { path, typed } = kept;
    const saves = typed.flatMap((entry, at) => (entry === 'saving' ? [at] : []));
    const now = saves.length > 0 && (await readFile(path).catch(() => null));
    if (!now) return;
    const baseline = await this.#baselineOf(kept);
    if (!baseline) return;
    const { encoding, text } = baseline;
    let before: Buffer = baseline.bytes;
    for (const at of saves) {
      const after = encode(versionOf(text, typed.slice(0, at), null).content, encoding);
      if (isHalfWritten(now, before, after)) return writeFile(path, after, { flag: 'r+' });
      before = after;
    }
  }

  /**
   * Begins anew with what was typed into a text. False: the file has another one by now, and nobody here has that; the
   * page has to send it.
   */
  begin(path: string, hash: string, typed: Typed[], baseline: string | null = null): Promise<boolean> {
    return this.#turns.next(async () => {
      const before = this.#all(path);
      const name = `${createHash('sha256').update(path).digest('hex').slice(0, 24)}-${randomUUID().slice(0, 8)}`;
      const place = join(this.#folder, name);
      if (baseline !== null) await writeFile(place + BASELINE, bytesOf(baseline), { mode: 0o600 });
      else if (!(await this.#copy(path, hash, place + BASELINE))) return false;
      const kept = { name, path, hash, instead: before.map(({ name }) => name), typed };
      await this.#write(kept);
      this.#kept.set(path, kept);
      this.#left.delete(path);
      await this.#remove(before);
      return true;
    });
  }

  /** The text with that hash: in the file itself, or kept here with what was typed before. */
  async #copy(path: string, hash: string, to: string): Promise<boolean> {
    if (hash === '') return false;
    const known = [...this.#kept.values(), ...[...this.#left.values()].flat()].find((kept) => kept.hash === hash);
    if (known) return link(join(this.#folder, known.name + BASELINE), to).then(() => true);
    try {
      await copyFile(path, to);
      const found = await readFile(to);
      const digest = await crypto.subtle.digest('SHA-1', found);
      if (Buffer.from(digest).toString('base64') === hash) return true;
    } catch {
      // It has gone, or the disk is full.
    }
    await rm(to, { force: true });
    return false;
  }

  add(path: string, typed: Typed[]): Promise<void> {
    return this.#turns.next(async () => {
      const kept = this.#kept.get(path);
      if (!kept) return;
      kept.typed.push(...typed);
      const file = join(this.#folder, kept.name + ENDING);
      await appendFile(file, lineOf(typed));
      bringToDisk(file);
    });
  }

  /** It was given up, or stands in its file. */
  drop(path: string): Promise<void> {
    return this.#turns.next(() => this.#drop(path));
  }

  async #drop(path: string): Promise<void> {
    const gone = this.#all(path);
    this.#kept.delete(path);
    this.#left.delete(path);
    await this.#remove(gone);
  }

  /** Writes a file once all that came until now is on disk here, and lets go of what it holds then. */
  async save(path: string, write: () => Promise<Saved>): Promise<Saved> {
    // Begun in turn: of two saves in one go the second is to be the last.
    const { writing } = await this.#turns.next(async () => ({ writing: write() }));
    return this.#saved(path, await writing);
  }

  /** The same with the text that was sent to the file last, as it follows from what was typed. Null: it has another print. */
  async saveTyped(path: string, print: string, write: (text: string) => Promise<Saved>): Promise<Saved | null> {
    const begun = await this.#turns.next(async () => {
      const text = await this.#lastSent(path);
      return text !== null && (await printOf(text)) === print ? { writing: write(text) } : null;
    });
    return begun && this.#saved(path, await begun.writing);
  }

  async #lastSent(path: string): Promise<string | null> {
    const kept = this.#kept.get(path);
    const at = kept?.typed.lastIndexOf('saving') ?? -1;
    if (!kept || at < 0) return null;
    const baseline = await this.#baselineOf(kept).catch(() => null);
    // Where lines end in different ways each edit looks at the whole text.
    if (!baseline || new DiskForm(baseline.text).isMixed) return null;
    return versionOf(baseline.text, kept.typed.slice(0, at), null).content;
  }

  async #baselineOf({ name }: Kept) {
    const bytes = await readFile(join(this.#folder, name + BASELINE));
    const encoding = encodingOf(bytes);
    return encoding && { bytes, encoding, text: decode(bytes, encoding) };
  }

  /** Whoever typed on meanwhile begins anew with what the file holds. */
  async #saved(path: string, saved: Saved): Promise<Saved> {
    const isLast = () => this.#kept.get(path)?.typed.at(-1) === 'saving';
    if (saved.ok) await this.#turns.next(async () => void (isLast() && (await this.#drop(path))));
    return saved;
  }

  /** A file or folder has another path now. */
  moved(from: string, to: string): Promise<void> {
    return this.#turns.next(async () => {
      const paths = new Set([...this.#kept.keys(), ...this.#left.keys()]);
      for (const path of [...paths].filter((path) => inside(path, from))) {
        const [kept, all, there] = [this.#kept.get(path), this.#all(path), movedPath(path, from, to)];
        for (const one of all) await this.#write(Object.assign(one, { path: there }));
        this.#kept.delete(path);
        this.#left.delete(path);
        // What is typed there now has its own.
        const goesOn = kept && !this.#kept.has(there);
        if (goesOn) this.#kept.set(there, kept);
        const left = goesOn ? all.filter((one) => one !== kept) : all;
        if (left.length > 0) this.#left.set(there, [...(this.#left.get(there) ?? []), ...left]);
      }
    });
  }

  /** What was typed into a file and is not in it, the oldest first. */
  versions(path: string): Promise<Version[]> {
    return this.#turns.next(async () => {
      const all = this.#all(path);
      if (all.length === 0) return [];
      const now = await readDocument(path, true);
      const versions: Version[] = [];
      for (const { name, typed } of all) {
        const { content, error } = await readDocument(join(this.#folder, name + BASELINE), true);
        if (error === undefined) versions.push(versionOf(content, typed, now.error === undefined ? now.content : null));
      }
      return versions;
    });
  }

  #all(path: string): Kept[] {
    const kept = this.#kept.get(path);
    return [...(this.#left.get(path) ?? []), ...(kept ? [kept] : [])];
  }

  /** Whenever it is broken off, there is the old one or the new one. */
  async #write({ name, path, hash, instead, typed }: Kept): Promise<void> {
    const file = join(this.#folder, name + ENDING);
    await writeFile(`${file}.new`, JSON.stringify({ path, hash, instead }) + '\n' + lineOf(typed), { mode: 0o600 });
    await rename(`${file}.new`, file);
    bringToDisk(file);
  }

  async #remove(gone: Kept[]): Promise<void> {
    for (const { name } of gone) {
      for (const ending of [ENDING, BASELINE]) await rm(join(this.#folder, name + ending), { force: true });
    }
  }
}

/** The system writes whole blocks, and after a power cut in any order. */
const BLOCK = 4_096;

function isHalfWritten(now: Buffer, before: Buffer, after: Buffer): boolean {
  if (now.equals(before) || now.equals(after)) return false;
  if (now.length > after.length || now.length < Math.min(before.length, after.length)) return false;
  for (let at = 0; at < now.length; at += BLOCK) {
    const block = now.subarray(at, at + BLOCK);
    if (![before, after].some((text) => text.subarray(at, at + block.length).equals(block))) return false;
  }
  return true;
}

const lineOf = (typed: Typed[]): string => JSON.stringify(typed) + '\n';

async function readKept(folder: string, name: string): Promise<Kept | null> {
  const [head = '', ...lines] = (await readFile(join(folder, name + ENDING), 'utf8')).split('\n');
  const typed: Typed[] = [];
  try {
    const { path, hash, instead } = JSON.parse(head) as Head;
    // The last line may be half there.
    for (const line of lines.slice(0, -1)) typed.push(...(JSON.parse(line) as Typed[]));
    return { name, path, hash, instead, typed };
  } catch (error) {
    console.error(`What was typed into a file cannot be read (${name}):`, error);
    return null;
  }
}
