/** Files as the editor sees them: read whole, written whole, and never over what somebody else has just written. */
import { isAscii, isUtf8 } from 'node:buffer';
import { execFile } from 'node:child_process';
import { randomBytes, webcrypto } from 'node:crypto';
import {
  type BigIntStats,
  closeSync,
  constants,
  existsSync,
  fstatSync,
  fsync,
  ftruncateSync,
  openSync,
  renameSync,
  statSync,
  writeSync,
} from 'node:fs';
import { access, type FileHandle, mkdir, open, readdir, rm, stat, statfs } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Added, FileContent, FilePlace, FileStamp, Saved, TextStamp } from '../../shared/files.ts';
import { Turns } from '../../shared/turns.ts';
import { recordAt } from '../git/checkout-folder.ts';
import { isDiskAway, noteDisk } from './disks.ts';
import { bytesOf, decode, encode, encodingOf } from './encodings.ts';
import { failure, NO_PATH } from './failure.ts';
import { isScript, languageFor, mediaFor } from './kinds.ts';
import { isInWorktree, isOpenedAt, otherPlace, placeOf } from './places.ts';
import { realPath } from './roots.ts';
import { areShellsKnown, isReadByShell } from './running-scripts.ts';

/** Beyond this the editor would stand still, and so would everything that keeps a copy of the text. */
const MAX_TEXT = 64 * 1024 * 1024;

/**
 * Most programs empty a file and then fill it, and the system's clock for files moves in steps: a text is whole, and
 * its stamp its own, once nobody has written for this long (ms). Nobody waits for a file that never rests.
 */
const REST = 20;
const MAX_LOOKS = 5;

/** For so long after a write by somebody else the next one may be under way (ms): a save waits for that. */
const SHARED = 250;

const TEMPORARY = '.tarvik-save-';

/** Whether a file exists only for the moment in which another one is saved. */
export const isTemporary = (name: string): boolean => name.startsWith(TEMPORARY);

/** @param place where the file was before: nothing is read where the path leads to another one now */
export async function readFile(path: string, asText?: boolean, place?: FilePlace): Promise<FileContent> {
  if (typeof path !== 'string' || !isAbsolute(path))
    return { path: String(path), content: '', languageId: 'plaintext', error: NO_PATH };
  for (;;) {
    const found = await readText(path, asText, place);
    // Somebody may have moved another worktree there meanwhile.
    if (!found.place || (recordAt(path) ?? undefined) === found.place.record) return found;
  }
}

async function readText(path: string, asText?: boolean, place?: FilePlace): Promise<FileContent> {
  const name = basename(path);
  let answer: FileContent = { path, content: '', languageId: languageFor(path) };
  try {
    const real = realPath(path);
    const other = place && otherPlace(path, place, real);
    if (other) return { ...answer, place: other, isElsewhere: true, error: elsewhere(path, other) };
    answer = { ...answer, place: placeOf(path, real) };
    const found = await stat(real);
    // Reading a pipe or a device might never end.
    if (!found.isFile()) return { ...answer, error: `${name} is not a file.` };
    const media = asText === true ? null : mediaFor(path);
    if (media) return { ...answer, media: { ...media, size: found.size, version: `${found.mtimeMs}-${found.size}` } };
    if (found.size > MAX_TEXT) return { ...answer, error: `${name} is over 64 MB, too large to open.` };
    const { bytes, stats } = await using(await openAt(real), readAtRest);
    const writer = writers.get(real);
    if (writer) writer.last = null;
    noteDisk(real);
    const encoding = encodingOf(bytes);
    if (!encoding && asText !== true) return { ...answer, error: `${name} is not a text file.` };
    // Both take their time with a large file, and neither needs the other.
    const stamp = stampOf(bytes, stats);
    return { ...answer, content: encoding ? decode(bytes, encoding) : bytes.toString(), stamp: await stamp };
  } catch (error) {
    return { ...answer, error: failure(path, 'read', error) };
  }
}

/**
 * What others wrote behind the text that was read before, as they do in a log: whoever shows a long text takes in just
 * that. Null when anything else has changed, and the file is to be read whole.
 */
