import type { git } from '../../shared/channels/git.ts';
import { commit } from '../git/commit.ts';
import { GitDocuments } from '../git/documents.ts';
import { mediaDiff } from '../git/media-diff.ts';
import { rollbackQuestion } from '../git/rollback-question.ts';
import type { Root } from '../root.ts';
import { isOn, textOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function gitHandlers({ desktop, native, workspace, folder, tasks, media }: Root): Handlers<typeof git> {
  const documents = new GitDocuments(native);
  return {
    status: () => native().gitStatus(),
    init: async () => {
      if (!workspace.rootPath) return { ok: false, error: 'No folder is open.' };
      const root = await native().gitInit(workspace.rootPath);
      return root ? { ok: true } : { ok: false, error: 'Could not create a repository here.' };
    },
    stage: (paths) => native().gitStage(paths),
    unstage: (paths) => native().gitUnstage(paths),
    discard: (paths) => native().gitDiscard(paths),
    rollback: (paths) => native().gitRollback(paths),
    confirmRollback: async (summary, count) =>
      // The self-test has nobody to answer.
      process.env['TARVIK_SMOKE'] === '1' || (await desktop.dialogs.message(rollbackQuestion(summary, count))) === 0,
    diff: (filePath, staged) => documents.diff(filePath, Boolean(staged)),
    commit: (message: unknown, amend: unknown) =>
      commit(native(), tasks.stream, folder.taskPrefix(), textOf(message) ?? '', isOn(amend)),
    lastCommitMessage: () => native().gitLastCommitMessage(),
    branches: () => native().gitBranches(),
    checkout: (ref) => native().gitCheckout(ref),
    createBranch: (name, checkout, startPoint) => native().gitCreateBranch(name, checkout, startPoint),
    deleteBranch: (name, force) => native().gitDeleteBranch(name, force),
    renameBranch: (from, to) => native().gitRenameBranch(from, to),
    merge: (ref) => native().gitMerge(ref),
    mergeAbort: () => native().gitMergeAbort(),
    rebase: (ref) => native().gitRebase(ref),
    rebaseAbort: () => native().gitRebaseAbort(),
    rebaseContinue: () => native().gitRebaseContinue(),
    cherryPick: (hash) => native().gitCherryPick(hash),
    revert: (hash) => native().gitRevert(hash),
    rebaseOnto: (newBase, upstream, branch) => native().gitRebaseOnto(newBase, upstream, branch),
    rebaseInteractive: (base, todo) => native().gitRebaseInteractive(base, todo),
    rebaseSkip: () => native().gitRebaseSkip(),
    abortOperation: () => native().gitAbortOperation(),
    continueOperation: () => native().gitContinueOperation(),
    reset: (mode, ref) => native().gitReset(mode, ref),
    squash: (baseRef, message) => native().gitSquash(baseRef, message),
    mergeBase: (a, b) => native().gitMergeBase(a, b),
    revParse: (ref) => native().gitRevParse(ref),
    subjects: (range) => native().gitSubjects(range),
    blame: (filePath) => native().gitBlame(filePath),
    blameText: (filePath, revision, contents) => native().gitBlameText(filePath, revision, contents),
    stageContent: (filePath, content, expected) => native().gitStageContent(filePath, content, expected),
    fetch: () => native().gitFetch(),
    pull: () => native().gitPull(),
    push: (setUpstream, branch, force: unknown) => native().gitPush(setUpstream, branch, undefined, isOn(force)),
    stash: (message) => native().gitStash(message),
    stashPop: () => native().gitStashPop(),
    stashApply: (index) => native().gitStashApply(index),
    stashDrop: (index) => native().gitStashDrop(index),
    stashList: () => native().gitStashList(),
    log: (limit, ref) => native().gitLog(limit, ref),
    firstPush: (limit) => native().gitFirstPush(limit),
    logGraph: (limit, ref) => native().gitLogGraph(limit, ref),
    commitDetail: (hash) => native().gitCommitDetail(hash),
    commitFileDiff: (hash, filePath) => documents.commitFileDiff(hash, filePath),
    mediaDiff: (filePath, source) => mediaDiff(native(), media, filePath, source),
    conflict: (filePath) => documents.conflict(filePath),
    resolveConflict: (filePath, content) => documents.resolve(filePath, content),
  };
}
