/** First tasks that no agent has taken yet. They are stored: neither a reload nor a quit loses what was written. */
import type { LaunchChoice } from '../agents/launch-line.ts';
import { isRecord, readJson, writeText } from '../state/storage.ts';
import type { WorktreeDraft } from './new-worktrees.svelte.ts';

const KEY = 'tarvik.worktrees.firstTasks';

export type FirstTask = {
  /** The project that the worktree was asked for in. */
  project: string;
  branch: string;
  agent: string;
  launch?: LaunchChoice;
  task: string;
  /** An agent wrote it: whatever it begins with, it is a message and no command. */
  asWords?: boolean;
  /** Of the worktree, where that was there before. */
  path?: string;
  /** What it was asked for with: git may be ended before there is a worktree. */
  draft?: WorktreeDraft;
};

function isFirstTask(value: unknown): value is FirstTask {
  if (!isRecord(value)) return false;
  const { project, branch, agent, task, launch = {}, draft = {} } = value;
  const words = [project, branch, agent, task];
  return words.every((word) => typeof word === 'string' && word !== '') && isRecord(launch) && isRecord(draft);
}

export class FirstTasks {
  #owed: readonly FirstTask[];
  /** Those that the page before this one, or the last launch, still owed. */
  readonly left: Set<FirstTask>;

  constructor() {
    const stored = readJson(KEY);
    this.#owed = Array.isArray(stored) ? stored.filter(isFirstTask) : [];
    this.left = new Set(this.#owed);
  }

  owe(task: FirstTask): void {
    this.#store([...this.#owed, task]);
  }

  settle(task: FirstTask): void {
    this.left.delete(task);
    this.#store(this.#owed.filter((other) => other !== task));
  }

  #store(owed: readonly FirstTask[]): void {
    this.#owed = owed;
    writeText(KEY, JSON.stringify(owed));
  }
}
