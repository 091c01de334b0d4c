import { isAbsolute, normalize, relative } from 'node:path';
import { bytesOf } from '../files/encodings.ts';
import { GitError } from './run-git.ts';

/** What a caller passed cannot be handed to git. */
export class BadArgument extends GitError {}

/** A name for git, never an option: some of its commands read a leading "-" as one whatever stands before it. */
export function refArgument(ref: unknown): string {
  if (typeof ref !== 'string' || ref === '' || ref.startsWith('-') || ref.includes('\0'))
    throw new BadArgument(`${JSON.stringify(ref)} is no name that git accepts.`);
  return ref;
}

/** The name of a branch, which must not turn into a refspec: "+main" would force a push, ":main" delete. */
export function branchArgument(name: unknown): string {
  const branch = refArgument(name);
  if (/[\s:^~?*[\\]|\.\.|@\{/.test(branch))
    throw new BadArgument(`${JSON.stringify(branch)} is not a valid branch name.`);
  return branch;
}

/** A path relative to `root`, given so or absolute. Whatever leads out of the checkout is refused. */
export function pathArgument(root: string, path: unknown): string {
  if (typeof path === 'string' && path !== '' && !path.includes('\0')) {
    // A repository inside this one is listed with a slash behind its name.
    const inside = (isAbsolute(path) ? relative(root, path) : normalize(path)).replace(/\/$/, '');
    if (inside !== '' && inside !== '.' && inside !== '..' && !inside.startsWith('../')) return inside;
  }
  throw new BadArgument(`${JSON.stringify(path)} is no path in this repository.`);
}

export function pathArguments(root: string, paths: unknown): string[] {
  if (!Array.isArray(paths) || paths.length === 0) throw new BadArgument('No file was given.');
  return paths.map((path) => pathArgument(root, path));
}

export function textArgument(text: unknown): string {
  if (typeof text !== 'string') throw new BadArgument('A text is missing.');
  return text;
}

export function countArgument(count: unknown): number {
  if (!Number.isSafeInteger(count) || (count as number) < 0)
    throw new BadArgument(`${JSON.stringify(count)} is no count.`);
  return count as number;
}

/** Paths reach git over standard input and mean themselves: "*.js" is one file, and 30,000 of them fit. */
export const pathsInput = (paths: string[]) => bytesOf(paths.map((path) => `${path}\0`).join(''));
