/** What the search for a project's icon may read: files of the project, none too large, none that a link leads out to. */
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';

const MOST_TEXT = 512 * 1024;

const SKIPPED = new Set(
  [
    'node_modules Pods build DerivedData .build .git .gradle dist out target Carthage .dart_tool vendor',
    '.next coverage',
  ].flatMap((names) => names.split(' ')),
);

const NOT_APPS = new Set(
  [
    'test tests __tests__ e2e fixtures example examples sample samples demo demos playground playgrounds docs doc',
    'libs lib third_party third-party external deps scripts tools',
  ].flatMap((names) => names.split(' ')),
);

type Entry = { name: string; isFolder: boolean };

export class ProjectFiles {
  #realRoot: Promise<string> | undefined;

  constructor(readonly root: string) {}

  /** The bytes of a file of the project; null for whatever else stands there. */
  async bytes(file: string, most: number): Promise<Buffer | null> {
    try {
      const real = await realpath(file);
      if (!isBelow(await (this.#realRoot ??= realpath(this.root)), real)) return null;
      const found = await stat(real);
      return found.isFile() && found.size > 0 && found.size <= most ? await readFile(real) : null;
    } catch {
      return null;
    }
  }

  async text(file: string): Promise<string | null> {
    return (await this.bytes(file, MOST_TEXT))?.toString('utf8') ?? null;
  }

  async json(file: string): Promise<Record<string, unknown> | null> {
    try {
      const value: unknown = JSON.parse((await this.text(file)) ?? 'null');
      return isRecord(value) ? value : null;
    } catch {
      return null;
    }
  }
}

export async function isFile(file: string): Promise<boolean> {
  return stat(file).then(
    (found) => found.isFile(),
    () => false,
  );
}

/** What stands in a folder, by name; nothing where there is none. Links to folders are no folders: they may lead round. */
export async function entries(folder: string): Promise<Entry[]> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return found
    .map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() }))
    .sort((a, b) => (a.name < b.name ? -1 : 1));
}

function isBelow(root: string, path: string): boolean {
  const inside = relative(root, path);
  return inside !== '' && inside !== '..' && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

/** A path that a project's file names, seen from `from`: only one inside `root`, and no web address. */
export function within(root: string, from: string, named: unknown): string | null {
  if (typeof named !== 'string') return null;
  const name = named
    .trim()
    .replace(/^["']|["']$/g, '')
    .split(/[?#]/, 1)[0]!;
  if (name === '' || /^[a-z][a-z\d+.-]*:/i.test(name)) return null;
  const path = resolve(from, name);
  return isBelow(root, path) ? path : null;
}

/** Follows keys into what a JSON file holds. */
export function member(value: unknown, ...keys: string[]): unknown {
  for (const key of keys) value = isRecord(value) ? value[key] : undefined;
  return value;
}

/** The value of "key: value" lines, quoted or not. */
export function yamlValues(text: string, key: string): string[] {
  const values: string[] = [];
  for (const line of text.split('\n')) {
    const found = new RegExp(`^[ \\t]*${key}[ \\t]*:(.*)`).exec(line)?.[1]?.trim();
    if (!found) continue;
    const quoted = /^(["'])(.*?)\1/.exec(found)?.[2];
    const value = (quoted ?? found.split('#', 1)[0]!).trim();
    if (value) values.push(value);
  }
  return values;
}

/** A name without what only tells its size: "Icon-512", "icon_32x32" and "icon@2x" are "icon". */
export function bareName(stem: string): string {
  return stem
    .toLowerCase()
    .replace(/@\dx$/, '')
    .replace(/[-_ ]?\d+(x\d+)?$/, '')
    .replace(/[-_ .]/g, '');
}

/** Folders of builds, packages, tests and examples hold pictures of anything. */
export function isNoApp(name: string): boolean {
  return name.startsWith('.') || SKIPPED.has(name) || NOT_APPS.has(name.toLowerCase()) || name.endsWith('-worktrees');
}

/** In order, and only as far as somebody asks. */
export async function* filesIn(folder: string, names: readonly string[]): AsyncGenerator<string> {
  for (const name of names) {
    const file = join(folder, name);
    if (await isFile(file)) yield file;
  }
}
