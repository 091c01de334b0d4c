import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { FILLED_FOLDERS } from '../../shared/filled-folders.ts';
import { isCheckout } from '../git/checkout-folder.ts';
import type { Repository } from '../git/repository.ts';

/** What systems, compilers and agents write beside the work, one file at a time. */
const FILLED_FILE =
  /(^|\/)(\.DS_Store|Thumbs\.db|desktop\.ini|\.eslintcache|\.claude\/settings\.local\.json)$|\.(pyc|class|o|tsbuildinfo|sw[op])$/;
/** Nobody reads a longer list. */
const MOST_NAMED = 200;
/** Of a store of data only the folder is named: somebody waits for the question. */
const MOST_LOOKED_AT = 5_000;
/** Beyond it two files are taken for different ones. */
const MOST_COMPARED = 4 * 1024 * 1024;

/**
 * Files that git ignores and that somebody may miss: those outside the folders that tools fill, unless the repository's
 * own checkout has the same. Their paths in the checkout.
 */
export async function ignoredFiles(repository: Repository, main: string): Promise<string[]> {
  const { root } = repository;
  const options = ['--others', '--ignored', '--exclude-standard', '--directory', '--no-empty-directory', '-z'];
  const entries = await repository.readNames(['ls-files', ...options]);
  const found: string[] = [];
  let looks = 0;
  for (const entry of entries) {
    for await (const file of filesIn(root, entry.replace(/\/$/, ''), entry.endsWith('/'))) {
      if (++looks > MOST_LOOKED_AT) return [...found, entry];
      if (FILLED_FILE.test(file) || (await sameFile(join(root, file), join(main, file)))) continue;
      found.push(file);
      if (found.length === MOST_NAMED) return found;
    }
  }
  return found;
}

async function* filesIn(root: string, path: string, isFolder: boolean): AsyncGenerator<string> {
  if (!isFolder) {
    if (!path.split('/').some((part) => FILLED_FOLDERS.has(part))) yield path;
    return;
  }
  // Another checkout that lies there is looked at by itself.
  if (FILLED_FOLDERS.has(basename(path)) || isCheckout(join(root, path))) return;
  const entries = await readdir(join(root, path), { withFileTypes: true }).catch(() => []);
  for (const entry of entries) yield* filesIn(root, `${path}/${entry.name}`, entry.isDirectory());
}

async function sameFile(one: string, other: string): Promise<boolean> {
  const sizes = await Promise.all([one, other].map((path) => stat(path).catch(() => null)));
  const [size, otherSize] = sizes.map((found) => (found?.isFile() ? found.size : null));
  if (size == null || size !== otherSize || size > MOST_COMPARED) return false;
  const [text, otherText] = await Promise.all([readFile(one), readFile(other)]);
  return text!.equals(otherText!);
}
