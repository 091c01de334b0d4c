import type { Outcome } from './outcome.ts';

export type GitHubRepo = { owner: string; name: string };
/** One that belongs to a checkout, with the remote by which it was found. */
export type RemoteRepo = GitHubRepo & { remote: string };
export type GitHubPerson = { login: string; avatarUrl: string };

export type GitHubAccount = {
  id: number;
  login: string;
  name: string | null;
  avatarUrl: string;
  emails: string[];
  scopes: string[];
};
export type ProjectAccount = {
  root: string;
  email: string | null;
  accountId: number | null;
  source: 'pinned' | 'email' | 'none';
  stalePin: boolean;
};
export type GitHubState = {
  accounts: GitHubAccount[];
  /** Names of those whose tokens lie in a keyring that was not opened. */
  locked: string[];
  project: ProjectAccount | null;
  deviceFlow: boolean;
  persistent: boolean;
};
export type SignInStart = { userCode: string; verificationUri: string; expiresAt: number } | { error: string };
export type SignInResult = Outcome<{ account: GitHubAccount }> & { cancelled?: true };

type Verdict = 'approved' | 'changes_requested' | 'commented' | 'dismissed' | 'pending';
type CheckState = 'success' | 'failure' | 'pending';
type Mergeable = 'mergeable' | 'conflicting' | 'unknown';
type ReviewDecision = 'approved' | 'changes_requested' | 'review_required';

type PullLabel = { name: string; color: string };
export type PullReviewer = { login: string; avatarUrl: string; state: Verdict | 'requested'; team: boolean };
export type PullRequest = {
  id: string;
  number: number;
  title: string;
  url: string;
  repo: string;
  author: GitHubPerson | null;
  draft: boolean;
  createdAt: string;
  updatedAt: string;
  headRefName: string;
  baseRefName: string;
  crossRepository: boolean;
  additions: number;
  deletions: number;
  changedFiles: number;
  comments: number;
  reviewDecision: ReviewDecision | null;
  checks: CheckState | null;
  mergeable: Mergeable;
  labels: PullLabel[];
  reviewers: PullReviewer[];
};
export type PullRequestLists = {
  login: string | null;
  repo: RemoteRepo | null;
  scope: 'repo' | 'all';
  reviewRequested: PullRequest[];
  reviewed: PullRequest[];
  authored: PullRequest[];
  teamsHidden: boolean;
  /** 0: GitHub answered nothing, and `error` says why. */
  fetchedAt: number;
  error: string | null;
};

/** The newest pull request that a branch has been in. */
export type BranchPull = {
  number: number;
  title: string;
  url: string;
  state: 'open' | 'draft' | 'merged' | 'closed';
  head?: string;
  closedAt?: number;
  review?: 'approved' | 'changes' | 'waiting';
  checks?: 'passing' | 'failing' | 'running';
  mine?: true;
  additions?: number;
  deletions?: number;
  base?: string;
  conflicts?: true;
  stack?: { id: string; position: number };
};
export type BranchPulls = { repo: GitHubRepo | null; pulls: Record<string, BranchPull>; error: string | null };

export type PullComment = {
  id: string;
  databaseId: number;
  author: GitHubPerson | null;
  body: string;
  createdAt: string;
  url: string;
  viewerDidAuthor: boolean;
};
export type PullThread = {
  id: string;
  path: string;
  line: number | null;
  startLine: number | null;
  side: 'LEFT' | 'RIGHT';
  resolved: boolean;
  outdated: boolean;
  diffHunk: string;
  viewerCanResolve: boolean;
  comments: PullComment[];
};
export type PullReview = {
  id: string;
  author: GitHubPerson | null;
  state: Verdict;
  body: string;
  submittedAt: string;
  url: string;
};
export type PullCheck = { name: string; state: CheckState | null; url: string };
export type PullFile = {
  path: string;
  previousPath: string | null;
  status: 'added' | 'removed' | 'modified' | 'renamed' | 'copied' | 'changed';
  additions: number;
  deletions: number;
  patch: string | null;
  /** Of its content: where there is no patch, only this tells that it has changed. */
  sha: string;
};
export type PullDetail = Omit<PullRequest, 'repo' | 'comments'> & {
  repo: GitHubRepo;
  body: string;
  state: 'open' | 'closed' | 'merged';
  headSha: string;
  baseSha: string;
  checkRuns: PullCheck[];
  comments: PullComment[];
  reviews: PullReview[];
  threads: PullThread[];
  files: PullFile[];
  viewerLogin: string | null;
  viewerDidAuthor: boolean;
  truncated: boolean;
  /** How much was said before all these. */
  unlisted: number;
  fetchedAt: number;
};

/** What GitHub calls it, or that it has certainly not taken it: any other failure leaves that open. */
export type Sent = Outcome<{ id?: string; refused?: true }>;
export type LineComment = { path: string; line: number; side: 'LEFT' | 'RIGHT'; body: string };
export type InlineComment = LineComment & { commitId: string };
export type ReviewSubmission = {
  event: 'COMMENT' | 'APPROVE' | 'REQUEST_CHANGES';
  body: string;
  comments: LineComment[];
};
