export type GitOperation = 'merge' | 'rebase' | 'cherry-pick' | 'revert';
/** All that puts a branch elsewhere. */
export type Moving = GitOperation | 'reset' | 'squash';
/**
 * Where HEAD stands: on which branch ('HEAD': none), at which commit, and the last line of its log, which may hold several
 * that look the same.
 */
export type Standing = { branch: string; head: string | null; last: string; same: number };
/**
 * What moving the branch does with the difference: "soft" leaves it staged, "mixed" in the files only, "hard" nowhere.
 * "keep" is the safe "hard": git refuses when a file it would write has changes of its own.
 */
export type ResetMode = 'soft' | 'mixed' | 'keep' | 'hard';
/** How an operation's error begins that somebody has stopped. */
export const STOPPED = 'The operation was stopped.';
export type ChangeStatus =
  'modified' | 'added' | 'deleted' | 'renamed' | 'copied' | 'untracked' | 'conflicted' | 'unknown';
export type GitStatus = {
  isRepository: boolean;
  root: string;
  branch: string;
  detached: boolean;
  upstream?: string; // "origin/main"; absent when none
  ahead: number;
  behind: number;
  staged: GitChange[];
  unstaged: GitChange[]; // untracked files too, file by file
  conflicted: GitChange[];
  operation?: GitOperation; // absent when none
  stop?: string; // tells it, and where it has stopped, from the next one
  rebasing?: string; // the branch that a rebase in progress will move
  refused?: string; // why git does not read the repository that is there, and what to do about it
};
export type GitChange = {
  path: string;
  absolutePath: string;
  status: ChangeStatus;
  staged: boolean;
  originalPath?: string; // renames and copies
  conflictKind?: string; // "both modified"
  /** A repository within this one: git writes over nothing there, whatever it does to this one. */
  isInside?: true;
};
/** A version of a file to be read; `whole` when it is no text, and the words only tell it from another one. */
export type FileVersion = { text: string; whole?: true };
/** All versions of a file that the index holds, as "mode hash stage": several while it is in conflict. */
export type IndexEntry = { path: string; versions: string[] };
/** What clashes in a file, and the same as an index entry names it. */
export type ConflictStages = {
  base: FileVersion | null;
  ours: FileVersion | null;
  theirs: FileVersion | null;
  versions: string[];
};
/** A file as it lay on disk; git holds its bytes as `blob`. */
export type WorkingFile = { mode: string; blob: string };
/** One that git has written over, and what it left there; null: no file. The same of the index, where it clashed. */
export type ReplacedFile = {
  path: string;
  before: WorkingFile | null;
  after: WorkingFile | null;
  conflict?: { before: string[]; after: string[] };
};
/** Where and when files were rolled back, and how they come back. */
export type KeptRollback = { folder: string; at: number; replaced: ReplacedFile[] };
/** What was known of a branch that is gone: where it stood, and its settings. */
export type DeletedBranch = { name: string; tip: string; settings: [key: string, value: string][] };
/**
 * The commit that was made, and where the branch stood before it; null: nowhere. `elsewhere` is the branch that has it in
 * the place of the one it was for ('HEAD': none). Others may stage and unstage while its hooks run: `lacks` was to be in it
 * and is not, `along` is in it and was not staged before; `uncalled`: by none of its hooks.
 */
export type Made = {
  made: string;
  before: string | null;
  elsewhere?: string;
  lacks?: string[];
  along?: string[];
  uncalled?: true;
};
export type BranchInfo = {
  name: string;
  remote: boolean;
  current: boolean;
  ahead: number;
  behind: number;
  unborn?: true;
  tip?: string; // the hash of its newest commit
};
/** What git is told: somebody may have made a local branch "origin/main". */
export const refOf = ({ name, remote }: Pick<BranchInfo, 'name' | 'remote'>): string =>
  `refs/${remote ? 'remotes' : 'heads'}/${name}`;
/** What people call it. */
export const branchName = (ref: string): string => ref.replace(/^refs\/(heads|remotes)\//, '');
export type LogCommit = {
  hash: string;
  shortHash: string;
  parents: string[];
  subject: string;
  body?: string; // the rest of the message; absent in the graph
  author: string;
  relativeDate: string;
  authoredAt: number; // Unix s
  refs: string[]; // "HEAD -> refs/heads/main", "HEAD", "tag: refs/tags/v1", "refs/remotes/origin/main"
};
type CommitSubject = Pick<LogCommit, 'hash' | 'subject'>;
/** What a rebase replays, oldest first, and how many merges it leaves out. */
export type Replayed = { steps: CommitSubject[]; merges: number };
export type CommitDetail = {
  hash: string;
  shortHash: string;
  subject: string;
  body: string;
  author: string;
  email: string;
  date: string; // ISO 8601
  parents: string[];
  files: CommitFile[];
};
export type CommitFile = { path: string; status: ChangeStatus; additions: number; deletions: number }; // binary: 0, 0
export type BlameLine = {
  line: number; // from 1
  uncommitted: boolean;
  time: number; // Unix s, 0 unknown
  author: string;
  summary: string;
  shortHash: string;
};
export type StashEntry = { message: string };
