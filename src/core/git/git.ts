import type { Outcome } from '../../shared/outcome.ts';
import { BadArgument } from './arguments.ts';
import { blame, blameText } from './blame.ts';
import { createBranch, deleteBranch, renameBranch, restoreBranch } from './branch-changes.ts';
import { listBranches } from './branches.ts';
import { checkout } from './checkout.ts';
import { stillClosed } from './closed-branches.ts';
import { commitDetail } from './commit-detail.ts';
import { abortOperation, continueOperation, end, rebaseSkip } from './continue-or-abort.ts';
import type { GitOperations } from './contract.ts';
import { fetch } from './fetch.ts';
import { conflictStages, fileAtCommit, showFile, storedFile, storedHash } from './file-versions.ts';
import { isFromGit } from './from-git.ts';
import { leftAt, standing } from './head-log.ts';
import { commitEmail, remoteAddresses } from './identity.ts';
import { indexEntries, restoreEntries } from './index-entries.ts';
import { initRepository } from './init.ts';
import { logGraph } from './log-graph.ts';
import { firstPush, log } from './log.ts';
import { madeCommit } from './made-commit.ts';
import { merge } from './merge.ts';
import type { OpenFolder } from './open-folder.ts';
import { cherryPick, revert } from './pick.ts';
import { overlooked } from './overlooked.ts';
import { movedAlong } from './moved-along.ts';
import { needShown } from './need-shown.ts';
import { pull } from './pull.ts';
import { canForce, push } from './push.ts';
import { rebase, rebaseInteractive, rebaseOnto, rebaseSteps } from './rebase.ts';
import { refusals } from './refusals.ts';
import { commitVariables, missingPrograms, needPrograms } from './repository-programs.ts';
import { type Repository, whyRefused } from './repository.ts';
import { reset } from './reset.ts';
import { lastCommitMessage, mergeBase, messages, revParse, subjects } from './revisions.ts';
import { discard, rollback } from './rollback.ts';
import { squash } from './squash.ts';
import { stageContent } from './stage-content.ts';
import { stage } from './stage.ts';
import { stash, stashApply, stashDrop, stashList, stashPop } from './stash.ts';
import { NO_REPOSITORY, readStatus } from './status.ts';
import { takeSide } from './take-side.ts';
import { unverifiedBy } from './unverified.ts';
import { unstage } from './unstage.ts';
import { putBackFiles } from './working-files.ts';

type Operation<Arguments extends unknown[], Result> = (
  repository: Repository,
  ...args: Arguments
) => Promise<Outcome<Result>>;