export async function readAdded(path: string, before: TextStamp, place?: FilePlace): Promise<Added | null> {
  const real = realPath(path);
  if (place && (!isInWorktree(path, place) || otherPlace(path, place, real))) return null;
  const { bytes, stats } = await using(await openAt(real), async (file) => {
    const stats = await file.stat({ bigint: true });
    const isLonger = stats.isFile() && stats.size >= before.len && stats.size <= MAX_TEXT;
    return { stats, bytes: isLonger ? wholeLetters(await wholeOf(file, Number(stats.size))) : Buffer.alloc(0) };
  });
  if (bytes.length < before.len) return null;
  const [known, stamp] = await Promise.all([hashOf(bytes.subarray(0, before.len)), stampOf(bytes, stats)]);
  const added = bytes.subarray(before.len);
  // Only what is UTF-8 throughout is so for sure before and after.
  const isText = !added.includes(0) && (isAscii(added) || (isUtf8(added) && isUtf8(bytes)));
  return known === before.hash && isText ? { text: added.toString('utf8'), stamp } : null;
}

/** Without the beginning of a letter whose rest is still to be written. */
function wholeLetters(bytes: Buffer): Buffer {
  for (let back = 1; back <= Math.min(3, bytes.length); back++) {
    const byte = bytes[bytes.length - back]!;
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 0;
    if (length > 0 || byte < 0x80) return length > back ? bytes.subarray(0, -back) : bytes;
  }
  return bytes;
}

/**
 * The file holds the whole new text or, whatever goes wrong, the whole old one. With `over`, the hash of a text, only
 * that text is replaced: any other, and a file that has gone, stays as it is, and the answer says `changed`. With
 * `place`, which it had before, nothing is written where the path leads elsewhere now, nor into another worktree that
 * stands there.
 */
export async function saveFile(path: string, content: string, over?: string, place?: FilePlace): Promise<Saved> {
  if (typeof path !== 'string' || !isAbsolute(path)) return { ok: false, error: NO_PATH };
  if (typeof content !== 'string') return { ok: false, error: 'There is no text to save.' };
  try {
    const target = realPath(path);
    const isMeant = () => !place || isInWorktree(path, place);
    if (!isMeant() && recordAt(path) !== null) return { ok: false, changed: true, error: anotherWorktree(path) };
    const other = place && otherPlace(path, place, target);
    if (other) return { ok: false, place: other, error: elsewhere(path, other) };
    return await writerOf(target).next(() => replaceText(path, target, content, over, isMeant));
  } catch (error) {
    return { ok: false, error: failure(path, 'saved', error) };
  }
}

const anotherWorktree = (path: string) => `The worktree of ${basename(path)} is no longer there.`;
const elsewhere = (path: string, place: FilePlace) => `${basename(path)} leads to ${place.path} now.`;

/** Opens what lies there, and nothing to which a link leads that came a moment ago. */
async function openAt(real: string): Promise<FileHandle> {
  for (let look = 1; look <= MAX_LOOKS; look++) {
    const file = await open(bytesOf(real));
    if (isOpenedAt(file.fd, real)) return file;
    // Many programs move a file away before they write it anew.
    await file.close();
    await delay(REST);
  }
  throw new Error('it is being moved');
}

/**
 * Works in a folder as it was opened, where the system tells it: its path may lead elsewhere from one step to the next.
 * @param real without a link on the way
 */
export async function inFolder<T>(real: string, job: (folder: string) => Promise<T>): Promise<T> {
  return using(await openAt(real), ({ fd }) => {
    const opened = `/proc/self/fd/${fd}`;
    return job(existsSync(`${opened}/.`) ? opened : real);
  });
}

/** The saves of one file, one after the other. */
class Writer extends Turns {
  /**
   * What the last save put in the place of which text. Whoever sends two saves in one go, as a page that closes does,
   * can name only the text before the first.
   */
  last: { over: string; hash: string } | null = null;
  /** Others write again and again, and a save that waits for them would never come to its turn. */
  isCrowded = false;
  /** When we wrote it last, and when somebody else did, by the disk's own clock. */
  #ours = 0;
  #others = 0;

