import type { CommitFile } from '../../shared/git.ts';
import { refArgument } from './arguments.ts';
import { CHANGES } from './change-letters.ts';
import { NO_REVISION, type Repository } from './repository.ts';

/** What stands on one side of a change; its hash is all zeros where there is nothing. */
export type Side = { mode: string; hash: string };
type ChangedFile = CommitFile & { sides: [before: Side, after: Side] };

/**
 * What a commit changed: the first one against nothing, a merge against its first parent. Renames are followed, and
 * settings that would hide any of it are overruled. Counting lines takes git far longer than naming files.
 */
export async function changedFiles(repository: Repository, hash: string, count: boolean): Promise<ChangedFile[]> {
  const parts = await repository.readNames(
    [
      'log',
      '--max-count=1',
      '--format=',
      '-z',
      '--raw',
      ...(count ? ['--numstat'] : []),
      '--no-abbrev',
      '--root',
      '--diff-merges=first-parent',
      '--find-renames',
      '--no-ext-diff',
      '--no-relative',
      refArgument(hash),
      '--',
    ],
    { none: NO_REVISION },
  );
  return parse(parts);
}

/** First come all files, then the counts of all. */
function parse(parts: string[]): ChangedFile[] {
  const files = new Map<string, ChangedFile>();
  const rest = parts[Symbol.iterator]();
  const next = (): string => rest.next().value ?? '';
  for (const entry of rest) {
    if (entry.startsWith(':')) {
      const fields = entry.slice(1).split(' ') as [string, string, string, string, string];
      const [modeBefore, modeAfter, before, after, letters] = fields;
      let path = next();
      if (/^[RC]/.test(letters)) path = next();
      const status = CHANGES[letters[0]!] ?? 'unknown';
      const sides: ChangedFile['sides'] = [
        { mode: modeBefore, hash: before },
        { mode: modeAfter, hash: after },
      ];
      files.set(path, { path, status, additions: 0, deletions: 0, sides });
    } else {
      const [additions, deletions, ...name] = entry.split('\t');
      let path = name.join('\t');
      // A rename leaves the name out here and gives the old and the new one behind.
      if (path === '') path = (next(), next());
      // Binary files are counted as "-".
      const file = files.get(path);
      if (file) Object.assign(file, { additions: Number(additions) || 0, deletions: Number(deletions) || 0 });
    }
  }
  return [...files.values()];
}
