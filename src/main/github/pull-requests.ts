import type { GitCheckout } from '../../core/core.ts';
import type { PullRequest, PullRequestLists, PullReview, PullReviewer } from '../../shared/github.ts';
import type { GitHubAccounts } from './accounts.ts';
import { complaintOf, type GitHubApi, Unreachable } from './github-api.ts';
import { nodesIn, numberIn, objectIn, personIn, type Reply, textIn } from './reply.ts';
import { gitHubRepoOf } from './repository.ts';

type Lists = Pick<PullRequestLists, 'reviewRequested' | 'reviewed' | 'authored'>;

const NONE: Lists = { reviewRequested: [], reviewed: [], authored: [] };
const MOST = 30;
/** Any of them lets a token see a team. */
const TEAM_SCOPES = ['read:org', 'write:org', 'admin:org'];

export const mayReadTeams = (scopes: readonly string[]): boolean => TEAM_SCOPES.some((scope) => scopes.includes(scope));

/** The open pull requests that concern whoever is signed in. */
export class PullRequests {
  constructor(
    private api: GitHubApi,
    private accounts: GitHubAccounts,
  ) {}

  async lists(git: GitCheckout, asked: 'repo' | 'all'): Promise<PullRequestLists> {
    const [held, repo] = await Promise.all([this.accounts.heldFor(git), gitHubRepoOf(git)]);
    const scope = repo ? asked : 'all';
    const empty = {
      login: held?.account.login ?? null,
      repo,
      scope,
      ...NONE,
      teamsHidden: false,
      error: null,
    } as const;
    if (!held) return { ...empty, fetchedAt: Date.now() };
    const failed = (error: string) => ({ ...empty, fetchedAt: 0, error });

    const { login, scopes } = held.account;
    const teams = mayReadTeams(scopes);
    const place = repo && scope === 'repo' ? ` repo:${repo.owner}/${repo.name}` : '';
    const open = `is:pr is:open archived:false${place} sort:updated-desc`;
    try {
      const reply = await this.api.query(held.token, listsQuery(teams), {
        reviewRequested: `${open} review-requested:@me`,
        reviewed: `${open} reviewed-by:@me -author:@me`,
        authored: `${open} author:@me`,
      });
      if (reply.status === 401) return failed(`GitHub no longer accepts the sign-in for ${login}. Sign in again.`);
      // An organisation may hide its repositories from this sign-in, and say so beside all the others.
      const error = complaintOf(reply, login);
      const data = reply.body['data'];
      if (!data) return failed(error ?? `GitHub answered ${reply.status}.`);
      return { ...empty, ...listsIn(objectIn(data)), teamsHidden: !teams, fetchedAt: Date.now(), error };
    } catch (error) {
      if (error instanceof Unreachable) return failed(error.message);
      throw error;
    }
  }
}

const search = (name: string) =>
  `${name}: search(query: $${name}, type: ISSUE, first: ${MOST}) { nodes { ... on PullRequest { ...row } } }`;

const listsQuery = (teams: boolean) => `
  query ($reviewRequested: String!, $reviewed: String!, $authored: String!) {
    ${['reviewRequested', 'reviewed', 'authored'].map(search).join('\n')}
  }
  fragment row on PullRequest {
    ${pullFields(teams, 6)}
    comments { totalCount }
  }`;

/** What `pullRequestIn` reads. A user's picture and a team's differ in type, and need names of their own. */
export const pullFields = (teams: boolean, labels: number) => `
    id number title url isDraft createdAt updatedAt
    repository { nameWithOwner }
    author { login avatarUrl(size: 48) }
    headRefName baseRefName isCrossRepository
    additions deletions changedFiles
    reviewDecision mergeable
    labels(first: ${labels}) { nodes { name color } }
    reviewRequests(first: 10) { nodes { requestedReviewer {
      ... on User { login avatarUrl(size: 48) }
      ${teams ? '... on Team { name teamAvatarUrl: avatarUrl(size: 48) }' : ''}
    } } }
    latestReviews(first: 10) { nodes { state author { login avatarUrl(size: 48) } } }
    commits(last: 1) { nodes { commit { statusCheckRollup { state } } } }`;

