import { chmod, lstat, mkdir, mkdtemp, readdir, unlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Clipboard } from '../../desktop/clipboard.ts';

const DAY = 24 * 60 * 60 * 1000;
const OURS = /^image-[\dTZ-]+\.png$/;

/** Gives the clipboard's picture a file, so that a program in a terminal can read it; null when there is none. */
export async function savePicture(clipboard: Pick<Clipboard, 'readImage'>, temporary: string): Promise<string | null> {
  try {
    const png = await clipboard.readImage();
    if (!png) return null;
    const folder = await privateFolder(join(temporary, `tarvik-paste-${process.getuid?.() ?? 0}`));
    for (const name of await readdir(folder)) if (OURS.test(name)) await removeOld(join(folder, name));
    const path = join(folder, `image-${new Date().toISOString().replace(/[:.]/g, '-')}.png`);
    await writeFile(path, png, { mode: 0o600, flag: 'wx' });
    return path;
  } catch {
    return null;
  }
}

/** Everybody on the machine may write to the place around it: what stands there already can be a trap. */
async function privateFolder(path: string): Promise<string> {
  await mkdir(path, { mode: 0o700 }).catch((error) => {
    if (error.code !== 'EEXIST') throw error;
  });
  const found = await lstat(path);
  if (!found.isDirectory() || found.uid !== (process.getuid?.() ?? found.uid)) return mkdtemp(`${path}-`);
  if (found.mode & 0o077) await chmod(path, 0o700);
  return path;
}

async function removeOld(path: string): Promise<void> {
  if (Date.now() - (await lstat(path)).mtimeMs > DAY) await unlink(path);
}
