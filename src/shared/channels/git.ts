import type { ConflictDocument, DiffDocument, MediaChange, WholeConflict } from '../diffs.ts';
import type {
  BlameLine,
  BranchInfo,
  CommitDetail,
  DeletedBranch,
  GitStatus,
  IndexEntry,
  KeptRollback,
  LogCommit,
  Made,
  Moving,
  Replayed,
  ReplacedFile,
  ResetMode,
  Standing,
  StashEntry,
} from '../git.ts';
import type { Outcome } from '../outcome.ts';
import { request } from './kinds.ts';

type Ref = string;
type Told = Outcome<{ output: string }>;
/** Done, but a hook failed after it, or commits stay behind on no branch. */
type Switched = Outcome<{ warning?: string }>;

export const git = {
  status: request<() => GitStatus | null>('git:status'),
  init: request<() => Outcome>('git:init'),
  stage: request<(paths: string[]) => Outcome>('git:stage'),
  unstage: request<(paths: string[]) => Outcome>('git:unstage'),
  discard: request<(paths: string[]) => Outcome>('git:discard'),
  /** It answers with what it wrote over, for `putBack`. */
  rollback: request<(paths: string[]) => Outcome<{ replaced: ReplacedFile[] }>>('git:rollback'),
  /** Refused when one of the files is no longer as it was left. */
  putBack: request<(replaced: ReplacedFile[]) => Outcome>('git:putBack'),
  /** What was rolled back since Tarvik started and has not come back, the oldest first. */
  rollbacks: request<() => KeptRollback[]>('git:rollbacks'),
  confirmRollback: request<(names: string[]) => boolean>('git:confirmRollback'),
  /** Asks before a reset that throws these changes away. */
  confirmReset: request<(names: string[]) => boolean>('git:confirmReset'),
  diff: request<(filePath: string, staged: boolean) => DiffDocument | null>('git:diff'),
  /**
   * `accepted` is what a refusal has said before of a commit that ends a merge or the like, `amended` the commit that is
   * to be amended, and no other; `branch` and `staged` are what was shown, and it is refused where there is more.
   */
  commit:
    request<
      (
        message: string,
        amend?: boolean,
        accepted?: string,
        amended?: string,
        branch?: string,
        staged?: string[],
      ) => Outcome<{ output: string } & Made>
    >('git:commit'),
  /** Whether a file holds what git put there, while git has what was saved there before. */
  isFromGit: request<(path: string, saved: string) => boolean>('git:isFromGit'),
  lastCommitMessage: request<() => string>('git:lastCommitMessage'),
  branches: request<() => BranchInfo[]>('git:branches'),
  checkout: request<(ref: Ref) => Switched>('git:checkout'),
  createBranch:
    request<(name: string, checkout: boolean, startPoint?: Ref | null, shown?: string) => Switched>('git:createBranch'),
  deleteBranch: request<(name: string, force: boolean) => Outcome<{ deleted: DeletedBranch }>>('git:deleteBranch'),
  restoreBranch: request<(deleted: DeletedBranch) => Outcome>('git:restoreBranch'),
  renameBranch: request<(from: string, to: string) => Outcome>('git:renameBranch'),
  /** What puts the branch elsewhere takes the one that was `shown`, and is refused where another is checked out. */
  merge: request<(ref: Ref, shown?: string) => Outcome>('git:merge'),
  mergeAbort: request<() => Outcome>('git:mergeAbort'),
  rebase: request<(ref: Ref, shown?: string) => Outcome>('git:rebase'),
  rebaseAbort: request<() => Outcome>('git:rebaseAbort'),
  rebaseContinue: request<() => Outcome>('git:rebaseContinue'),
  cherryPick: request<(hash: string, shown?: string) => Outcome>('git:cherryPick'),
  revert: request<(hash: string, shown?: string) => Outcome>('git:revert'),
  rebaseOnto:
    request<(newBase: Ref, upstream: Ref, branch?: string | null, shown?: string) => Outcome>('git:rebaseOnto'),
  rebaseSteps: request<(base: Ref) => Replayed>('git:rebaseSteps'),
  /** Refused where the branch no longer stands at `from`. */
  rebaseInteractive:
    request<(base: Ref, todo: string, from?: string, shown?: string) => Outcome>('git:rebaseInteractive'),
  rebaseSkip: request<(force?: boolean, shown?: string) => Outcome>('git:rebaseSkip'),
  /** Without force it refuses to throw away what is no part of the operation that was `shown`. */
  abortOperation: request<(force?: boolean, shown?: string) => Outcome>('git:abortOperation'),
  /** Refused where conflict markers or merged files would be overlooked, until that very text is `accepted`. */
  continueOperation: request<(accepted?: string, shown?: string) => Outcome>('git:continueOperation'),
  /**
   * A hard one answers with what it threw away that no commit holds, for `stashApply`; '' when there was none. Refused
   * where the branch no longer stands at `from`.
   */
  reset:
    request<(mode: ResetMode, ref: Ref, from?: string, shown?: string) => Outcome<{ discarded?: string }>>('git:reset'),
  squash: request<(baseRef: Ref, message: string, shown?: string) => Outcome>('git:squash'),
  mergeBase: request<(a: Ref, b: Ref) => string | null>('git:mergeBase'),
  revParse: request<(ref: Ref) => string | null>('git:revParse'),
  /** Where HEAD stands, for `leftAt`: ask before an operation begins. */
  standing: request<() => Standing>('git:standing'),
  /** Where an operation that has ended left the branch, whatever was done since; null: that is not known. */
  leftAt: request<(operation: Moving, begun: Standing) => string | null>('git:leftAt'),
  /** The branches below its own that a rebase between these commits took along. */
  movedAlong: request<(head: string, left: string) => string[]>('git:movedAlong'),
  subjects: request<(range: string) => string[]>('git:subjects'),
  messages: request<(range: string) => string[]>('git:messages'),
  blame: request<(filePath: string) => BlameLine[]>('git:blame'),
  blameText:
    request<(filePath: string, revision: string | null, contents: string | null) => BlameLine[]>('git:blameText'),
  stageContent: request<(filePath: string, content: string, expected: string | null) => Outcome>('git:stageContent'),
  indexEntries: request<(paths: string[]) => IndexEntry[]>('git:indexEntries'),
  /** Refused when the index no longer holds what is expected. */
  restoreEntries: request<(expected: IndexEntry[], entries: IndexEntry[]) => Outcome>('git:restoreEntries'),
  fetch: request<(remote?: string) => Told>('git:fetch'),
  /** With the branch for which the remote was just fetched, it only brings in what came. */
  pull: request<(fetched?: string) => Told>('git:pull'),
  push: request<(setUpstream: boolean, branch: string, force?: boolean) => Told>('git:push'),
  /** Whether a forced push of this branch replaces only what it has taken in, so that it is let through. */
  canForce: request<(branch: string) => boolean>('git:canForce'),
  /** Ends what keeps the operation in progress waiting: a remote, or a hook. */
  stop: request<() => void>('git:stop'),
  /** Whether there is anything of that kind. */
  canStop: request<() => boolean>('git:canStop'),
  stash: request<(message?: string) => Outcome>('git:stash'),
  stashPop: request<() => Outcome>('git:stashPop'),
  stashApply: request<(entry: number | string) => Outcome>('git:stashApply'),
  stashDrop: request<(index: number) => Outcome>('git:stashDrop'),
  stashList: request<() => StashEntry[]>('git:stashList'),
  log: request<(limit: number, ref?: string | null) => LogCommit[]>('git:log'),
  firstPush: request<(limit: number) => LogCommit[]>('git:firstPush'),
  logGraph: request<(limit: number, ref?: Ref | null) => LogCommit[]>('git:logGraph'),
  commitDetail: request<(hash: string) => CommitDetail | null>('git:commitDetail'),
  commitFileDiff: request<(hash: string, filePath: string) => DiffDocument>('git:commitFileDiff'),
  /** `source` is "work", "staged" or a commit. */
  mediaDiff: request<(filePath: string, source: string) => MediaChange | null>('git:mediaDiff'),
  conflict: request<(filePath: string) => ConflictDocument | null>('git:conflict'),
  resolveConflict: request<(filePath: string, content: string) => Outcome>('git:resolveConflict'),
  /** Settles what is no text, if there is still the choice that was seen. */
  takeSide: request<(filePath: string, side: 'ours' | 'theirs', seen: WholeConflict) => Outcome>('git:takeSide'),
};
