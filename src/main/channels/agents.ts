import type { agentReplies, agents } from '../../shared/channels/agents.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';
import type { Root } from '../root.ts';

export function agentHandlers(): Handlers<typeof agents> {
  return {
    installed: notYet([]),
    models: notYet([]),
    claudeSessions: notYet([]),
    context: notYet(null),
    usage: notYet({ readAt: 0, periods: [] }),
    limits: notYet(null),
    claudeSession: notYet(null),
    subagents: notYet([]),
    worktreeAgent: notYet(false),
    setWorktreeAgent: notYet(undefined),
    toolsStatus: notYet([]),
    setTools: cannotYet('give agents its tools'),
    keepAwakeFor: notYet(undefined),
  };
}

export function agentReplyHandlers({ questions }: Pick<Root, 'questions'>): Handlers<typeof agentReplies> {
  return {
    run: (id, outcome) => questions.runs.answer(id, outcome),
    other: (id, value) => questions.others.answer(id, value),
  };
}
