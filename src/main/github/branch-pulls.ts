import type { GitCheckout } from '../../core/core.ts';
import type { BranchPull, BranchPulls as Answer, GitHubRepo } from '../../shared/github.ts';
import type { GitHubAccounts } from './accounts.ts';
import { GhAccounts } from './gh-accounts.ts';
import { type GitHubApi, Unreachable } from './github-api.ts';
import { checksIn } from './pull-requests.ts';
import { nodesIn, numberIn, objectIn, type Reply, textIn } from './reply.ts';
import { gitHubRepoOf } from './repository.ts';

type Pulls = Record<string, BranchPull>;
type Read = { pulls: Pulls; error: string | null };

const MOST_BRANCHES = 30;
/** Forks may have opened newer ones from a branch of the same name. */
const MOST_OF_ONE = 5;
const STACK = 'stack { id } stackEntry { position }';

/** The newest pull request of each branch. */
export class BranchPulls {
  /** Those that the self-test lends: it asks nothing of GitHub. */
  lent: Pulls | null = null;
  /** Not every GitHub knows of pull requests that build on each other; one that does not is asked once. */
  #hasStacks = true;
  #gh = new GhAccounts();
  /** By repository, who of the command-line client's accounts may read it. */
  #readers = new Map<string, string>();

  constructor(
    private api: GitHubApi,
    private accounts: GitHubAccounts,
  ) {}

  async of(git: GitCheckout, branches: readonly string[]): Promise<Answer> {
    if (this.lent) {
      const known = Object.entries(this.lent).filter(([branch]) => branches.includes(branch));
      return { repo: { owner: 'example', name: 'fixture' }, pulls: Object.fromEntries(known), error: null };
    }
    const repo = await gitHubRepoOf(git);
    const wanted = [...new Set(branches.filter(Boolean))].slice(0, MOST_BRANCHES);
    if (!repo || wanted.length === 0) return { repo, pulls: {}, error: null };
    try {
      const held = await this.accounts.heldFor(git);
      const { pulls, error } = await (held ? this.#ask(held.token, repo, wanted) : this.#askAsOthers(repo, wanted));
      return { repo, pulls: await ownPulls(git, pulls), error };
    } catch (error) {
      // Told also where nobody is signed in: what is on the cards stays there until GitHub answers again.
      if (error instanceof Unreachable) return { repo, pulls: {}, error: error.message };
      throw error;
    }
  }

  /** With the sign-ins of the command-line client. A machine without any has nothing wrong with it. */
  async #askAsOthers(repo: GitHubRepo, wanted: string[]): Promise<Read> {
    const place = `${repo.owner}/${repo.name}`;
    const isReader = ({ login }: { login: string }) => Number(login === this.#readers.get(place));
    const accounts = (await this.#gh.list()).toSorted((one, other) => isReader(other) - isReader(one));
    for (const { login, token } of accounts) {
      const read = await this.#ask(token, repo, wanted);
      if (read.error !== null) continue;
      this.#readers.set(place, login);
      return read;
    }
    return { pulls: {}, error: null };
  }

  async #ask(token: string, { owner, name }: GitHubRepo, wanted: string[]): Promise<Read> {
    const variables = { owner, name, ...Object.fromEntries(wanted.map((branch, at) => [`b${at}`, branch])) };
    const withStacks = this.#hasStacks;
    const reply = await this.api.query(token, branchesQuery(wanted.length, withStacks), variables);
    const data = objectIn(reply.body['data']);
    if (data['repository']) return { pulls: pullsIn(data, wanted), error: null };
    const errors = Array.isArray(reply.body['errors']) ? reply.body['errors'].map(objectIn) : [];
    const said = errors.map(({ message }) => textIn(message) ?? '');
    if (withStacks && said.some((message) => /\b(stack|stackEntry)\b/i.test(message))) {
      this.#hasStacks = false;
      return this.#ask(token, { owner, name }, wanted);
    }
    return { pulls: {}, error: said[0] || `GitHub answered ${reply.status}.` };
  }
}

function branchesQuery(count: number, stacks: boolean): string {
  const aliases = Array.from({ length: count }, (_, at) => `b${at}`);
  const newest = `first: ${MOST_OF_ONE}, orderBy: { field: CREATED_AT, direction: DESC }`;
  return `
  query ($owner: String!, $name: String!, ${aliases.map((alias) => `$${alias}: String!`).join(', ')}) {
    viewer { login }
    repository(owner: $owner, name: $name) {
      ${aliases.map((alias) => `${alias}: pullRequests(headRefName: $${alias}, ${newest}) { nodes { ...pull } }`).join('\n')}
    }
  }
  fragment pull on PullRequest {
    number title url state isDraft isCrossRepository headRefOid closedAt reviewDecision mergeable
    additions deletions baseRefName
    author { login }
    ${stacks ? STACK : ''}
    commits(last: 1) { nodes { commit { statusCheckRollup { state } } } }
  }`;
}

function pullsIn(data: Reply, wanted: string[]): Pulls {
  const viewer = textIn(objectIn(data['viewer'])['login'])?.toLowerCase();
  const repository = objectIn(data['repository']);
  const found = wanted.flatMap((branch, at): [string, BranchPull][] => {
    const newest = nodesIn(repository[`b${at}`]).find((pull) => pull['isCrossRepository'] !== true);
    const pull = newest && pullIn(newest, viewer);
    return pull ? [[branch, pull]] : [];
  });
  return Object.fromEntries(found);
}

const REVIEWS: Record<string, BranchPull['review']> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changes',
  REVIEW_REQUIRED: 'waiting',
};
const CHECKS: Record<string, BranchPull['checks']> = {
  SUCCESS: 'passing',
  FAILURE: 'failing',
  ERROR: 'failing',
  PENDING: 'running',
  EXPECTED: 'running',
};

