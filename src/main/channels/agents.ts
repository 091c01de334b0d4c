import type { agentReplies, agents } from '../../shared/channels/agents.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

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

export function agentReplyHandlers(): Handlers<typeof agentReplies> {
  return { run: notYet(undefined), other: notYet(undefined) };
}