export function gitIn(opened: OpenFolder): GitOperations {
  /** A question; `nothing` answers it where there is no repository, or nothing of that name. */
  function reads<Arguments extends unknown[], Answer>(
    nothing: Answer,
    operation: (repository: Repository, ...args: Arguments) => Promise<Answer>,
  ) {
    return async (...args: Arguments): Promise<Answer> => {
      if (!opened.repository) return nothing;
      try {
        return await operation(opened.repository, ...args);
      } catch (error) {
        if (error instanceof BadArgument) return nothing;
        throw error;
      }
    };
  }

  /** An operation whose refusal is an answer. */
  function acts<Arguments extends unknown[], Result>(operation: Operation<Arguments, Result>) {
    return async (...args: Arguments): Promise<Outcome<Result>> => {
      const { repository } = opened;
      if (!repository) return { ok: false, error: 'This folder is not a git repository.' } as Outcome<Result>;
      // Whoever asks has not seen it yet.
      if (!repository.exists)
        return { ok: false, error: 'Somebody has moved or removed this checkout.' } as Outcome<Result>;
      return refusals(() => operation(repository, ...args));
    };
  }

  /** One that changes files or the index, and therefore waits for those before it. */
  function changes<Arguments extends unknown[], Result>(operation: Operation<Arguments, Result>) {
    return acts<Arguments, Result>((repository, ...args) =>
      repository.turns.next(() => operation(repository, ...args)),
    );
  }

  /** One for which git passes files through the filters that the settings name. */
  function writes<Arguments extends unknown[], Result>(operation: Operation<Arguments, Result>) {
    return changes<Arguments, Result>(async (repository, ...args) => {
      await needPrograms(repository);
      return operation(repository, ...args);
    });
  }

  return {
    gitRoot: () => opened.repository?.root ?? null,
    gitInit: () => initRepository(opened),

    gitStatus: async () => {
      if (opened.folder === null) return null;
      const repository = await opened.current();
      if (repository) return readStatus(repository);
      const refused = await whyRefused(opened.folder);
      return refused === null ? NO_REPOSITORY : { ...NO_REPOSITORY, refused };
    },
    gitMissingPrograms: reads([], missingPrograms),
    gitCommitVariables: acts(commitVariables),
    gitNeedShown: acts(needShown),
    gitBranches: reads([], listBranches),
    gitMadeCommit: reads(null, madeCommit),
    gitStanding: reads({ branch: 'HEAD', head: null, last: '', same: 0 }, standing),
    gitLeftAt: reads(null, leftAt),
    gitMovedAlong: reads([], movedAlong),
    gitLastCommitMessage: reads('', lastCommitMessage),
    gitRevParse: reads(null, revParse),
    gitMergeBase: reads(null, mergeBase),
    gitSubjects: reads([], subjects),
    gitMessages: reads([], messages),
    gitLog: reads([], log),
    gitFirstPush: reads([], firstPush),
    gitLogGraph: reads([], logGraph),
    gitRebaseSteps: reads({ steps: [], merges: 0 }, rebaseSteps),
    gitCommitDetail: reads(null, commitDetail),
    gitBlame: reads([], blame),
    gitBlameText: reads([], blameText),
    gitShowFile: reads(null, showFile),
    gitStoredFile: reads(null, storedFile),
    gitStoredHash: reads(null, storedHash),
    gitIsFromGit: reads(false, isFromGit),
    gitFileAtCommit: reads({ before: '', after: '' }, fileAtCommit),
    gitConflictStages: reads({ base: null, ours: null, theirs: null, versions: [] }, conflictStages),
    gitRemoteAddresses: reads([], remoteAddresses),
    gitUnverifiedBy: reads([], unverifiedBy),
    gitEmail: reads(null, commitEmail),
    gitStillClosed: reads([], stillClosed),
    gitCanForce: reads(false, canForce),
    gitStashList: reads([], stashList),
    gitOverlooked: reads(null, overlooked),
    gitIndexEntries: reads([], indexEntries),

    gitStage: writes(stage),
    gitUnstage: changes(unstage),
    gitDiscard: writes(discard),
    gitRollback: writes(rollback),
    gitPutBack: changes(putBackFiles),
    gitStageContent: changes(stageContent),
    gitRestoreEntries: changes(restoreEntries),
    gitTakeSide: writes(takeSide),
    gitStash: writes(stash),
    gitStashPop: writes(stashPop),
    gitStashApply: writes(stashApply),
    gitStashDrop: changes(stashDrop),

    gitCheckout: writes(checkout),
    gitCreateBranch: writes(createBranch),
    gitDeleteBranch: changes(deleteBranch),
    gitRestoreBranch: changes(restoreBranch),
    gitRenameBranch: changes(renameBranch),
    gitMerge: writes(merge),
    gitRebase: writes(rebase),
    gitRebaseOnto: writes(rebaseOnto),
    gitRebaseInteractive: writes(rebaseInteractive),
    gitCherryPick: writes(cherryPick),
    gitRevert: writes(revert),
    gitReset: writes(reset),
    gitSquash: changes(squash),
    gitContinueOperation: writes(continueOperation),
    gitAbortOperation: writes(abortOperation),
    gitRebaseSkip: writes(rebaseSkip),
    gitMergeAbort: writes(end('merge', '--abort')),
    gitRebaseAbort: writes(end('rebase', '--abort')),
    gitRebaseContinue: writes(end('rebase', '--continue')),

    // They can wait long for a network: no one stands behind them.
    gitFetch: acts(fetch),
    gitPush: acts(push),
    gitPull: acts(pull),
    gitStop: async () => opened.repository?.stop(),
    gitCanStop: async () => (await opened.repository?.canStop()) ?? false,
  };
}
