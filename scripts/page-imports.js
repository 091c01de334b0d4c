/**
 * What the page may import: itself, what all rooms share, and the types of its bridge. The other rooms' compilers see to
 * that by their references; the page's knows none.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

const PAGE = join('src', 'renderer');
const IMPORT = /\bimport\b(\s+type\b)?(?:[^'";]*?\bfrom\s*|\s*\(?\s*)'(\.[^']*)'/g;

/** One line for each import that leads elsewhere. */
export function wrongImports() {
  const files = readdirSync(PAGE, { recursive: true }).filter((name) => /^[^.].*(?<!\.test)\.(ts|svelte)$/.test(name));
  return files.flatMap((name) => {
    const file = join(PAGE, name);
    const text = readFileSync(file, 'utf8');
    return [...text.matchAll(IMPORT)].flatMap(({ 1: type, 2: path, index }) => {
      const [room] = relative('src', join(dirname(file), path)).split(sep);
      if (room === 'renderer' || room === 'shared' || (room === 'bridge' && type)) return [];
      const line = text.slice(0, index).split('\n').length;
      return [`${file}:${line} imports from "${room}": the page knows "shared" and the types of "bridge" alone.`];
    });
  });
}
