import type { CommitDetail } from '../../shared/git.ts';
import { refArgument } from './arguments.ts';
import { changedFiles } from './changed-files.ts';
import { NO_REVISION, type Repository } from './repository.ts';

const FORMAT = ['%H', '%h', '%P', '%s', '%an', '%ae', '%aI', '%b', ''].join('%x00');

/** One commit with the files it changed; null when there is no such commit. */
export async function commitDetail(repository: Repository, hash: string): Promise<CommitDetail | null> {
  const commit = refArgument(hash);
  const [fields, files] = await Promise.all([
    repository.readList(
      [
        'log',
        '--max-count=1',
        '--no-show-signature',
        '--encoding=UTF-8',
        '--no-patch',
        `--format=${FORMAT}`,
        commit,
        '--',
      ],
      { none: NO_REVISION },
    ),
    changedFiles(repository, commit, true),
  ]);
  if (fields.length === 0) return null;
  const [full, shortHash, parents, subject, author, email, date, body] = fields as [
    string,
    string,
    string,
    string,
    string,
    string,
    string,
    string,
  ];
  return {
    hash: full,
    shortHash,
    subject,
    body: body.trim(),
    author,
    email,
    date,
    parents: parents ? parents.split(' ') : [],
    files: files.map(({ sides: _, ...file }) => file),
  };
}