  /** Waits for others who may not be done. */
  async read(file: FileHandle) {
    const read = await readAtRest(file);
    if (!this.isShared(read.stats)) this.isCrowded = false;
    else if (!this.isCrowded) return delay(SHARED).then(() => readAtRest(file));
    return read;
  }

  noteOurs({ modifiedMs }: TextStamp): void {
    this.#ours = modifiedMs;
  }

  isShared(stats: BigIntStats): boolean {
    const modifiedMs = modifiedAt(stats);
    if (modifiedMs !== this.#ours) this.#others = modifiedMs;
    return Math.abs(Date.now() - this.#others) < SHARED;
  }
}

const writers = new Map<string, Writer>();

function writerOf(target: string): Writer {
  const writer = writers.get(target) ?? new Writer();
  writers.set(target, writer);
  return writer;
}

async function replaceText(
  path: string,
  target: string,
  content: string,
  over: string | undefined,
  isMeant: () => boolean,
): Promise<Saved> {
  const name = basename(path);
  const found = await stat(target).catch(() => null);
  if (!found) {
    // Of one that was removed nothing is left but this text.
    if (!isMeant() && recordAt(path) !== null) return { ok: false, changed: true, error: anotherWorktree(path) };
    if (over !== undefined) return { ok: false, changed: true, error: `${name} is no longer there.` };
    if (isDiskAway(target)) throw new Error('its disk is not there');
    // The whole folder may have gone, and this text is all that is left of it.
    await mkdir(dirname(target), { recursive: true });
    return { ok: true, stamp: await new Replacement(target, Buffer.from(content)).place() };
  }
  if (!found.isFile()) return { ok: false, error: `${name} is not a file.` };
  return using(await openAt(target), async (old) => {
    const writer = writerOf(target);
    const { bytes: before, stats } = await writer.read(old);
    const encoding = encodingOf(before);
    // The editor showed such a file with its bytes replaced: writing that back would destroy it.
    if (!encoding) return { ok: false, error: `${name} is not a text file, so it was left as it is.` };
    const bytes = encode(content, encoding);
    const known = await stampOf(before, stats);
    if (before.equals(bytes) && isMeant()) return { ok: true, stamp: known };
    const changed = { ok: false, changed: true, error: `${name} was changed by another program.` } as const;
    const isOurs = writer.last?.over === over && writer.last?.hash === known.hash;
    if (!isMeant() || (over !== undefined && over !== known.hash && !isOurs)) {
      writer.isCrowded = true;
      return changed;
    }
    await access(target, constants.W_OK);
    const isUntouched = (now: BigIntStats) => isMeant() && (over === undefined || isSame(stats, now));
    const replace = async () => (found.nlink === 1 ? new Replacement(target, bytes, isUntouched).placeOver(old) : null);
    const isAScript = isScript(target, before);
    // Who watches a file loses sight of it when another takes its place. But what somebody writes again and again can only
    // be told from ours if that goes into a file of its own, and so does what may find no room.
    const isReplaced = writer.isShared(stats) || (isAScript && !areShellsKnown) || !(await hasRoom(target, bytes));
    const placed = isReplaced ? await replace() : null;
    const written = placed ?? (await overwrite(target, bytes, before, isUntouched, isAScript));
    const stamp = written === 'running' ? await replace() : written;
    const isNew = placed !== null || written === 'running';
    if (stamp === null)
      return { ok: false, error: `${name} could not be saved: a shell runs it, and would go on in the new text.` };
    if (stamp === 'changed') return changed;
    writer.noteOurs(stamp);
    writer.last = over === undefined ? null : { over, hash: stamp.hash };
    return { ok: true, stamp, ...(isNew && (await lateTextIn(old, stats))) };
  });
}

/** Not every disk tells. */
const hasRoom = (target: string, bytes: Buffer): Promise<boolean> =>
  statfs(dirname(target)).then(
    ({ bavail, bsize }) => bavail * bsize > bytes.length,
    () => true,
  );

/** A new file that takes the place of an old one in one step. */
class Replacement {
  constructor(
    private target: string,
    private bytes: Buffer,
    private isUntouched: (now: BigIntStats) => boolean = () => true,
  ) {}

  /** Where no file is. */
  place(): Promise<TextStamp> {
    return this.#inFolder(async (target, temporary) => {
      const stats = await this.#write(temporary, async () => {});
      renameSync(temporary, target);
      return stampOf(this.bytes, stats);
    });
  }

