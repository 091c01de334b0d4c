import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Outcome } from '../../shared/outcome.ts';
import type { IndexEntry, ReplacedFile } from '../../shared/git.ts';
import { bytesOf } from '../files/encodings.ts';
import { pathArguments, pathsInput } from './arguments.ts';
import { showFile, SUBMODULE } from './file-versions.ts';
import { listEntries, versionsOf } from './index-entries.ts';
import { lastVersions, restoreIndex } from './last-commit.ts';
import type { Repository } from './repository.ts';
import { keepFiles } from './working-files.ts';

/**
 * Puts files back to the last commit's version, in the index and on disk. One that the commit does not hold only
 * leaves the index: `git restore` would delete it, and nobody has another copy. It answers with what it wrote over.
 */
export async function rollback(
  repository: Repository,
  absolutePaths: string[],
): Promise<Outcome<{ replaced: ReplacedFile[] }>> {
  const { names, committed } = await lastVersions(repository, pathArguments(repository.root, absolutePaths));
  const held = names.filter((name) => committed.has(name));
  const isSubmodule = (name: string) => committed.get(name)!.mode === SUBMODULE;
  const blocked = await inTheWay(
    repository,
    held.filter((name) => !isSubmodule(name)),
  );
  if (blocked) return blocked;
  // Git leaves them where they stand, and says nothing.
  const moved = await firstOf(held.filter(isSubmodule), (name) => hasMoved(repository, name));
  if (moved !== undefined)
    return { ok: false, error: `${moved} is a repository of its own. Check out the commit you want there.` };
  const changedInside = await firstOf(held.filter(isSubmodule), (name) =>
    repository.test(['--literal-pathspecs', 'diff', '--cached', '--quiet', '--', name]),
  );
  if (changedInside !== undefined)
    return {
      ok: false,
      error: `${changedInside} is a repository of its own. Roll back what has changed inside it there.`,
    };
  const clashing = await clashingVersions(repository, names);
  const files = names.filter((name) => (committed.has(name) ? !isSubmodule(name) : clashing.has(name)));
  const before = await keepFiles(repository, files);
  const restored = await restoreIndex(repository, names, committed);
  if (!restored.ok) return restored;
  const written: Outcome = held.length > 0 ? await writeFromIndex(repository, held) : restored;
  if (!written.ok) return written;
  const after = await keepFiles(repository, files);
  // Somebody may have written right behind git: that is nothing of ours, and no undo writes over it.
  const overtaken = new Set(await repository.readNames(['diff-files', '--name-only', '-z']));
  const others = { mode: '100644', blob: repository.noObject };
  const replaced = files.map((path, at): ReplacedFile => {
    const versions = clashing.get(path);
    const settled = committed.has(path) ? [`${committed.get(path)!.mode} ${committed.get(path)!.blob} 0`] : [];
    return {
      path,
      before: before[at]!,
      after: overtaken.has(path) ? others : after[at]!,
      ...(versions && { conflict: { before: versions, after: settled } }),
    };
  });
  return { ok: true, replaced };
}

/** All that the index holds of those in conflict. */
async function clashingVersions(repository: Repository, names: string[]): Promise<Map<string, string[]>> {
  const entries = versionsOf(names, await listEntries(repository, names));
  const isClashing = ({ versions }: IndexEntry) => versions.some((version) => !version.endsWith(' 0'));
  return new Map(entries.filter(isClashing).map(({ path, versions }) => [path, versions]));
}

async function hasMoved(repository: Repository, submodule: string): Promise<boolean> {
  const now = await showFile(repository, submodule, null);
  return now !== null && now.text !== (await showFile(repository, submodule, 'HEAD'))?.text;
}

/** Gives working files the version of the index. */
export async function discard(repository: Repository, paths: string[]): Promise<Outcome> {
  const names = pathArguments(repository.root, paths);
  return (await inTheWay(repository, names)) ?? writeFromIndex(repository, names);
}

export function writeFromIndex(repository: Repository, names: string[]): Promise<Outcome> {
  return repository.change(['checkout-index', '--force', '--index', '-z', '--stdin'], { input: pathsInput(names) });
}

/**
 * Refuses when a file cannot come back without a loss: git deletes a folder that has taken the file's name with all
 * it holds, and a file or link that has taken the name of a folder above it.
 */
export async function inTheWay(repository: Repository, names: string[]): Promise<{ ok: false; error: string } | null> {
  const place = (name: string) => bytesOf(join(repository.root, name));
  const look = (name: string) => lstat(place(name)).catch(() => null);
  const isFilled = async (name: string) =>
    (await look(name))?.isDirectory() === true && (await readdir(place(name)).catch(() => [])).length > 0;
  const isReplaced = async (folder: string) => (await look(folder))?.isDirectory() === false;

  const folders = [...new Set(names.flatMap(foldersAbove))];
  const blocked = (await firstOf(folders, isReplaced)) ?? (await firstOf(names, isFilled));
  if (blocked === undefined) return null;
  return { ok: false, error: `Something else has taken the place of ${blocked}. Move it away first.` };
}

function foldersAbove(name: string): string[] {
  const parts = name.split('/').slice(0, -1);
  return parts.map((_, at) => parts.slice(0, at + 1).join('/'));
}

async function firstOf(names: string[], test: (name: string) => Promise<boolean>): Promise<string | undefined> {
  const passed = await Promise.all(names.map(test));
  return names.find((_, at) => passed[at]);
}
