/**
 * What a room may import: itself and those that its compiler refers to; the page, whose compiler refers to none, what all
 * rooms share and the types of its bridge. Of a wrong import the compilers say hundreds of lines about what lies behind it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

const IMPORT = /\bimport\b(\s+type\b)?(?:[^'";]*?\bfrom\s*|\s*\(?\s*)'(\.[^']*)'/g;

const inRoom = (file) => relative('src', file).split(sep)[0];

/** One line for each import that leads elsewhere. */
export const wrongImports = () =>
  readdirSync('src', { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .flatMap(({ name }) => wrongIn(name));

function wrongIn(room) {
  const folder = join('src', room);
  const { references = [{ path: '../shared' }] } = JSON.parse(readFileSync(join(folder, 'tsconfig.json'), 'utf8'));
  const known = [room, ...references.map(({ path }) => inRoom(join(folder, path)))];
  const files = readdirSync(folder, { recursive: true }).filter((name) =>
    /^[^.].*(?<!\.test)\.(ts|svelte)$/.test(name),
  );
  return files.flatMap((name) => {
    const file = join(folder, name);
    const text = readFileSync(file, 'utf8');
    return [...text.matchAll(IMPORT)].flatMap(({ 1: type, 2: path, index }) => {
      const other = inRoom(join(dirname(file), path));
      const isPackage = path.endsWith('/package.json');
      if (known.includes(other) || isPackage || (room === 'renderer' && other === 'bridge' && type)) return [];
      const line = text.slice(0, index).split('\n').length;
      return [`${file}:${line} imports from "${other}": "${room}" may not.`];
    });
  });
}
