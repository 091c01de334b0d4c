import type {
  BranchPulls,
  GitHubRepo,
  GitHubState,
  InlineComment,
  PullDetail,
  PullRequestLists,
  ReviewSubmission,
  Sent,
  SignInResult,
  SignInStart,
} from '../github.ts';
import type { Outcome } from '../outcome.ts';
import { event, message, request } from './kinds.ts';

export const github = {
  state: request<() => GitHubState>('github:state'),
  /** Somebody has signed in or out in another window. */
  onAccounts: event<() => void>('github:accounts'),
  beginSignIn: request<() => SignInStart>('github:beginSignIn'),
  completeSignIn: request<() => SignInResult>('github:completeSignIn'),
  cancelSignIn: message<() => void>('github:cancelSignIn'),
  addToken: request<(token: string) => SignInResult>('github:addToken'),
  signOut: request<(accountId: number) => void>('github:signOut'),
  pin: request<(accountId: number | null) => void>('github:pin'),
  /** Asks for the keyring once more, after somebody has declined to open it. */
  unlock: request<() => void>('github:unlock'),
  pullRequests: request<(scope: 'repo' | 'all') => PullRequestLists>('github:pullRequests'),
  branchPulls: request<(root: string, branches: string[]) => BranchPulls>('github:branchPulls'),
  pullDetail: request<(repo: GitHubRepo, number: number) => Outcome<{ detail: PullDetail }>>('github:pullDetail'),
  comment: request<(repo: GitHubRepo, number: number, body: string) => Sent>('github:comment'),
  reply: request<(repo: GitHubRepo, number: number, commentId: number, body: string) => Sent>('github:reply'),
  inlineComment: request<(repo: GitHubRepo, number: number, comment: InlineComment) => Sent>('github:inlineComment'),
  review:
    request<(repo: GitHubRepo, number: number, commitId: string, submission: ReviewSubmission) => Sent>(
      'github:review',
    ),
  resolveThread: request<(threadId: string, resolved: boolean) => Outcome>('github:resolveThread'),
};
