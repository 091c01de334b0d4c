import type {
  AgentContext,
  AgentContextRequest,
  AgentToolsStatus,
  ClaudeSession,
  ClaudeSessionRef,
  RunningSubagent,
} from '../agent-sessions.ts';
import type { CodexLimits, UsageSummary } from '../agent-usage.ts';
import type { AgentProject, MoveOutcome, WorktreeMove } from '../agent-worktrees.ts';
import type { ChatMode, ChatModel } from '../chats.ts';
import type { Outcome } from '../outcome.ts';
import { event, message, question, request } from './kinds.ts';

/** How the page answers what the main process asked it, by the question's number. */
export const agentReplies = {
  run: message<(id: number, outcome: Outcome) => void>('agent:run:result'),
  other: message<(id: number, value: unknown) => void>('agent:reply'),
};

export const agents = {
  /** With `anew` also where only a new shell would look. */
  installed: request<(anew?: boolean) => string[]>('agents:installed'),
  models: request<() => ChatModel[]>('agents:models'),
  claudeSessions: request<(cwd: string) => ClaudeSession[]>('agents:claudeSessions'),
  /** The conversations that a process is in, wherever it runs. */
  liveSessions: request<() => string[]>('agents:liveSessions'),
  /**
   * Whether nobody is in a conversation. Answers only when whoever is about to leave it has left, or never does. Then it is
   * kept for this window for a moment.
   */
  isFree: request<(session: string) => boolean>('agents:isFree'),
  /** Whether anything was said in a conversation: else there is none to go on with. */
  hasConversation: request<(session: string) => boolean>('agents:hasConversation'),
  /** Whether Claude Code asked before it acted, and so on, when it was last in a conversation. */
  modeOf: request<(session: string) => ChatMode | null>('agents:modeOf'),
  context: request<(request: AgentContextRequest) => AgentContext | null>('agents:context'),
  usage: request<() => UsageSummary>('agents:usage'),
  limits: request<() => CodexLimits | null>('agents:limits'),
  claudeSession: request<(pid: number) => ClaudeSessionRef | null>('agents:claudeSession'),
  /** The conversation that the Codex with this process is in. */
  codexSession: request<(pid: number) => string | null>('agents:codexSession'),
  subagents: request<(pid: number) => RunningSubagent[]>('agents:subagents'),
  worktreeAgent: request<() => boolean>('agents:worktreeAgent'),
  setWorktreeAgent: request<(on?: boolean) => void>('agents:setWorktreeAgent'),
  toolsStatus: request<() => AgentToolsStatus[]>('agentTools:status'),
  setTools: request<(agentId: string, on: boolean) => Outcome>('agentTools:set'),
  keepAwakeFor: message<(terminalIds: Iterable<string>) => void>('agents:keepAwakeFor', (ids) => [[...ids]]),
  onLedgraRequest: event<() => void>('agent:ledgra'),
  onProxyRequest: event<() => void>('agent:proxy'),
  onRunRequest: question<(folder: string, deviceId: string, variantId: string | null) => Promise<Outcome>>(
    'agent:run',
    {
      reply: agentReplies.run,
      unpack: (folder, deviceId, variantId) => [
        ...([folder, deviceId] as [string, string]),
        typeof variantId === 'string' ? variantId : null,
      ],
      failed: (message) => ({ ok: false, error: message ?? 'The run could not start.' }),
    },
  ),
  onWorktreesRequest: question<() => Promise<AgentProject[] | null>>('agent:worktrees', {
    reply: agentReplies.other,
    failed: () => null,
  }),
  onWorktreeMove: question<(move: WorktreeMove) => Promise<MoveOutcome>>('agent:worktree-move', {
    reply: agentReplies.other,
    failed: (message) => ({ ok: false, error: message ?? 'Tarvik could not do that.' }),
  }),
};
