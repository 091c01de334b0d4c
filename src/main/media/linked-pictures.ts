import { stat } from 'node:fs/promises';
import { hostname } from 'node:os';
import { basename, extname, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { LinkedPicture } from '../../shared/folder.ts';

const PICTURES = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.heic', '.heif', '.bmp', '.tif', '.tiff'];
const LARGEST = 100 * 2 ** 20;

/** Pictures outside the open folder that the person opened from a link. They may be shown until Tarvik ends. */
export class LinkedPictures {
  #allowed = new Set<string>();

  /** Allows the picture that a link names, as a path or a file address; null when it names none. */
  async allow(link: string): Promise<Omit<LinkedPicture, 'url'> | null> {
    const named = pathOf(link);
    const path = named && resolve(named);
    if (!path || !PICTURES.includes(extname(path).toLowerCase())) return null;
    const facts = await stat(path).catch(() => null);
    if (!facts?.isFile() || facts.size < 1 || facts.size > LARGEST) return null;
    this.#allowed.add(path);
    return { path, name: basename(path), bytes: facts.size };
  }

  has(path: string): boolean {
    return this.#allowed.has(resolve(path));
  }
}

function pathOf(link: string): string | null {
  if (link.startsWith('/')) return link;
  try {
    const address = new URL(link);
    // Programs name the machine that they run on.
    if (address.hostname === hostname().toLowerCase()) address.hostname = '';
    return fileURLToPath(address);
  } catch {
    return null;
  }
}
