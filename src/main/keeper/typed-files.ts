import { createHash, randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { appendFile, link, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { clearBrokenSaves, readFile as readDocument } from '../../core/files/documents.ts';
import { bytesOf, decode, encode, encodingOf } from '../../core/files/encodings.ts';
import { failure } from '../../core/files/failure.ts';
import { otherPlace } from '../../core/files/places.ts';
import { checkoutAround, worktreeAround } from '../../core/git/checkout-folder.ts';
import { type FilePlace, movedPlace, type Saved, type TextStamp } from '../../shared/files.ts';
import { DiskForm } from '../../shared/disk-form.ts';
import { inside, movedPath } from '../../shared/paths.ts';
import { Turns } from '../../shared/turns.ts';
import { isTyped, type KeptVersion, printOf, type Typed, versionOf } from '../../shared/typed-text.ts';
import { type CheckoutMark, pathNow, renamedPath, type WorktreeMark } from '../folder/worktree-mark.ts';
import { bringToDisk } from './to-disk.ts';

const ENDING = '.typed';
const BASELINE = '.baseline';
const UNFINISHED = '.new';

/** A record's first line; what was typed stands below it. The text that it belongs to lies beside it, whole. */
type Head = {
  path: string;
  /** Where that led when it was opened. */
  place?: FilePlace | undefined;
  /** The linked worktree in which it lay then. */
  worktree?: WorktreeMark | undefined;
  /** The checkout: any other than a linked worktree is found by it. */
  checkout?: CheckoutMark | undefined;
  /** Of that text, as the file had it. */
  hash: string;
  /** The records that it takes the place of. */
  instead: string[];
};
type Kept = Head & {
  name: string;
  /** Where its files lie. */
  folder: string;
  typed: Typed[];
  /** The text that it belongs to, until the disk has taken it. */
  baseline?: Buffer;
};

/**
 * What was typed into files and is not in them yet, each edit beside the very text that it was made on. Only edits come
 * here from the page, for its texts may be long; what they belong to is copied from the disk.
 *
 * All of it is in memory first, and what the disk refuses stays there until the disk takes it. Meanwhile what it had
 * taken before stays as it is.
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
  /** What the disk has refused, and why. Half a line may stand there, so each of them is written anew. */
  readonly #refused = new Map<Kept, Error>();
  readonly #turns = new Turns();

  /** @param whenRefused is to offer it to the disk once more, by `settle` */
  constructor(private whenRefused: () => void = () => {}) {}

  /** @param folder nobody else writes there, and it holds no record */
  async start(folder: string): Promise<void> {
    this.#folder = folder;
    await recordsIn(folder);
  }

  /** A window has ended in the middle of saves: whoever reads these files now is to find whole ones. */
  async mendSaves(folder: string): Promise<void> {
    for (const kept of await recordsIn(folder)) {
      follow(kept);
      await this.#mend(kept).catch(console.error);
    }
  }

  /** Moves here what another window has left in the files that are meant. */
  async takeIn(
    folder: string,
    isMeant: (path: string, worktree: WorktreeMark | undefined) => boolean | Promise<boolean>,
    here: CheckoutMark | null = null,
  ): Promise<void> {
    for (const kept of await recordsIn(folder)) {
      const hasMoved = follow(kept, here);
      if (!(await isMeant(kept.path, kept.worktree))) continue;
      await this.#mend(kept).catch(console.error);
      const taking = this.#turns.next(async () => {
        const place = (ending: string, to: string) => join(to, kept.name + ending);
        // Until the record is here, the text stays there, too.
        const text = [place(BASELINE, folder), place(BASELINE, this.#folder)] as const;
        await link(...text).catch(() => rename(...text));
        await rename(place(ENDING, folder), place(ENDING, this.#folder));
        await rm(text[0], { force: true });
        Object.assign(kept, { folder: this.#folder, instead: [] });
        this.#left.set(kept.path, [...(this.#left.get(kept.path) ?? []), kept]);
        if (hasMoved) await this.#write(kept).catch(console.error);
      });
      // One that cannot be brought holds up no other.
      await taking.catch(console.error);
    }
  }

  /** The end came in the middle of a save: the file is neither the old text nor the new one. */
  async #mend(kept: Kept): Promise<void> {
    const { path, place, typed } = kept;
    const saves = typed.flatMap((entry, at) => (entry === 'saving' ? [at] : []));
    if (saves.length === 0 || (place && otherPlace(path, place))) return;
    await clearBrokenSaves(path).catch(() => {});
    const now = await readFile(path).catch(() => null);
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
   * Begins anew with all that was typed into a text, which its hash names. False: the file has another one by now, and
   * nobody here has that; the page has to send it. Fails with one sentence where only memory has it so far.
   */
  begin(path: string, hash: string, typed: Typed[], text: string | null = null, place?: FilePlace): Promise<boolean> {
    return this.#turns.next(async () => {
      const baseline = text === null ? await this.#textWith(hash, path) : bytesOf(text);
      if (!baseline) return false;
      const name = `${createHash('sha256').update(path).digest('hex').slice(0, 24)}-${randomUUID().slice(0, 8)}`;
      const before = this.#all(path);
      const kept: Kept = {
        name,
        folder: this.#folder,
        path,
        place,
        worktree: markOf(path, before.at(-1)?.worktree),
        checkout: checkoutAround(path) ?? before.at(-1)?.checkout,
        hash,
        instead: before.flatMap(namesOf),
        typed,
        baseline,
      };
      for (const one of before) this.#refused.delete(one);
      this.#kept.set(path, kept);
      this.#left.delete(path);
      await this.#write(kept);
      return true;
    });
  }

  /** What is kept here with what was typed before, or else stands in the file itself. */
  async #textWith(hash: string, path: string): Promise<Buffer | null> {
    if (hash === '') return null;
    const known = [...this.#kept.values(), ...[...this.#left.values()].flat()].find((kept) => kept.hash === hash);
    if (known) return this.#bytesOf(known);
    // It may have gone.
    const found = await readFile(path).catch(() => null);
    const digest = found && (await crypto.subtle.digest('SHA-1', found));
    return digest && Buffer.from(digest).toString('base64') === hash ? found : null;
  }

  /**
   * Adds what was typed since. False where this is not what it follows on: another text, or more or less typed into it.
   * Then the page has to begin anew with all of it. Fails with one sentence where only memory has it so far.
   * @param hash of the text that it was typed into
   * @param after so many entries that came before
   */
  add(path: string, hash: string, after: number, typed: Typed[]): Promise<boolean> {
    return this.#turns.next(async () => {
      const kept = this.#kept.get(path);
      if (kept?.hash !== hash || kept.typed.length !== after) return false;
      kept.typed.push(...typed);
      const known = this.#refused.get(kept);
      if (known) throw known;
      if (typed.length === 0) return true;
      const file = join(this.#folder, kept.name + ENDING);
      await appendFile(file, lineOf(typed)).catch((error) => this.#refuse(kept, error));
      bringToDisk(file);
      return true;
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
    for (const kept of gone) this.#refused.delete(kept);
    await this.#remove(gone.flatMap(namesOf));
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

  async #bytesOf({ name, folder, baseline }: Kept): Promise<Buffer> {
    return baseline ?? readFile(join(folder, name + BASELINE));
  }

  async #baselineOf(kept: Kept) {
    const bytes = await this.#bytesOf(kept);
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
      const paths = [...new Set([...this.#kept.keys(), ...this.#left.keys()])].filter((path) => inside(path, from));
      const moved = paths.flatMap((path) => {
        const [kept, all, there] = [this.#kept.get(path), this.#all(path), movedPath(path, from, to)];
        for (const one of all) {
          const { place, worktree } = one;
          Object.assign(one, {
            path: there,
            place: place && movedPlace(place, path, from, to),
            worktree: markOf(there, worktree && { ...worktree, top: movedPath(worktree.top, from, to) }),
            checkout: checkoutAround(there) ?? undefined,
          });
        }
        this.#kept.delete(path);
        this.#left.delete(path);
        // What is typed there now has its own.
        const goesOn = kept && !this.#kept.has(there);
        if (goesOn) this.#kept.set(there, kept);
        const left = goesOn ? all.filter((one) => one !== kept) : all;
        if (left.length > 0) this.#left.set(there, [...(this.#left.get(there) ?? []), ...left]);
        return all;
      });
      await this.#writeAll(moved);
    });
  }

  /** The files into which something was typed that is not in them. */
  get paths(): string[] {
    return [...new Set([...this.#left.keys(), ...this.#kept.keys()])];
  }

  /** What was typed into a file and is not in it, the oldest first. */
  versions(path: string): Promise<KeptVersion[]> {
    return this.#turns.next(async () => {
      const all = this.#all(path);
      if (all.length === 0) return [];
      const now = await readDocument(path, true);
      const onDisk = now.error === undefined ? now : null;
      const versions: KeptVersion[] = [];
      for (const kept of all) {
        const known = await this.#baselineOf(kept).catch(console.error);
        if (!known) continue;
        const version = versionOf(known.text, kept.typed, onDisk?.content ?? null);
        const before: TextStamp = { len: known.bytes.length, modifiedMs: 0, hash: kept.hash };
        const stamp = version.baseline === known.text ? before : onDisk!.stamp!;
        versions.push({ ...version, stamp, ...(kept.place && { place: kept.place }) });
      }
      return versions;
    });
  }

  /** Offers the disk once more what it has refused; fails with one sentence where it still does. */
  settle(): Promise<void> {
    return this.#turns.next(() => this.#writeAll([...this.#refused.keys()]));
  }

  async #writeAll(all: Kept[]): Promise<void> {
    const tries = await Promise.allSettled(all.map((kept) => this.#write(kept)));
    for (const tried of tries) if (tried.status === 'rejected') throw tried.reason;
  }

  #all(path: string): Kept[] {
    const kept = this.#kept.get(path);
    return [...(this.#left.get(path) ?? []), ...(kept ? [kept] : [])];
  }

  /** Whenever it is broken off, there is the old one or the new one. */
  async #write(kept: Kept): Promise<void> {
    const { name, path, place, worktree, checkout, hash, instead, typed, baseline } = kept;
    const [text, file] = [BASELINE, ENDING].map((ending) => join(this.#folder, name + ending)) as [string, string];
    try {
      if (baseline) await writeFile(text, baseline, { mode: 0o600 });
      const record =
        JSON.stringify({ path, place, worktree, checkout, hash, instead } satisfies Head) + '\n' + lineOf(typed);
      await writeFile(file + UNFINISHED, record, { mode: 0o600 });
      await rename(file + UNFINISHED, file);
    } catch (error) {
      // It may be the room that others need.
      for (const half of [file + UNFINISHED, ...(baseline ? [text] : [])])
        await rm(half, { force: true }).catch(() => {});
      this.#refuse(kept, error);
    }
    this.#refused.delete(kept);
    delete kept.baseline;
    kept.instead = [];
    for (const one of [text, file]) bringToDisk(one);
    await this.#remove(instead);
  }

  #refuse(kept: Kept, error: unknown): never {
    const why = new Error(failure('it', 'written down', error));
    this.#refused.set(kept, why);
    this.whenRefused();
    throw why;
  }

  async #remove(names: string[]): Promise<void> {
    for (const name of names) {
      for (const ending of [ENDING, BASELINE]) await rm(join(this.#folder, name + ending), { force: true });
    }
  }
}

/** A folder that has gone is in no worktree any more; that it was in one tells whose the text is. */
const markOf = (path: string, before: WorktreeMark | undefined): WorktreeMark | undefined =>
  worktreeAround(path) ?? (existsSync(dirname(path)) ? undefined : before);

/** Its own, and of those that are there until the disk has taken it. */
const namesOf = ({ name, instead }: Kept): string[] => [...instead, name];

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

/** What a window has left that has ended. What it was done with, or was broken off half way, goes. */
async function recordsIn(folder: string): Promise<Kept[]> {
  const names = await readdir(folder);
  const found: Kept[] = [];
  for (const name of names.filter((name) => name.endsWith(ENDING)).map((name) => name.slice(0, -ENDING.length))) {
    const kept = await readKept(folder, name);
    if (kept) found.push(kept);
  }
  const replaced = new Set(found.flatMap(({ instead }) => instead));
  const wanted = found.filter(({ name }) => !replaced.has(name));
  const known = new Set(wanted.map(({ name }) => name));
  const isOver = (name: string) => /\.(typed|baseline|typed\.new)$/.test(name) && !known.has(name.replace(/\..+$/, ''));
  for (const name of names.filter(isOver)) await rm(join(folder, name), { force: true });
  return wanted;
}

/** Its checkout may have been moved since: answers whether it has. */
function follow(kept: Kept, here: CheckoutMark | null = null): boolean {
  const { path, place, worktree, checkout } = kept;
  const before = worktree ?? checkout;
  const now = worktree ? pathNow(path, worktree) : renamedPath(here, path, checkout);
  if (!before || now === path) return false;
  const top = now.slice(0, now.length - (path.length - before.top.length));
  Object.assign(kept, {
    path: now,
    place: place && movedPlace(place, path, before.top, top),
    [worktree ? 'worktree' : 'checkout']: { ...before, top },
  });
  return true;
}

/** As far as it can be read: half a line stands where the disk was full, or all ended. */
async function readKept(folder: string, name: string): Promise<Kept | null> {
  const [head = '', ...lines] = (await readFile(join(folder, name + ENDING), 'utf8')).split('\n');
  const typed: Typed[] = [];
  try {
    const { path, place, worktree, checkout, hash, instead } = JSON.parse(head) as Head;
    for (const line of lines) {
      const entries = entriesIn(line);
      if (!entries) break;
      typed.push(...entries);
    }
    return { name, folder, path, place, worktree, checkout, hash, instead, typed };
  } catch (error) {
    console.error(`What was typed into a file cannot be read (${name}):`, error);
    return null;
  }
}

function entriesIn(line: string): Typed[] | null {
  try {
    const entries: unknown = JSON.parse(line);
    return Array.isArray(entries) && entries.every(isTyped) ? entries : null;
  } catch {
    return null;
  }
}