function listsIn(data: Reply): Lists {
  const rows = (name: keyof Lists) => nodesIn(data[name]).flatMap((node) => pullRequestIn(node) ?? []);
  const reviewRequested = rows('reviewRequested');
  const waiting = new Set(reviewRequested.map(({ id }) => id));
  return {
    reviewRequested,
    reviewed: rows('reviewed').filter(({ id }) => !waiting.has(id)),
    authored: rows('authored'),
  };
}

export const CHECKS: Record<string, PullRequest['checks']> = {
  SUCCESS: 'success',
  FAILURE: 'failure',
  ERROR: 'failure',
  PENDING: 'pending',
  EXPECTED: 'pending',
};
const DECISIONS: Record<string, PullRequest['reviewDecision']> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changes_requested',
  REVIEW_REQUIRED: 'review_required',
};
export const VERDICTS: Record<string, PullReview['state']> = {
  APPROVED: 'approved',
  CHANGES_REQUESTED: 'changes_requested',
  DISMISSED: 'dismissed',
  PENDING: 'pending',
};
const MERGEABLE: Record<string, PullRequest['mergeable']> = { MERGEABLE: 'mergeable', CONFLICTING: 'conflicting' };

/** The state that the checks of the newest commit add up to. */
export const checksIn = (pull: Reply): string =>
  String(objectIn(objectIn(nodesIn(pull['commits'])[0]?.['commit'])['statusCheckRollup'])['state']);

export function pullRequestIn(node: Reply): PullRequest | null {
  const [id, number] = [textIn(node['id']), numberIn(node['number'])];
  // One that the token may not see comes as an empty object.
  if (id === null || number === null) return null;
  const text = (name: string) => textIn(node[name]) ?? '';
  const count = (name: string) => numberIn(node[name]) ?? 0;
  const author = personIn(node['author']);
  return {
    id,
    number,
    title: text('title'),
    url: text('url'),
    repo: textIn(objectIn(node['repository'])['nameWithOwner']) ?? '',
    author,
    draft: node['isDraft'] === true,
    createdAt: text('createdAt'),
    updatedAt: text('updatedAt'),
    headRefName: text('headRefName'),
    baseRefName: text('baseRefName'),
    crossRepository: node['isCrossRepository'] === true,
    additions: count('additions'),
    deletions: count('deletions'),
    changedFiles: count('changedFiles'),
    comments: numberIn(objectIn(node['comments'])['totalCount']) ?? 0,
    reviewDecision: DECISIONS[text('reviewDecision')] ?? null,
    checks: CHECKS[checksIn(node)] ?? null,
    mergeable: MERGEABLE[text('mergeable')] ?? 'unknown',
    labels: nodesIn(node['labels']).map(({ name, color }) => ({
      name: textIn(name) ?? '',
      color: textIn(color) ?? '888888',
    })),
    reviewers: reviewersIn(node, author?.login),
  };
}

/** Whoever was asked, also once more after a review, and then whoever else has reviewed. */
function reviewersIn(node: Reply, author: string | undefined): PullReviewer[] {
  const found = new Map<string, PullReviewer>();
  const add = (reviewer: PullReviewer) => {
    if (!found.has(reviewer.login)) found.set(reviewer.login, reviewer);
  };
  for (const { requestedReviewer } of nodesIn(node['reviewRequests'])) {
    const { login, name, avatarUrl, teamAvatarUrl } = objectIn(requestedReviewer);
    const called = textIn(login) ?? textIn(name);
    const picture = textIn(avatarUrl) ?? textIn(teamAvatarUrl) ?? '';
    if (called) add({ login: called, avatarUrl: picture, state: 'requested', team: textIn(login) === null });
  }
  for (const review of nodesIn(node['latestReviews'])) {
    const person = personIn(review['author']);
    if (!person || person.login === author) continue;
    add({ ...person, state: VERDICTS[textIn(review['state']) ?? ''] ?? 'commented', team: false });
  }
  return [...found.values()];
}
