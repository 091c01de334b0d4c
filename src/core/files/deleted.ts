import { lstat, open, readFile, readlink, rm, symlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { FilePlace } from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inFolder } from './documents.ts';
import { encodingOf } from './encodings.ts';
import { failure } from './failure.ts';
import { entryAt, otherPlace, placeOf } from './places.ts';

/** All together; the oldest go first. */
const MAX_BYTES = 128 * 1024 * 1024;

/**
 * Deleted text files and links as they were: the system's trash takes files and gives none back. Of a link the bytes say
 * where it led.
 */
const kept = new Map<string, { bytes: Buffer; mode: number; isLink: boolean; place: FilePlace }>();

/** False: nothing but the trash itself has it. */
export async function keepDeleted(path: string): Promise<boolean> {
  kept.delete(path);
  const found = await lstat(path);
  const isLink = found.isSymbolicLink();
  if (!(isLink || found.isFile()) || found.size > MAX_BYTES) return false;
  const bytes = isLink ? await readlink(path, { encoding: 'buffer' }) : await readFile(path);
  if (!isLink && !encodingOf(bytes)) return false;
  kept.set(path, { bytes, mode: found.mode, isLink, place: placeOf(path, entryAt(path)) });
  let room = MAX_BYTES;
  for (const [older, file] of [...kept].reverse()) {
    room -= file.bytes.length;
    if (room < 0) kept.delete(older);
  }
  return true;
}

/** Nothing that stands there now is touched. */
export async function restoreDeleted(path: string): Promise<Outcome> {
  const file = kept.get(path);
  if (!file) return { ok: false, error: `${basename(path)} is in the system Trash.` };
  try {
    const place = entryAt(path);
    const other = otherPlace(path, file.place, place);
    if (other) return { ok: false, error: `${basename(path)} would come to ${other.path} now.` };
    await inFolder(dirname(place), (folder) => {
      const target = join(folder, basename(place));
      return file.isLink ? symlink(file.bytes, target) : write(target, file);
    });
  } catch (error) {
    return { ok: false, error: failure(path, 'restored', error) };
  }
  kept.delete(path);
  return { ok: true };
}

async function write(path: string, { bytes, mode }: { bytes: Buffer; mode: number }): Promise<void> {
  const made = await open(path, 'wx');
  try {
    await made.writeFile(bytes);
    await made.chmod(mode);
  } catch (error) {
    // A part of it would stand in the way of the whole.
    await rm(path, { force: true });
    throw error;
  } finally {
    await made.close();
  }
}
