import { lstat, open, readFile, rm } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import { encodingOf } from './encodings.ts';
import { failure } from './failure.ts';

/** All together; the oldest go first. */
const MAX_BYTES = 128 * 1024 * 1024;

/** Deleted text files as they were: the system's trash takes files and gives none back. */
const kept = new Map<string, { bytes: Buffer; mode: number }>();

export async function keepDeleted(path: string): Promise<void> {
  kept.delete(path);
  const found = await lstat(path);
  if (!found.isFile() || found.size > MAX_BYTES) return;
  const bytes = await readFile(path);
  if (!encodingOf(bytes)) return;
  kept.set(path, { bytes, mode: found.mode });
  let room = MAX_BYTES;
  for (const [older, file] of [...kept].reverse()) {
    room -= file.bytes.length;
    if (room < 0) kept.delete(older);
  }
}

/** Nothing that stands there now is touched. */
export async function restoreDeleted(path: string): Promise<Outcome> {
  const file = kept.get(path);
  if (!file) return { ok: false, error: `${basename(path)} is in the system Trash.` };
  try {
    const made = await open(path, 'wx');
    try {
      await made.writeFile(file.bytes);
      await made.chmod(file.mode);
    } catch (error) {
      // A part of it would stand in the way of the whole.
      await rm(path, { force: true });
      throw error;
    } finally {
      await made.close();
    }
  } catch (error) {
    return { ok: false, error: failure(path, 'restored', error) };
  }
  kept.delete(path);
  return { ok: true };
}
