import type { Repository } from './repository.ts';

/** A branch as it was when the work on it was merged or given up elsewhere. */
export type ClosedBranch = { branch: string; head?: string; closedAt?: number };

/** The newest commit may have been made elsewhere, by another clock. */
const CLOCKS_MS = 60_000;
const DAY_S = 86_400;
const LOCAL = 'refs/heads/';

type Commit = { hash: string; seconds: number };
/** A branch that has moved since, and the commit at which the work on it ended. */
type Moved = { closed: ClosedBranch; tip: Commit; head: Commit };

/** Which of them are still that work. The name of a branch is soon used again, for something new. */
export async function stillClosed(repository: Repository, closed: ClosedBranch[]): Promise<string[]> {
  if (closed.length === 0) return [];
  const [tips, heads] = await Promise.all([tipsOf(repository, closed), headsOf(repository, closed)]);
  const own = new Set<ClosedBranch>();
  const moved: Moved[] = [];
  for (const one of closed) {
    const tip = tips.get(one.branch);
    const head = heads.get(one.head ?? '');
    if (!tip) continue;
    if (tip.hash === one.head) own.add(one);
    else if (head) moved.push({ closed: one, tip, head });
    else if (isOlder(tip, one)) own.add(one);
  }
  const wentOn = await thoseThatWentOn(repository, moved);
  await Promise.all(
    moved.map(async ({ closed: one, tip, head }) => {
      if (wentOn.has(one) || (await isBehind(repository, one, tip, head))) own.add(one);
    }),
  );
  return closed.filter((one) => own.has(one)).map(({ branch }) => branch);
}

const isOlder = ({ seconds }: Commit, { closedAt = 0 }: ClosedBranch) => seconds * 1_000 < closedAt - CLOCKS_MS;

async function tipsOf(repository: Repository, closed: ClosedBranch[]): Promise<Map<string, Commit>> {
  const refs = closed.map(({ branch }) => `${LOCAL}${branch}`);
  const format = '--format=%(refname) %(objectname) %(committerdate:unix)';
  const lines = (await repository.read(['for-each-ref', format, ...refs])).split('\n').filter(Boolean);
  return new Map(
    lines.map((line) => {
      const [ref, hash, seconds] = line.split(' ') as [string, string, string];
      return [ref.slice(LOCAL.length), { hash, seconds: Number(seconds) }];
    }),
  );
}

/** Those that are here: what was pushed from elsewhere may never have been fetched. */
async function headsOf(repository: Repository, closed: ClosedBranch[]): Promise<Map<string, Commit>> {
  const hashes = closed.flatMap(({ head }) => head ?? []);
  if (hashes.length === 0) return new Map();
  const found = await repository.read(['log', '--no-walk', '--ignore-missing', '--format=%H %ct', ...hashes, '--']);
  const commits = found.split('\n').filter(Boolean);
  return new Map(
    commits.map((line) => {
      const [hash, seconds] = line.split(' ') as [string, string];
      return [hash, { hash, seconds: Number(seconds) }];
    }),
  );
}

/** Those with further commits straight on top of the head. One walk serves all: each of its own would take too long. */
async function thoseThatWentOn(repository: Repository, moved: Moved[]): Promise<Set<ClosedBranch>> {
  if (moved.length === 0) return new Set();
  const since = Math.min(...moved.map(({ head }) => head.seconds)) - DAY_S;
  const tips = moved.map(({ tip }) => tip.hash);
  const listed = await repository.read(['rev-list', '--first-parent', '--parents', `--since=${since}`, ...tips, '--']);
  const parents = new Map<string, string | undefined>();
  for (const line of listed.split('\n')) {
    const [hash = '', parent] = line.split(' ', 2);
    parents.set(hash, parent);
  }
  const leadsTo = ({ tip, head }: Moved) => {
    let at: string | undefined = tip.hash;
    while (at !== undefined && at !== head.hash) at = parents.get(at);
    return at !== undefined;
  };
  return new Set(moved.filter(leadsTo).map(({ closed }) => closed));
}

/** The rest was pushed from elsewhere. Where the head was merged into what the branch is now, it is new work. */
async function isBehind(repository: Repository, closed: ClosedBranch, tip: Commit, head: Commit): Promise<boolean> {
  const base = (await repository.read(['merge-base', tip.hash, head.hash], { none: /^$/ })).trim();
  return base === tip.hash || (base !== head.hash && isOlder(tip, closed));
}
