import type { github } from '../../shared/channels/github.ts';
import type { PullRequestLists } from '../../shared/github.ts';
import type { Root } from '../root.ts';
import { textsOf } from './arguments.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

const NO_PULL_REQUESTS: PullRequestLists = {
  login: null,
  repo: null,
  scope: 'repo',
  reviewRequested: [],
  reviewed: [],
  authored: [],
  teamsHidden: false,
  fetchedAt: 0,
  error: null,
};

export function githubHandlers({ branchPulls }: Root): Handlers<typeof github> {
  return {
    state: notYet({ accounts: [], project: null, deviceFlow: false, persistent: false }),
    beginSignIn: notYet({ error: 'This version of Tarvik cannot sign in to GitHub yet.' }),
    completeSignIn: cannotYet('sign in to GitHub'),
    cancelSignIn: notYet(undefined),
    addToken: cannotYet('sign in to GitHub'),
    signOut: notYet(undefined),
    pin: notYet(undefined),
    pullRequests: notYet(NO_PULL_REQUESTS),
    branchPulls: (_, branches: unknown) => branchPulls.of(textsOf(branches)),
    pullDetail: cannotYet('read pull requests'),
    comment: cannotYet('comment on pull requests'),
    reply: cannotYet('comment on pull requests'),
    inlineComment: cannotYet('comment on pull requests'),
    review: cannotYet('review pull requests'),
    resolveThread: cannotYet('review pull requests'),
  };
}
