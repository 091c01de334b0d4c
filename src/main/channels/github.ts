import type { Asker } from '../../desktop/channels.ts';
import type { github as declared } from '../../shared/channels/github.ts';
import type { Root } from '../root.ts';
import { absolutePath, isOn, textOf, textsOf } from './arguments.ts';
import type { GitHubRepo, LineComment, ReviewSubmission, Sent } from '../../shared/github.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Handlers } from './handlers.ts';

const idOf = (value: unknown): number | null => (typeof value === 'number' ? value : null);

/** Whatever else an address would take for a step up, or for more than one folder. */
const NAME = /^(?!\.{1,2}$)[\w.-]+$/;
const EVENTS = ['COMMENT', 'APPROVE', 'REQUEST_CHANGES'] as const;

function pullOf(repo: unknown, number: unknown): [GitHubRepo, number] | null {
  const { owner, name } = isRecord(repo) ? repo : {};
  const isNamed = [owner, name].every((part) => typeof part === 'string' && NAME.test(part));
  return isNamed && isCount(number) ? [{ owner, name } as GitHubRepo, number] : null;
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

function lineCommentOf(value: unknown): LineComment | null {
  const { path, line, side, body } = isRecord(value) ? value : {};
  if (typeof path !== 'string' || typeof body !== 'string' || !isCount(line)) return null;
  return { path, line, side: side === 'LEFT' ? 'LEFT' : 'RIGHT', body };
}

function submissionOf(value: unknown): ReviewSubmission | null {
  const { event, body, comments } = isRecord(value) ? value : {};
  const known = EVENTS.find((name) => name === event);
  if (!known || typeof body !== 'string' || !Array.isArray(comments)) return null;
  const held = comments.map(lineCommentOf);
  return held.includes(null) ? null : { event: known, body, comments: held as LineComment[] };
}

const unnamed = { ok: false, error: 'That names no pull request on GitHub.', refused: true } as const;
const unsaid: Sent = { ok: false, error: 'That is nothing that can be sent to GitHub.', refused: true };

export function githubHandlers({ desktop, folders, github, native }: Root): Handlers<typeof declared> {
  const gitOf = (asker: Asker) => folders.git(asker.folder);
  const { accounts, signIn, pullRequests, branchPulls, reviews } = github;
  return {
    async state() {
      return { ...(await accounts.state(await gitOf(this))), deviceFlow: signIn.isPossible };
    },
    async beginSignIn() {
      const begun = await signIn.begin();
      if ('error' in begun) return begun;
      // The page shows the code too.
      await desktop.clipboard.writeText(begun.userCode).catch(() => {});
      void desktop.openLink(begun.verificationUri);
      return begun;
    },
    completeSignIn: () => signIn.complete(),
    cancelSignIn: () => signIn.cancel(),
    async addToken(token: unknown) {
      const given = textOf(token)?.trim();
      return given ? accounts.adopt(given) : { ok: false, error: 'Paste a token first.' };
    },
    async signOut(accountId: unknown) {
      const id = idOf(accountId);
      if (id !== null) await accounts.signOut(id);
    },
    async pin(accountId: unknown) {
      await accounts.pin(await gitOf(this), idOf(accountId));
    },
    unlock: () => accounts.unlock(),
    async pullRequests(scope: unknown) {
      return pullRequests.lists(await gitOf(this), scope === 'all' ? 'all' : 'repo');
    },
    async branchPulls(root: unknown, branches: unknown) {
      const path = absolutePath(root);
      if (path === null) return { repo: null, pulls: {}, error: null };
      return branchPulls.of(await native().gitOpen(path), textsOf(branches));
    },
    async pullDetail(repo: unknown, number: unknown) {
      const pull = pullOf(repo, number);
      return pull ? reviews.detail(await gitOf(this), ...pull) : unnamed;
    },
    async comment(repo: unknown, number: unknown, body: unknown) {
      const pull = pullOf(repo, number);
      if (!pull) return unnamed;
      const text = textOf(body);
      return text === null ? unsaid : reviews.comment(await gitOf(this), ...pull, text);
    },
    async reply(repo: unknown, number: unknown, commentId: unknown, body: unknown) {
      const pull = pullOf(repo, number);
      if (!pull) return unnamed;
      const text = textOf(body);
      return text === null || !isCount(commentId) ? unsaid : reviews.reply(await gitOf(this), ...pull, commentId, text);
    },
    async inlineComment(repo: unknown, number: unknown, comment: unknown) {
      const pull = pullOf(repo, number);
      if (!pull) return unnamed;
      const given = lineCommentOf(comment);
      const commitId = textOf(isRecord(comment) ? comment['commitId'] : null);
      return given && commitId ? reviews.inlineComment(await gitOf(this), ...pull, { ...given, commitId }) : unsaid;
    },
    async review(repo: unknown, number: unknown, commitId: unknown, submission: unknown) {
      const pull = pullOf(repo, number);
      if (!pull) return unnamed;
      const [commit, given] = [textOf(commitId), submissionOf(submission)];
      return commit && given ? reviews.review(await gitOf(this), ...pull, commit, given) : unsaid;
    },
    async resolveThread(threadId: unknown, resolved: unknown) {
      const id = textOf(threadId);
      return id === null ? unsaid : reviews.resolveThread(await gitOf(this), id, isOn(resolved));
    },
  };
}
