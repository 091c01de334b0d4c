import { join } from 'node:path';
import type { ChangeStatus, GitChange, GitStatus } from '../../shared/git.ts';
import { Readings } from '../../shared/turns.ts';
import { CHANGES } from './change-letters.ts';
import { checkoutMarks } from './checkout-marks.ts';
import { branchInRebase, operationInProgress } from './operation-in-progress.ts';
import type { Repository } from './repository.ts';

export const NO_REPOSITORY: GitStatus = {
  isRepository: false,
  root: '',
  branch: '',
  detached: false,
  ahead: 0,
  behind: 0,
  staged: [],
  unstaged: [],
  conflicted: [],
};

const readings = new WeakMap<Repository, Readings<GitStatus>>();

export function readStatus(repository: Repository): Promise<GitStatus> {
  const all = readings.get(repository) ?? new Readings(() => read(repository));
  readings.set(repository, all);
  return all.fresh();
}

async function read(repository: Repository): Promise<GitStatus> {
  const last = repository.lastStatus?.status ?? NO_REPOSITORY;
  const marks = await checkoutMarks(repository, last);
  const [parts, upstream] = await Promise.all([
    repository.readNames([
      'status',
      '--porcelain=v2',
      '-z',
      '--branch',
      '--ahead-behind',
      '--untracked-files=all',
      '--find-renames',
    ]),
    // The status names an upstream without saying whether it is on a remote, or still there.
    repository.read(['rev-parse', '--symbolic-full-name', '@{upstream}'], { none: /^/ }),
  ]);
  const status = parseStatus(repository.root, parts, upstream.trim());
  const operation = operationInProgress(repository);
  if (operation) status.operation = operation;
  const rebasing = operation === 'rebase' ? branchInRebase(repository) : undefined;
  if (rebasing) status.rebasing = rebasing;
  const sameRefs = status.branch === last.branch && status.upstream === last.upstream;
  repository.lastStatus = {
    status,
    marks: sameRefs ? marks : await checkoutMarks(repository, status),
    readAt: Date.now(),
  };
  return status;
}

const REMOTE_BRANCH = 'refs/remotes/';

const CONFLICTS: Record<string, string> = {
  DD: 'both deleted',
  AU: 'added by us',
  UD: 'deleted by them',
  UA: 'added by them',
  DU: 'deleted by us',
  AA: 'both added',
  UU: 'both modified',
};

/** Reads the NUL-separated parts of `git status --porcelain=v2 --branch`. */
function parseStatus(root: string, parts: string[], upstream: string): GitStatus {
  const status: GitStatus = { ...NO_REPOSITORY, isRepository: true, root, staged: [], unstaged: [], conflicted: [] };
  let commit = '';
  const change = (path: string, kind: ChangeStatus, staged: boolean): GitChange => ({
    path,
    absolutePath: join(root, path),
    status: kind,
    staged,
  });

  for (let index = 0; index < parts.length; index++) {
    const part = parts[index]!;
    switch (part[0]) {
      case '#': {
        const [, header, ...words] = part.split(' ');
        const value = words.join(' ');
        if (header === 'branch.oid') commit = value;
        if (header === 'branch.head') {
          status.detached = value === '(detached)';
          status.branch = status.detached ? commit.slice(0, 7) : value;
        }
        if (header === 'branch.ab' && upstream.startsWith(REMOTE_BRANCH)) {
          status.upstream = upstream.slice(REMOTE_BRANCH.length);
          status.ahead = Math.abs(Number(words[0]));
          status.behind = Math.abs(Number(words[1]));
        }
        break;
      }
      case '1':
      case '2': {
        const path = afterFields(part, part[0] === '1' ? 8 : 9);
        const originalPath = part[0] === '2' ? parts[++index]! : undefined;
        for (const [letter, staged] of [
          [part[2]!, true],
          [part[3]!, false],
        ] as const) {
          if (letter === '.') continue;
          const entry = change(path, CHANGES[letter] ?? 'unknown', staged);
          if (letter === 'R' || letter === 'C') entry.originalPath = originalPath;
          (staged ? status.staged : status.unstaged).push(entry);
        }
        break;
      }
      case 'u':
        status.conflicted.push({
          ...change(afterFields(part, 10), 'conflicted', false),
          conflictKind: CONFLICTS[part.slice(2, 4)],
        });
        break;
      case '?':
        status.unstaged.push(change(part.slice(2), 'untracked', false));
        break;
    }
  }
  return status;
}

/** The path at the end of an entry, behind `count` fields that hold no blank. */
function afterFields(entry: string, count: number): string {
  let start = 0;
  for (let field = 0; field < count; field++) start = entry.indexOf(' ', start) + 1;
  return entry.slice(start);
}
