import type { BlameLine } from '../../shared/git.ts';
import { pathArgument, refArgument } from './arguments.ts';
import type { Repository } from './repository.ts';
import { textsIn } from './texts.ts';

/** Who wrote each line of a working file; nothing for one that git does not track or that is not text. */
export async function blame(repository: Repository, absolutePath: string): Promise<BlameLine[]> {
  return blameText(repository, absolutePath, null, null);
}

/** The same for a revision of the file, or for `contents` as if the file held them now. */
export async function blameText(
  repository: Repository,
  path: string,
  revision: string | null,
  contents: string | null,
): Promise<BlameLine[]> {
  const name = pathArgument(repository.root, path);
  const source = revision === null ? [] : [refArgument(revision)];
  if (contents !== null) source.push('--contents', '-');
  // Converted for reading, its lines would no longer be those of the text beside which they are shown.
  const form = ['--porcelain', '--encoding=UTF-8', '--no-textconv'];
  const answer = await repository.readBytes(['blame', ...form, ...source, '--', name], {
    input: contents ?? '',
    none: /^/,
  });
  // git blames pictures as well, line by line; only text has no NUL.
  return answer.includes(0) ? [] : parseBlame(textsIn(answer, '\n'));
}

type Commit = Omit<BlameLine, 'line'>;

/** A commit's author and subject come only with its first line. */
function parseBlame(rows: string[]): BlameLine[] {
  const commits = new Map<string, Commit>();
  const lines: BlameLine[] = [];
  let commit: Commit | undefined;
  let line = 0;
  for (const row of rows) {
    const head = /^([0-9a-f]{40,64}) \d+ (\d+)/.exec(row);
    if (row.startsWith('\t')) {
      if (commit) lines.push({ line, ...commit });
      commit = undefined;
    } else if (!commit && head) {
      const hash = head[1]!;
      line = Number(head[2]);
      commit = commits.get(hash);
      if (!commit) {
        const uncommitted = /^0+$/.test(hash);
        commit = { uncommitted, time: 0, author: '', summary: '', shortHash: hash.slice(0, 7) };
        commits.set(hash, commit);
      }
    } else if (commit && !commit.uncommitted) {
      if (row.startsWith('author ')) commit.author = row.slice(7);
      if (row.startsWith('author-time ')) commit.time = Number(row.slice(12));
      if (row.startsWith('summary ')) commit.summary = row.slice(8);
    }
  }
  return lines;
}
