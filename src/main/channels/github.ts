import type { Asker } from '../../desktop/channels.ts';
import type { github as declared } from '../../shared/channels/github.ts';
import type { Root } from '../root.ts';
import { absolutePath, textOf, textsOf } from './arguments.ts';
import { cannotYet, type Handlers } from './handlers.ts';

const idOf = (value: unknown): number | null => (typeof value === 'number' ? value : null);

export function githubHandlers({ desktop, folders, github, native }: Root): Handlers<typeof declared> {
  const gitOf = (asker: Asker) => folders.git(asker.folder);
  const { accounts, signIn, pullRequests, branchPulls } = github;
  return {
    async state() {
      return { ...(await accounts.state(await gitOf(this))), deviceFlow: signIn.isPossible };
    },
    async beginSignIn() {
      const begun = await signIn.begin();
      if ('error' in begun) return begun;
      // The page shows the code too.
      await desktop.clipboard.writeText(begun.userCode).catch(() => {});
      desktop.openLink(begun.verificationUri);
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
    pullDetail: cannotYet('read pull requests'),
    comment: cannotYet('comment on pull requests'),
    reply: cannotYet('comment on pull requests'),
    inlineComment: cannotYet('comment on pull requests'),
    review: cannotYet('review pull requests'),
    resolveThread: cannotYet('review pull requests'),
  };
}
