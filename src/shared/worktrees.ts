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
  taskPrefix: string;
  summary?: WorktreeSummary;
}; // absent = could not be read, shown as "unreadable"
export type WorktreeSummary = {
  changed: number;
  conflicted: number;
  ahead: number;
  behind: number;
  upstream: string | null;
  operation?: GitOperation;
}; // shown as "<word> in progress"
export type NativeWorktreeCheck = {
  path: string;
  branch?: string;
  unmergedCommits: number; // on no other branch and no remote
  changed: number;
  locked: boolean;
  safe: boolean;
}; // nothing would be lost