  /** Null when the new file could not be all that the old one is, or not come to its place. */
  async placeOver(old: FileHandle): Promise<TextStamp | 'changed' | null> {
    try {
      return await this.#inFolder(async (target, temporary) => {
        const stats = await this.#write(temporary, (file) => this.#becomeLike(old, file, target, temporary));
        // Nothing may come between the last look and the step itself.
        if (!this.isUntouched(statSync(target, { bigint: true }))) return 'changed';
        renameSync(temporary, target);
        return await stampOf(this.bytes, stats);
      });
    } catch (error) {
      // No right to the folder or to the owner, a mount of its own, or attributes that cannot be copied.
      if (['EACCES', 'EPERM', 'EBUSY', 'EXDEV', 'ATTRIBUTES'].includes(codeOf(error))) return null;
      throw error;
    }
  }

  #inFolder<T>(job: (target: string, temporary: string) => Promise<T>): Promise<T> {
    return inFolder(dirname(this.target), async (folder) => {
      const temporary = join(folder, `${TEMPORARY}${process.pid}-${randomBytes(6).toString('hex')}`);
      try {
        return await job(join(folder, basename(this.target)), temporary);
      } finally {
        await rm(temporary, { force: true }).catch(() => {});
      }
    });
  }

  async #write(temporary: string, prepare: (file: FileHandle) => Promise<void>): Promise<BigIntStats> {
    return using(await open(temporary, 'wx'), async (file) => {
      await file.writeFile(this.bytes);
      await prepare(file);
      await file.sync();
      return file.stat({ bigint: true });
    });
  }

  async #becomeLike(old: FileHandle, file: FileHandle, target: string, temporary: string): Promise<void> {
    const [{ uid, gid, mode }, given] = [await old.stat(), await file.stat()];
    if (uid !== given.uid || gid !== given.gid) await file.chown(uid, gid);
    await file.chmod(mode);
    if (process.platform !== 'linux') return;
    // Node.js cannot read extended attributes, among them the list of who else may read the file.
    const args = ['--attributes-only', '--preserve=mode,xattr', '--', basename(target), basename(temporary)];
    await promisify(execFile)('cp', args, { cwd: dirname(target) }).catch(() => {
      throw Object.assign(new Error('The attributes stay behind.'), { code: 'ATTRIBUTES' });
    });
  }
}

/** Whoever had opened the old file just before it lost its name wrote where nobody reads any more. */
async function lateTextIn(old: FileHandle, known: BigIntStats): Promise<{ late?: string }> {
  if (isSame(known, await old.stat({ bigint: true }))) return {};
  const { bytes } = await readAtRest(old);
  const encoding = encodingOf(bytes);
  return encoding ? { late: decode(bytes, encoding) } : {};
}

/** The last look and the writing are one step. If Tarvik is ended in the middle, the keeper has the text. */
async function overwrite(
  target: string,
  bytes: Buffer,
  before: Buffer,
  isUntouched: (now: BigIntStats) => boolean,
  isAScript: boolean,
): Promise<TextStamp | 'changed' | 'running'> {
  const file = openSync(target, 'r+');
  try {
    const now = fstatSync(file, { bigint: true });
    if (!isOpenedAt(file, target) || !isUntouched(now)) return 'changed';
    if (isAScript && isReadByShell(target, now)) return 'running';
    try {
      fill(file, bytes);
    } catch (error) {
      fill(file, before);
      throw error;
    }
    const stats = fstatSync(file, { bigint: true });
    await promisify(fsync)(file);
    return await stampOf(bytes, stats);
  } finally {
    closeSync(file);
  }
}

