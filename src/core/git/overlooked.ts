import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { GitOperation } from '../../shared/git.ts';
import { isText } from '../files/encodings.ts';
import { FEW } from './last-commit.ts';
import { operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';
import { revParse } from './revisions.ts';
import { readStatus } from './status.ts';

/** "=======" alone may be a heading. */
const MARKERS = String.raw`^(<{7,}|>{7,}|\|{7,})( |$)`;

/**
 * What a commit that ends the merge or another operation in progress would do unseen, in words for the developer; null:
 * nothing. Git counts the other branch as merged, whatever of it the commit holds, and conflict markers as settled.
 */
export async function overlooked(repository: Repository): Promise<string | null> {
  const operation = operationInProgress(repository);
  if (!operation) return null;
  const clashed = await clashedFiles(repository);
  const marked = await withMarkers(repository, clashed);
  const missing = isMade(repository, operation) ? [] : await leftOut(repository, operation, new Set(clashed));
  const told = [
    ...(marked.length > 0 ? [named('this would commit conflict markers in', marked)] : []),
    ...(missing.length > 0 ? [named('this would leave out what was merged in', missing)] : []),
  ];
  return told.join('\n\n') || null;
}

/**
 * Whether the commit at which a rebase has stopped is there already: it was to be edited, or somebody has committed the
 * settled conflict. Git keeps the message of one that is still to be made, but not where it applies patches.
 */
const isMade = ({ gitFolder }: Repository, operation: GitOperation): boolean =>
  operation === 'rebase' && !['MERGE_MSG', 'rebase-apply'].some((name) => existsSync(join(gitFolder, name)));

/** In one sentence, and all of them below it. */
export function named(what: string, names: string[]): string {
  const more = names.length > 1 ? ` and ${names.length - 1} more` : '';
  return `${what} ${names[0]}${more}.\n\n${names.join('\n')}`;
}

/** Those that were in conflict since the operation last went on, whoever has settled them. */
async function clashedFiles(repository: Repository): Promise<string[]> {
  const entries = await repository.readNames(['ls-files', '--resolve-undo', '-z']);
  return [...new Set(entries.map((entry) => entry.slice(entry.indexOf('\t') + 1)))];
}

async function withMarkers(repository: Repository, files: string[]): Promise<string[]> {
  if (files.length === 0) return [];
  // Only what is text can stand on a command line.
  const pathspecs = files.length <= FEW && files.every(isText) ? files : [];
  const search = ['grep', '--cached', '-I', '--no-color', '--name-only', '-z', '-E', '-e', MARKERS, '--', ...pathspecs];
  const found = new Set(await repository.readNames(['--literal-pathspecs', ...search], { none: /^$/ }));
  return files.filter((path) => found.has(path));
}

async function leftOut(repository: Repository, operation: GitOperation, clashed: Set<string>): Promise<string[]> {
  const compare = (...commits: string[]) =>
    repository.readNames(['diff', '--name-only', '--no-renames', '-z', ...commits, '--'], { none: /^/ });
  const merged = { merge: 'HEAD...MERGE_HEAD', rebase: 'REBASE_HEAD^!', 'cherry-pick': 'CHERRY_PICK_HEAD^!' };
  const theirs = await compare({ ...merged, revert: 'REVERT_HEAD^!' }[operation]);
  if (theirs.length === 0) return [];
  // What git has put together: some of it may have been here already. A stash that a hook applies is in it as well.
  const result = (await revParse(repository, 'AUTO_MERGE')) && new Set(await compare('HEAD', 'AUTO_MERGE'));
  const brought = theirs.filter((path) => !result || result.has(path));
  const { staged, unstaged, conflicted } = await readStatus(repository);
  // Those still in conflict git names itself.
  const held = new Set([...staged, ...conflicted].flatMap(({ path, originalPath = path }) => [path, originalPath]));
  const changed = new Set(unstaged.map(({ path }) => path));
  return brought.filter((path) => changed.has(path) || !(held.has(path) || clashed.has(path)));
}
