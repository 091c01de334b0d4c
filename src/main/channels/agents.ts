import type { AgentContextRequest } from '../../shared/agent-sessions.ts';
import type { agentReplies, agents } from '../../shared/channels/agents.ts';
import {
  claudeSessionOf,
  claudeSessions,
  hasConversation,
  isFree,
  modeOf,
  sessionsInUse,
} from '../agents/claude-sessions.ts';
import { codexSessionOf } from '../agents/codex-session.ts';
import { agentContext } from '../agents/context.ts';
import { installedAgents } from '../agents/installed.ts';
import { subagentsOf } from '../agents/subagents.ts';
import type { Root } from '../root.ts';
import { renewSearchPath } from '../login/login-environment.ts';
import { absolutePath, isOn, textOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

const processId = (value: unknown): number | null =>
  Number.isInteger(value) && Number(value) > 0 ? Number(value) : null;

export function agentHandlers({
  chatFolders,
  agentUsage,
  planLimits,
  awakeShells,
  worktreeAgent,
  registration,
  claudeCatalog,
  codexAgents,
}: Root): Handlers<typeof agents> {
  // What opens a worktree in a self-test expects a plain shell there.
  const testing = process.env['TARVIK_SMOKE'] === '1';
  return {
    async installed(anew) {
      if (isOn(anew)) await renewSearchPath();
      return installedAgents();
    },
    models: async () => (testing ? [] : (await Promise.all([claudeCatalog.modelList(), codexAgents.models()])).flat()),
    async claudeSessions(cwd) {
      const folder = absolutePath(cwd);
      return folder === null ? [] : claudeSessions(folder);
    },
    liveSessions: () => sessionsInUse(),
    isFree: async (session) => (await isFree(session)) && (await chatFolders.handOver(session.toLowerCase())).ok,
    hasConversation: (session) => hasConversation(textOf(session) ?? ''),
    modeOf: (session) => modeOf(textOf(session) ?? ''),
    async context(request: Partial<AgentContextRequest> | null) {
      const [agent, cwd] = [textOf(request?.agent), absolutePath(request?.cwd)];
      return agent === null || cwd === null ? null : agentContext({ agent, cwd, pid: processId(request?.pid) });
    },
    usage: () => agentUsage.read(),
    limits: () => planLimits.read(),
    async claudeSession(pid) {
      const agent = processId(pid);
      return agent === null ? null : claudeSessionOf(agent);
    },
    async codexSession(pid) {
      const agent = processId(pid);
      return agent === null ? null : codexSessionOf(agent);
    },
    async subagents(pid) {
      const agent = processId(pid);
      return agent === null ? [] : subagentsOf(agent);
    },
    worktreeAgent: async () => !testing && worktreeAgent.read(),
    setWorktreeAgent: (on: unknown) => worktreeAgent.set(on !== false),
    toolsStatus: () => registration.status(),
    setTools: (agentId: unknown, on: unknown) => registration.set(textOf(agentId) ?? '', on === true),
    keepAwakeFor: (ids) => awakeShells.set(ids),
  };
}

export function agentReplyHandlers({ questions }: Pick<Root, 'questions'>): Handlers<typeof agentReplies> {
  return {
    run: (id, outcome) => questions.runs.answer(id, outcome),
    other: (id, value) => questions.others.answer(id, value),
  };
}
