import { existsSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { inside } from '../../shared/paths.ts';
import { bytesOf, isText } from '../files/encodings.ts';
import { FEW } from './last-commit.ts';
import type { Repository } from './repository.ts';

/** `isOther`: it stands where a file of another name has to be. */
type InTheWay = { path: string; isOther: boolean };

/**
 * What git would delete unseen to write the files of `ref`: files it does not know that stand in their place, in a
 * folder there, or in the place of a folder above them. A repository among them ends in "/".
 */
export async function filesInTheWay(repository: Repository, ref: string): Promise<InTheWay[]> {
  const missing = await repository.readNames(
    ['diff', '--name-only', '--no-renames', '--diff-filter=DT', '-z', ref, '--'],
    { none: /^/ },
  );
  const looks = new Map<string, Promise<'folder' | 'other' | null>>();
  const look = (name: string) => {
    const known = looks.get(name) ?? whatIsAt(repository, name);
    looks.set(name, known);
    return known;
  };
  const found = await Promise.all(missing.map((name) => taken(name, look)));
  const places = [...new Set(found)].filter((place) => place !== null);
  if (places.length === 0) return [];
  // Only what is text can stand on a command line.
  const few = places.length <= FEW && places.every(isText) ? places : [];
  const others = await repository.readNames(['--literal-pathspecs', 'ls-files', '--others', '-z', '--', ...few]);
  const unknown = others.filter((name) => few.length > 0 || places.some((place) => inside(name, place)));
  // One that stands right in the place of a file passes for that file, changed.
  const repositories = places.map((place) => `${place}/`).filter((place) => isRepository(repository, place));
  return [...new Set([...repositories, ...unknown])].map((path) => ({ path, isOther: !missing.includes(path) }));
}

/** What stands where a file belongs: there, or in the place of a folder above it. */
async function taken(name: string, look: (name: string) => Promise<'folder' | 'other' | null>): Promise<string | null> {
  for (let end = name.indexOf('/'); end !== -1; end = name.indexOf('/', end + 1)) {
    const above = name.slice(0, end);
    const found = await look(above);
    if (found !== 'folder') return found && above;
  }
  return (await look(name)) && name;
}

const isRepository = ({ root }: Repository, folder: string) => existsSync(bytesOf(join(root, folder, '.git/HEAD')));

async function whatIsAt({ root }: Repository, name: string): Promise<'folder' | 'other' | null> {
  const found = await lstat(bytesOf(join(root, name))).catch(() => null);
  return found && (found.isDirectory() ? 'folder' : 'other');
}
