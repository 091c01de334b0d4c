/** Files as the editor sees them: read whole, written whole, compared by their stamps. */
import { isUtf8 } from 'node:buffer';
import { randomBytes } from 'node:crypto';
import type { Stats } from 'node:fs';
import { access, constants, type FileHandle, open, readFile as readBytes, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import type { FileContent, FileStamp } from '../../shared/files.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { failure, NO_PATH } from './failure.ts';
import { languageFor, mediaFor } from './kinds.ts';
import { realPath } from './roots.ts';

/** Beyond this the editor would stand still, and so would everything that keeps a copy of the text. */
const MAX_TEXT = 64 * 1024 * 1024;

const TEMPORARY = '.tarvik-save-';

/** Whether a file exists only for the moment in which another one is saved. */
export const isTemporary = (name: string): boolean => name.startsWith(TEMPORARY);

const isText = (bytes: Buffer): boolean => isUtf8(bytes) && !bytes.includes(0);

export async function readFile(path: string, asText?: boolean): Promise<FileContent> {
  if (typeof path !== 'string' || !isAbsolute(path))
    return { path: String(path), content: '', languageId: 'plaintext', error: NO_PATH };
  const answer = { path, content: '', languageId: languageFor(path) };
  const name = basename(path);
  try {
    const found = await stat(path);
    // Reading a pipe or a device might never end.
    if (!found.isFile()) return { ...answer, error: `${name} is not a file.` };
    const media = asText === true ? null : mediaFor(path);
    if (media) return { ...answer, media: { ...media, size: found.size, version: `${found.mtimeMs}-${found.size}` } };
    if (found.size > MAX_TEXT) return { ...answer, error: `${name} is over 64 MB, too large to open.` };
    const bytes = await readBytes(path);
    if (asText !== true && !isText(bytes)) return { ...answer, error: `${name} is not a text file.` };
    return { ...answer, content: bytes.toString('utf8') };
  } catch (error) {
    return { ...answer, error: failure(path, 'read', error) };
  }
}

/** The file holds the whole new text or, whatever goes wrong, the whole old one. */
export async function saveFile(path: string, content: string): Promise<Outcome> {
  if (typeof path !== 'string' || !isAbsolute(path)) return { ok: false, error: NO_PATH };
  if (typeof content !== 'string') return { ok: false, error: 'There is no text to save.' };
  const bytes = Buffer.from(content);
  try {
    const target = realPath(path);
    const found = await stat(target).catch(() => null);
    if (!found) {
      await replace(target, bytes);
      return { ok: true };
    }
    if (!found.isFile()) return { ok: false, error: `${basename(path)} is not a file.` };
    const before = await readBytes(target);
    // The editor showed such a file with its bytes replaced: writing that back would destroy it.
    if (!isText(before)) return { ok: false, error: `${basename(path)} is not a text file, so it was left as it is.` };
    if (before.equals(bytes)) return { ok: true };
    await access(target, constants.W_OK);
    if (found.nlink > 1 || !(await replace(target, bytes, found))) await overwrite(target, bytes, before);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: failure(path, 'saved', error) };
  }
}

/** Puts a new file in the place of the old one; false when it could not have the same owner or folder. */
async function replace(target: string, bytes: Buffer, old?: Stats): Promise<boolean> {
  const temporary = join(dirname(target), TEMPORARY + randomBytes(6).toString('hex'));
  try {
    const file = await open(temporary, 'wx');
    try {
      if (old) {
        const { uid, gid } = await file.stat();
        if (uid !== old.uid || gid !== old.gid) await file.chown(old.uid, old.gid);
        await file.chmod(old.mode);
      }
      await file.writeFile(bytes);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, target);
    return true;
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    if (old && ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) return false;
    throw error;
  }
}

async function overwrite(target: string, bytes: Buffer, before: Buffer): Promise<void> {
  const file = await open(target, 'r+');
  try {
    await fill(file, bytes).catch(async (error) => {
      await fill(file, before).catch(() => {});
      throw error;
    });
  } finally {
    await file.close();
  }
}

async function fill(file: FileHandle, bytes: Buffer): Promise<void> {
  for (let at = 0; at < bytes.length;) at += (await file.write(bytes, at, bytes.length - at, at)).bytesWritten;
  await file.truncate(bytes.length);
  await file.sync();
}

export async function fileStamps(paths: string[]): Promise<FileStamp[]> {
  if (!Array.isArray(paths)) return [];
  return Promise.all(
    paths.map(async (path) => {
      try {
        const { size, mtimeMs } = await stat(path);
        return { path, exists: true, len: size, modifiedMs: mtimeMs };
      } catch {
        return { path, exists: false, len: 0 };
      }
    }),
  );
}
