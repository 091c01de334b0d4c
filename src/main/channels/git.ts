import type { GitCheckout } from '../../core/core.ts';
import type { Asker } from '../../desktop/channels.ts';
import type { git } from '../../shared/channels/git.ts';
import type { MessageBox } from '../../shared/dialogs.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { commit, commitSession } from '../git/commit.ts';
import { GitDocuments } from '../git/documents.ts';
import { mediaDiff } from '../git/media-diff.ts';
import { resetQuestion, rollbackQuestion } from '../git/questions.ts';
import { Rollbacks } from '../git/rollbacks.ts';
import type { Root } from '../root.ts';
import { isOn, textOf, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function gitHandlers({ desktop, folders, github, native, tasks, media, programs }: Root): Handlers<typeof git> {
  const gitOf = (asker: Asker) => folders.git(asker.folder);
  const documentsOf = async (asker: Asker) =>
    new GitDocuments(native(), await gitOf(asker), media, (path) => desktop.trash(path));
  /** Leaves the request to git in the folder it is about. */
  const pass = <Name extends keyof GitCheckout>(operation: Name) =>
    function (this: Asker, ...args: Parameters<GitCheckout[Name]>) {
      const run = (git: GitCheckout) => (git[operation] as (...args: unknown[]) => unknown)(...args);
      return gitOf(this).then(run) as ReturnType<GitCheckout[Name]>;
    };
  /** Whatever goes to a remote goes there as the GitHub account that fits the repository. */
  const reaching = async <Told>(
    asker: Asker,
    send: (git: GitCheckout, env?: Record<string, string>) => Promise<Outcome<Told>>,
  ): Promise<Outcome<Told>> => {
    const git = await gitOf(asker);
    return github.accounts.reaching(git, (env) => send(git, env));
  };
  const rollbacks = new Rollbacks();
  // The self-test has nobody to answer.
  const confirm = async (question: MessageBox) =>
    process.env['TARVIK_SMOKE'] === '1' || (await desktop.dialogs.message(question)) === 0;
  return {
    async status() {
      const git = await gitOf(this);
      const status = await git.gitStatus();
      // Without them files may have been told as changed that are not. Nobody waits for the answer here.
      void git.gitMissingPrograms().then((missing) => programs.offer(missing), console.warn);
      return status;
    },
    async init() {
      if (folders.isOpen(this.folder) && folders.isOpen(null)) return { ok: false, error: 'No folder is open.' };
      const root = await (await gitOf(this)).gitInit();
      return root ? { ok: true } : { ok: false, error: 'Could not create a repository here.' };
    },
    stage: pass('gitStage'),
    unstage: pass('gitUnstage'),
    discard: pass('gitDiscard'),
    async rollback(paths) {
      const outcome = await (await gitOf(this)).gitRollback(paths);
      if (outcome.ok) rollbacks.keep(textOf(this.folder) ?? '', outcome.replaced);
      return outcome;
    },
    async putBack(replaced) {
      const outcome = await (await gitOf(this)).gitPutBack(replaced);
      if (outcome.ok) rollbacks.forget(textOf(this.folder) ?? '', replaced);
      return outcome;
    },
    rollbacks: () => [...rollbacks.all],
    confirmRollback: (names) => confirm(rollbackQuestion(textsOf(names))),
    confirmReset: (names) => confirm(resetQuestion(textsOf(names))),
    async diff(filePath, staged) {
      return (await documentsOf(this)).diff(filePath, Boolean(staged));
    },
    async commit(
      message: unknown,
      amend: unknown,
      accepted: unknown,
      amended: unknown,
      branch: unknown,
      staged: unknown,
    ) {
      const seen = { accepted: textOf(accepted), amended: textOf(amended), branch: textOf(branch) };
      const meant = { amend: isOn(amend), ...seen, staged: Array.isArray(staged) ? textsOf(staged) : null };
      return commit(native(), await gitOf(this), tasks.stream, textOf(message) ?? '', meant);
    },
    isFromGit: pass('gitIsFromGit'),
    lastCommitMessage: pass('gitLastCommitMessage'),
    branches: pass('gitBranches'),
    checkout: pass('gitCheckout'),
    createBranch: pass('gitCreateBranch'),
    deleteBranch: pass('gitDeleteBranch'),
    restoreBranch: pass('gitRestoreBranch'),
    renameBranch: pass('gitRenameBranch'),
    merge: pass('gitMerge'),
    mergeAbort: pass('gitMergeAbort'),
    rebase: pass('gitRebase'),
    rebaseAbort: pass('gitRebaseAbort'),
    rebaseContinue: pass('gitRebaseContinue'),
    cherryPick: pass('gitCherryPick'),
    revert: pass('gitRevert'),
    rebaseOnto: pass('gitRebaseOnto'),
    rebaseSteps: pass('gitRebaseSteps'),
    rebaseInteractive: pass('gitRebaseInteractive'),
    rebaseSkip: pass('gitRebaseSkip'),
    abortOperation: pass('gitAbortOperation'),
    continueOperation: pass('gitContinueOperation'),
    reset: pass('gitReset'),
    squash: pass('gitSquash'),
    mergeBase: pass('gitMergeBase'),
    revParse: pass('gitRevParse'),
    standing: pass('gitStanding'),
    leftAt: pass('gitLeftAt'),
    movedAlong: pass('gitMovedAlong'),
    subjects: pass('gitSubjects'),
    messages: pass('gitMessages'),
    blame: pass('gitBlame'),
    blameText: pass('gitBlameText'),
    stageContent: pass('gitStageContent'),
    indexEntries: pass('gitIndexEntries'),
    restoreEntries: pass('gitRestoreEntries'),
    fetch(remote: unknown) {
      return reaching(this, (git, env) => git.gitFetch(env, textOf(remote) ?? undefined));
    },
    pull(fetched) {
      return reaching(this, (git, env) => git.gitPull(env, textOf(fetched) ?? undefined));
    },
    push(setUpstream, branch, force: unknown) {
      return reaching(this, (git, env) => git.gitPush(setUpstream, branch, env, isOn(force)));
    },
    canForce: pass('gitCanForce'),
    async stop() {
      const git = await gitOf(this);
      const commits = commitSession(native(), git.gitRoot() ?? '');
      if (tasks.stream.isRunning(commits)) tasks.stream.cancel(commits);
      else await git.gitStop();
    },
    canStop: pass('gitCanStop'),
    stash: pass('gitStash'),
    stashPop: pass('gitStashPop'),
    stashApply: pass('gitStashApply'),
    stashDrop: pass('gitStashDrop'),
    stashList: pass('gitStashList'),
    log: pass('gitLog'),
    firstPush: pass('gitFirstPush'),
    logGraph: pass('gitLogGraph'),
    commitDetail: pass('gitCommitDetail'),
    async commitFileDiff(hash, filePath) {
      return (await documentsOf(this)).commitFileDiff(hash, filePath);
    },
    async mediaDiff(filePath, source) {
      return mediaDiff(native(), await gitOf(this), media, filePath, source);
    },
    async conflict(filePath) {
      return (await documentsOf(this)).conflict(filePath);
    },
    async resolveConflict(filePath, content) {
      return (await documentsOf(this)).resolve(filePath, content);
    },
    async takeSide(filePath, side, seen) {
      return (await documentsOf(this)).takeSide(filePath, side === 'theirs' ? 'theirs' : 'ours', seen);
    },
  };
}
