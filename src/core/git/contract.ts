import type {
  BlameLine,
  BranchInfo,
  CommitDetail,
  ConflictStages,
  DeletedBranch,
  FileVersion,
  GitStatus,
  IndexEntry,
  LogCommit,
  Made,
  Moving,
  Replayed,
  ReplacedFile,
  ResetMode,
  Standing,
  StashEntry,
} from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { ClosedBranch } from './closed-branches.ts';
import type { ProgramsOf } from './repository-programs.ts';
import type { Switched } from './switch-to.ts';

/** All that git does in one opened folder: in the checkout that holds it. */
export interface GitOperations {
  gitRoot(): string | null; // sync; top folder of the CHECKOUT (linked worktree: its own)
  gitInit(): Promise<string | null>; // in the folder itself; the new root; null = no repository made

  // reads
  gitStatus(): Promise<GitStatus | null>; // null: no folder
  gitMissingPrograms(): Promise<ProgramsOf[]>; // which files should go through, but that nobody has allowed
  gitCommitVariables(): Promise<Outcome<{ env: Record<string, string> }>>; // for whoever runs `git commit` itself
  gitBranches(): Promise<BranchInfo[]>;
  // By what `git commit` has printed, and what was staged for it.
  gitMadeCommit(said: string, amended: boolean, branch: string | null, staged: string[] | null): Promise<Made | null>;
  gitNeedShown(branch: string | null, staged: string[] | null): Promise<Outcome>; // refused where there is more by now
  gitStanding(): Promise<Standing>; // for whoever moves HEAD next
  gitLeftAt(operation: Moving, begun: Standing): Promise<string | null>; // once it has ended; null: not known
  gitMovedAlong(head: string, left: string): Promise<string[]>; // branches below, by a rebase from here to there
  gitLastCommitMessage(): Promise<string>; // HEAD's whole message, "" without commits
  gitRevParse(ref: string): Promise<string | null>; // full hash; null: unborn HEAD, "<root>~1", unknown
  gitMergeBase(a: string, b: string): Promise<string | null>;
  gitSubjects(range: string): Promise<string[]>; // "a..b", log order
  gitMessages(range: string): Promise<string[]>; // the same, whole
  gitLog(limit: number, refOrRange?: string | null): Promise<LogCommit[]>; // absent: HEAD; newest first
  gitFirstPush(limit: number): Promise<LogCommit[]>; // HEAD's commits that no remote branch holds
  gitLogGraph(limit: number, ref?: string | null): Promise<LogCommit[]>; // absent: every branch; child before its parents
  gitRebaseSteps(base: string): Promise<Replayed>;
  gitCommitDetail(hash: string): Promise<CommitDetail | null>;
  gitBlame(absolutePath: string): Promise<BlameLine[]>; // []: untracked, binary, outside
  gitBlameText(path: string, revision: string | null, contents: string | null): Promise<BlameLine[]>;
  gitShowFile(path: string, revision: '' | 'HEAD' | null): Promise<FileVersion | null>; // '' = index, null = on disk
  gitStoredFile(absolutePath: string, revision: string): Promise<Uint8Array | null>; // its bytes; '' = index
  gitStoredHash(absolutePath: string, revision: string): Promise<string | null>; // null: there is none
  /** Whether a file holds what git put there, while git has what was saved there before. */
  gitIsFromGit(path: string, saved: string): Promise<boolean>;
  gitFileAtCommit(hash: string, path: string): Promise<{ before: string; after: string }>; // "" where missing
  gitConflictStages(path: string): Promise<ConflictStages>;
  gitRemoteAddresses(): Promise<[remote: string, address: string][]>;
  gitUnverifiedBy(): Promise<string[]>; // its own settings by which others could pass for its server
  gitEmail(): Promise<string | null>; // of the commits made here
  gitStillClosed(closed: ClosedBranch[]): Promise<string[]>; // names of those that are no new work under an old name
  gitCanForce(branch: string): Promise<boolean>; // what a forced push would replace was taken in
  gitStashList(): Promise<StashEntry[]>; // newest first

