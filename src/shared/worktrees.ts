import type { GitOperation } from './git.ts';

export type NativeWorktreeRow = {
  path: string;
  name: string;
  branch?: string; // absent = detached
  main: boolean; // the repository's own checkout
  active: boolean; // the checkout that holds openRoot
  locked: boolean;
  lockReason?: string;
  prunable: boolean; // its folder is gone
  record?: string; // stays the same wherever a linked one is moved
  taskPrefix: string;
  summary?: WorktreeSummary; // absent = could not be read, shown as "unreadable"
  reading?: true; // the summary is still to come
};
export type WorktreeSummary = {
  changed: number;
  conflicted: number;
  ahead: number;
  behind: number;
  upstream: string | null;
  operation?: GitOperation; // shown as "<word> in progress"
};
export type NativeWorktreeCheck = {
  path: string;
  branch?: string;
  unmergedCommits: number; // on no other branch and no remote
  changed: number;
  ignored: string[]; // files that git would not miss, and somebody may
  locked: boolean;
  safe: boolean; // to git nothing would be lost
};

/** A checkout as the page lists it. */
export type WorktreeRow = {
  path: string;
  name: string;
  label?: string; // the developer's own name for it
  branch: string | null;
  main: boolean;
  active: boolean;
  locked: boolean;
  lockReason?: string;
  prunable: boolean;
  record?: string; // stays the same wherever a linked one is moved
  summary: WorktreeSummary | null;
  reading?: true; // it is still to come
  terminals: number;
  taskPrefix: string;
  settingUp: boolean;
  setupFailed: boolean;
};
/** With the shells whose work is there now, and the agents in them. */
export type WorktreeCheck = Omit<NativeWorktreeCheck, 'branch'> & {
  branch: string | null;
  terminals: number;
  agents: number;
};

/** A repository's worktree settings; an empty text means none. */
export type WorktreeConfig = { root: string; setup: string; agent: string };
export type CreateWorktreeRequest = {
  branch: string;
  create: boolean;
  startPoint?: string;
  label?: string;
  setup?: boolean;
};
export type FoundRepository = { repository: string; checkouts: string[] };

/** The facts that a removal question is worded from. */
export type WorktreeRemoval = {
  branch: string | null;
  path?: string;
  unmergedCommits: number;
  changed: number;
  ignored: string[];
  terminals: number;
  locked: boolean;
  openPull: number | null;
  agents: number;
};

export type NameRequest = { description: string; agent: string; examples: string[]; taken: string[] };
export type ProjectIcon = {
  url: string;
  shape: 'glyph' | 'tile';
  /** Nearly all of it is that dark or light: on a ground that is too, it is not seen. */
  ink?: Ink;
};
export type Ink = 'dark' | 'light';