function pullIn(reply: Reply, viewer: string | undefined): BranchPull | null {
  const number = numberIn(reply['number']);
  if (number === null) return null;
  const text = (name: string) => textIn(reply[name]) ?? '';
  const ended = { MERGED: 'merged', CLOSED: 'closed' } as const;
  const state = ended[text('state') as keyof typeof ended] ?? (reply['isDraft'] === true ? 'draft' : 'open');
  const pull: BranchPull = { number, title: text('title'), url: text('url'), state };

  if (/^[0-9a-f]{40,64}$/.test(text('headRefOid'))) pull.head = text('headRefOid');
  if (state === 'merged' || state === 'closed') {
    const closedAt = Date.parse(text('closedAt'));
    if (!Number.isNaN(closedAt)) pull.closedAt = closedAt;
  } else {
    const [review, checks] = [REVIEWS[text('reviewDecision')], CHECKS[checksIn(reply)]];
    if (review) pull.review = review;
    if (checks) pull.checks = checks;
    if (reply['mergeable'] === 'CONFLICTING') pull.conflicts = true;
  }
  const author = textIn(objectIn(reply['author'])['login'])?.toLowerCase();
  if (author !== undefined && author === viewer) pull.mine = true;
  const [additions, deletions] = [numberIn(reply['additions']), numberIn(reply['deletions'])];
  if (additions !== null && deletions !== null) Object.assign(pull, { additions, deletions });
  if (text('baseRefName')) pull.base = text('baseRefName');
  const id = textIn(objectIn(reply['stack'])['id']);
  const position = numberIn(objectIn(reply['stackEntry'])['position']) ?? 0;
  if (id !== null && position > 0) pull.stack = { id, position };
  return pull;
}

/** Leaves out merged and closed ones whose branch has become something new. */
async function ownPulls(git: GitCheckout, pulls: Pulls): Promise<Pulls> {
  const isClosed = ({ state }: BranchPull) => state === 'merged' || state === 'closed';
  const all = Object.entries(pulls);
  const closed = all
    .filter(([, pull]) => isClosed(pull))
    .map(([branch, { head, closedAt }]) => ({ branch, head, closedAt }));
  const own = new Set(await git.gitStillClosed(closed));
  return Object.fromEntries(all.filter(([branch, pull]) => !isClosed(pull) || own.has(branch)));
}
