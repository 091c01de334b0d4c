import { join } from 'node:path';
import type { ChangeStatus, GitChange, GitStatus } from '../../shared/git.ts';
import { Readings } from '../../shared/turns.ts';
import { CHANGES } from './change-letters.ts';
import { checkoutMarks } from './checkout-marks.ts';
import { branchInRebase, operationInProgress, stopOf } from './operation-in-progress.ts';
import type { KnownEntries, Repository } from './repository.ts';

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
  const marks = checkoutMarks(repository, last);
  const operation = operationInProgress(repository);
  const stop = stopOf(repository);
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
  // Stopped or ended meanwhile, it would look as if it had left the branch where it stood half-way.
  if (operationInProgress(repository) !== operation) return read(repository);
  const index: KnownEntries = new Map();
  const status = parseStatus(repository.root, parts, upstream.trim(), index);
  if (operation) Object.assign(status, { operation, stop });
  const rebasing = operation === 'rebase' ? branchInRebase(repository) : undefined;
  if (rebasing) status.rebasing = rebasing;
  const sameRefs = status.branch === last.branch && status.upstream === last.upstream;
  repository.lastStatus = {
    status,
    index,
    marks: sameRefs ? marks : checkoutMarks(repository, status),
    readAt: performance.now(),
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
function parseStatus(root: string, parts: string[], upstream: string, index: KnownEntries): GitStatus {
  const status: GitStatus = { ...NO_REPOSITORY, isRepository: true, root, staged: [], unstaged: [], conflicted: [] };
  let commit = '';
  const change = (path: string, kind: ChangeStatus, staged: boolean): GitChange => ({
    path,
    absolutePath: join(root, path),
    status: kind,
    staged,
  });

  for (let at = 0; at < parts.length; at++) {
    const part = parts[at]!;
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
        const originalPath = part[0] === '2' ? parts[++at]! : undefined;
        for (const [letter, staged] of [
          [part[2]!, true],
          [part[3]!, false],
        ] as const) {
          if (letter === '.') continue;
          const entry = change(path, CHANGES[letter] ?? 'unknown', staged);
          if (letter === 'R' || letter === 'C') entry.originalPath = originalPath;
          if (letter === 'M' && !staged && part.split(' ', 3)[2]!.startsWith('S')) entry.isInside = true;
          (staged ? status.staged : status.unstaged).push(entry);
        }
        const [, , , , mode, , , blob] = part.split(' ', 8);
        // One that is only meant to be added has an entry which is not told here.
        if (part[3] !== 'A')
          index.set(path, {
            versions: /^0+$/.test(mode!) ? [] : [`${mode} ${blob} 0`],
            ...(part[2] === 'R' && { from: originalPath }),
          });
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
        index.set(part.slice(2), { versions: [] });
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
