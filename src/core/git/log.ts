import type { LogCommit } from '../../shared/git.ts';
import { countArgument } from './arguments.ts';
import { rangeOf } from './branch-named.ts';
import { NO_REVISION, type Repository } from './repository.ts';

const FIELDS = ['%H', '%h', '%P', '%s', '%b', '%an', '%ar', '%D', '%ct', '%at'];

/** Settings of the developer that would print something else between the fields. */
const PLAIN = ['--no-show-signature', '--encoding=UTF-8', '--decorate=full', '--no-color', '--no-patch'];

export type DatedCommit = LogCommit & { committedAt: number };

/** Commits as `git log` finds them for these arguments. */
export async function readLog(repository: Repository, limit: number, args: string[]): Promise<DatedCommit[]> {
  const parts = await repository.readList(
    ['log', '-z', ...PLAIN, `--format=${FIELDS.join('%x00')}`, `--max-count=${countArgument(limit)}`, ...args, '--'],
    { none: NO_REVISION },
  );
  const commits: DatedCommit[] = [];
  for (let at = 0; at < parts.length; at += FIELDS.length) {
    const fields = parts.slice(at, at + FIELDS.length);
    const [hash, shortHash, parents, subject, body, author, relativeDate, refs, committedAt, authoredAt] = fields;
    commits.push({
      hash: hash!,
      shortHash: shortHash!,
      parents: parents ? parents.split(' ') : [],
      subject: subject!,
      body: body!.trim(),
      author: author!,
      relativeDate: relativeDate!,
      authoredAt: Number(authoredAt),
      refs: refs ? refs.split(', ') : [],
      committedAt: Number(committedAt),
    });
  }
  return commits;
}

/** The newest commits of a ref or a range; an unborn branch has none. */
export async function log(repository: Repository, limit: number, refOrRange?: string | null): Promise<LogCommit[]> {
  return withoutDates(await readLog(repository, limit, [await rangeOf(repository, refOrRange ?? 'HEAD')]));
}

/** What the first push of this branch would bring: its commits that no remote branch holds. */
export async function firstPush(repository: Repository, limit: number): Promise<LogCommit[]> {
  return withoutDates(await readLog(repository, limit, ['HEAD', '--not', '--remotes']));
}

export function withoutDates(commits: DatedCommit[]): LogCommit[] {
  return commits.map(({ committedAt: _, ...commit }) => commit);
}
