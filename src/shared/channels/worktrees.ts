import type { Outcome } from '../outcome.ts';
import type {
  CreateWorktreeRequest,
  FoundRepository,
  NameRequest,
  ProjectIcon,
  WorktreeCheck,
  WorktreeConfig,
  WorktreeRemoval,
  WorktreeRow,
} from '../worktrees.ts';
import { message, request } from './kinds.ts';

export const worktrees = {
  list: request<() => WorktreeRow[]>('worktrees:list'),
  listFor: request<(roots: string[]) => WorktreeRow[][]>('worktrees:listFor'),
  findRepositories: request<(folder: string) => FoundRepository[]>('worktrees:findRepositories'),
  icons: request<(roots: string[]) => (ProjectIcon | null)[]>('worktrees:icons'),
  create: request<(request: CreateWorktreeRequest) => Outcome<{ worktree: WorktreeRow }>>('worktrees:create'),
  /** With `endWork`, ends what still writes there first: what it answers then stays true. */
  check: request<(worktreePath: string, repository?: string, endWork?: boolean) => WorktreeCheck>('worktrees:check'),
  remove: request<(worktreePath: string, force: boolean, repository?: string) => Outcome>('worktrees:remove'),
  prune: request<() => Outcome>('worktrees:prune'),
  setup: request<(worktreePath: string) => Outcome>('worktrees:setup'),
  rename: request<(worktreePath: string, label: string) => Outcome>('worktrees:rename'),
  /** Somebody else has moved them: by the folder in which each stood, where it is, or null once it is gone. */
  follow: request<(now: [from: string, to: string | null][]) => void>('worktrees:follow'),
  /** What git knows the linked one by that holds a folder now; null where none does. */
  recordAt: request<(folder: string) => string | null>('worktrees:recordAt'),
  /** From where to where an opened folder, or the checkout around it, was renamed, told once; or null. */
  renamed: request<(folder: string) => [from: string, to: string] | null>('worktrees:renamed'),
  suggestName: request<(request: NameRequest) => Outcome<{ branch: string; name: string }>>('worktrees:suggestName'),
  cancelSuggestion: message<() => void>('worktrees:cancelSuggestion'),
  config: request<() => WorktreeConfig>('worktrees:config'),
  setConfig: request<(config: Partial<WorktreeConfig>) => WorktreeConfig>('worktrees:setConfig'),
  /** `isLate`: the person has gone on since, and the question waits until they rest. */
  confirmRemove: request<(check: WorktreeRemoval, isLate: boolean) => boolean>('worktrees:confirmRemove'),
  confirmRemoveMany: request<(checks: WorktreeRemoval[], isLate: boolean) => boolean>('worktrees:confirmRemoveMany'),
  reveal: message<(worktreePath: string) => void>('worktrees:reveal'),
};
