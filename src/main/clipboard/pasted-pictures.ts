import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Clipboard } from '../../desktop/clipboard.ts';

const DAY = 24 * 60 * 60 * 1000;

/** Gives the clipboard's picture a file, so that a program in a terminal can read it; null when there is none. */
export async function savePicture(clipboard: Pick<Clipboard, 'readImage'>, temporary: string): Promise<string | null> {
  try {
    const png = await clipboard.readImage();
    if (!png) return null;
    const folder = join(temporary, 'tarvik-paste');
    await mkdir(folder, { recursive: true });
    for (const name of await readdir(folder)) await removeOld(join(folder, name));
    const path = join(folder, `image-${new Date().toISOString().replace(/[:.]/g, '-')}.png`);
    await writeFile(path, png);
    return path;
  } catch {
    return null;
  }
}

async function removeOld(path: string): Promise<void> {
  const found = await stat(path).catch(() => null);
  if (found && Date.now() - found.mtimeMs > DAY) await rm(path, { recursive: true });
}