/** Begins with its length, so that what is half written is never longer than the whole. */
function fill(file: number, bytes: Buffer): void {
  if (fstatSync(file).size > bytes.length) ftruncateSync(file, bytes.length);
  for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at, bytes.length - at, at);
}

/** What a file holds, and the state it was in then. */
async function readAtRest(file: FileHandle): Promise<{ bytes: Buffer; stats: BigIntStats }> {
  for (let look = 1; ; look++) {
    const stats = await file.stat({ bigint: true });
    const isLast = look === MAX_LOOKS;
    if (isLast || Date.now() - Number(stats.mtimeMs) >= REST) {
      const bytes = await wholeOf(file, Number(stats.size));
      if (isLast || isSame(stats, await file.stat({ bigint: true }))) return { bytes, stats };
    }
    await delay(REST);
  }
}

/** From the start, however often it was read before; some files of the system do not know their size, or never end. */
async function wholeOf(file: FileHandle, size: number): Promise<Buffer> {
  const parts: Buffer[] = [];
  for (let at = 0; ;) {
    const part = Buffer.allocUnsafeSlow(Math.max(size + 1 - at, 65_536));
    const { bytesRead } = await file.read(part, 0, part.length, at);
    if (bytesRead === 0) return parts.length === 1 ? parts[0]! : Buffer.concat(parts);
    parts.push(part.subarray(0, bytesRead));
    at += bytesRead;
    if (at > Math.max(size, MAX_TEXT)) throw Object.assign(new Error('The file does not end.'), { code: 'EFBIG' });
  }
}

const isSame = (one: BigIntStats, other: BigIntStats): boolean =>
  one.ino === other.ino && one.dev === other.dev && one.size === other.size && one.mtimeNs === other.mtimeNs;

async function stampOf(bytes: Buffer, stats: BigIntStats): Promise<TextStamp> {
  return { len: bytes.length, modifiedMs: modifiedAt(stats), hash: await hashOf(bytes) };
}

/** Beside the main thread: a large file takes a while. */
const hashOf = async (bytes: Buffer): Promise<string> =>
  Buffer.from(await webcrypto.subtle.digest('SHA-1', bytes)).toString('base64');

/** As exact as a number can tell it. */
const modifiedAt = ({ mtimeNs }: BigIntStats): number => Number(mtimeNs) / 1e6;

async function using<T>(file: FileHandle, job: (file: FileHandle) => Promise<T>): Promise<T> {
  try {
    return await job(file);
  } finally {
    await file.close();
  }
}

/** In the time in which a save is surely over (ms). */
const LONGEST_SAVE = 60_000;

/** Removes what is left beside a file of saves that ended with their whole program. */
export async function clearBrokenSaves(path: string): Promise<void> {
  const folder = dirname(realPath(path));
  for (const name of (await readdir(folder)).filter(isTemporary)) {
    const left = join(folder, name);
    const isOver = Date.now() - (await stat(left)).mtimeMs > LONGEST_SAVE;
    if (isOver || !isRunning(parseInt(name.slice(TEMPORARY.length)))) await rm(left, { force: true });
  }
}

/** Our own number is that of an earlier program: this one has saved nothing yet. */
function isRunning(pid: number): boolean {
  try {
    return pid !== process.pid && process.kill(pid, 0);
  } catch (error) {
    return codeOf(error) === 'EPERM';
  }
}

const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? '';

export async function fileStamps(paths: string[]): Promise<FileStamp[]> {
  if (!Array.isArray(paths)) return [];
  return Promise.all(
    paths.map(async (path) => {
      try {
        const stats = await stat(path, { bigint: true });
        return { path, exists: true, len: Number(stats.size), modifiedMs: modifiedAt(stats) };
      } catch {
        const isAway = typeof path === 'string' && isDiskAway(path);
        return { path, exists: false, len: 0, ...(isAway && { isAway }) };
      }
    }),
  );
}