  // index and working tree
  gitStage(paths: string[]): Promise<Outcome>;
  gitUnstage(paths: string[]): Promise<Outcome>;
  gitDiscard(paths: string[]): Promise<Outcome>; // working file back from the index (no page caller)
  gitRollback(absolutePaths: string[]): Promise<Outcome<{ replaced: ReplacedFile[] }>>; // what it wrote over
  gitPutBack(replaced: ReplacedFile[]): Promise<Outcome>; // refused where one is no longer as it was left
  gitStageContent(path: string, content: string, expected: string | null): Promise<Outcome>; // null: no index entry
  gitIndexEntries(paths: string[]): Promise<IndexEntry[]>; // and of the names they were renamed from
  gitRestoreEntries(expected: IndexEntry[], entries: IndexEntry[]): Promise<Outcome>;
  gitTakeSide(path: string, stage: 2 | 3, versions: string[]): Promise<Outcome>; // provided that the index holds these
  gitStash(message?: string): Promise<Outcome>;
  gitStashPop(): Promise<Outcome>;
  gitStashApply(entry: number | string): Promise<Outcome>; // an index, or what a hard reset discarded
  gitStashDrop(index: number): Promise<Outcome>; // no page caller

  // branches and history
  gitCheckout(ref: string): Promise<Switched>; // "-" = the previous checkout
  gitCreateBranch(name: string, checkout: boolean, startPoint?: string | null, shown?: string): Promise<Switched>;
  gitDeleteBranch(name: string, force: boolean): Promise<Outcome<{ deleted: DeletedBranch }>>;
  gitRestoreBranch(deleted: DeletedBranch): Promise<Outcome>;
  gitRenameBranch(from: string, to: string): Promise<Outcome>;
  // `shown`: the branch, or the `stop` of an operation, that somebody had before them; refused where it is another
  gitMerge(ref: string, shown?: string): Promise<Outcome>;
  gitRebase(ref: string, shown?: string): Promise<Outcome>;
  gitRebaseOnto(newBase: string, upstream: string, branch?: string | null, shown?: string): Promise<Outcome>;
  gitRebaseInteractive(base: string, todo: string, from?: string, shown?: string): Promise<Outcome>;
  gitCherryPick(hash: string, shown?: string): Promise<Outcome>;
  gitRevert(hash: string, shown?: string): Promise<Outcome>;
  gitReset(mode: ResetMode, ref: string, from?: string, shown?: string): Promise<Outcome<{ discarded?: string }>>;
  gitSquash(baseRef: string, message: string, shown?: string): Promise<Outcome>;
  gitOverlooked(): Promise<string | null>; // what a commit that ends the operation in progress would do unseen
  gitContinueOperation(accepted?: string, shown?: string): Promise<Outcome>; // whichever of the four is open
  gitAbortOperation(force?: boolean, shown?: string): Promise<Outcome>; // not forced, it refuses to throw away what is no part of it
  gitRebaseSkip(force?: boolean, shown?: string): Promise<Outcome>; // the same
  gitMergeAbort(): Promise<Outcome>; // this and the next two: no page caller
  gitRebaseAbort(): Promise<Outcome>;
  gitRebaseContinue(): Promise<Outcome>;

  // remotes; env: see "Credentials"
  gitStop(): Promise<void>; // ends whatever waits on a network, and the hooks that changes wait for
  gitCanStop(): Promise<boolean>; // whether there is any such thing
  gitFetch(env?: Record<string, string>, remote?: string): Promise<Outcome<{ output: string }>>;
  gitPull(env?: Record<string, string>, fetched?: string): Promise<Outcome<{ output: string }>>;
  gitPush(
    setUpstream: boolean,
    branch: string,
    env: Record<string, string> | undefined,
    force: boolean,
  ): Promise<Outcome<{ output: string }>>;
}
