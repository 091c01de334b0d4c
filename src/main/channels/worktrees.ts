import type { worktrees } from '../../shared/channels/worktrees.ts';
import { cannotYet, failsYet, type Handlers, notYet } from './handlers.ts';

export function worktreeHandlers(): Handlers<typeof worktrees> {
  return {
    list: notYet([]),
    listFor: notYet([]),
    findRepositories: notYet([]),
    icons: notYet([]),
    create: cannotYet('make worktrees'),
    check: failsYet('remove worktrees'),
    remove: cannotYet('remove worktrees'),
    prune: cannotYet('clean up worktrees'),
    setup: cannotYet('set up worktrees'),
    rename: cannotYet('name worktrees'),
    suggestName: cannotYet('name worktrees'),
    cancelSuggestion: notYet(undefined),
    config: notYet({ root: '', setup: '', agent: '' }),
    setConfig: notYet({ root: '', setup: '', agent: '' }),
    confirmRemove: notYet(false),
    confirmRemoveMany: notYet(false),
    reveal: notYet(undefined),
  };
}
