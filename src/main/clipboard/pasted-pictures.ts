import { lstat, mkdir, readdir, unlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Clipboard } from '../../desktop/clipboard.ts';

const DAY = 24 * 60 * 60 * 1000;
const OURS = /^image-[\dTZ-]+\.png$/;

/**
 * Gives the clipboard's picture a file, so that a program in a terminal can read it; null when there is none.
 * @param folder where nobody else writes: in the system's temporary one an agent could exchange it
 */
export async function savePicture(clipboard: Pick<Clipboard, 'readImage'>, folder: string): Promise<string | null> {
  try {
    const png = await clipboard.readImage();
    if (!png) return null;
    await mkdir(folder, { recursive: true, mode: 0o700 });
    for (const name of await readdir(folder)) if (OURS.test(name)) await removeOld(join(folder, name));
    const path = join(folder, `image-${new Date().toISOString().replace(/[:.]/g, '-')}.png`);
    await writeFile(path, png, { mode: 0o600, flag: 'wx' });
    return path;
  } catch {
    return null;
  }
}

async function removeOld(path: string): Promise<void> {
  if (Date.now() - (await lstat(path)).mtimeMs > DAY) await unlink(path);
}
