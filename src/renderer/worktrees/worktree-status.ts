import type { AgentScreen } from '../../shared/agent-screen.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';

type StatusTone = 'danger' | 'busy' | 'warn' | 'ready' | 'quiet';
/** The one thing that a row says about itself. */
export type WorktreeStatus = {
  id: string;
  label: string;
  tone: StatusTone;
};

export type AgentStatus = Pick<WorktreeStatus, 'label' | 'tone'>;

export type WorkOnRow = {
  agents: string[];
  /** The screen of the agent that the row speaks of; absent until one was read. */
  screen?: AgentScreen;
  subagents: number;
  tasks: number;
  /** What has become of the app that is the only thing to run here; absent while it runs. */
  app?: 'ended' | 'crashed';
  /** Where an agent of this row has carried its work on. */
  movedTo: string | null;
};

const counted = (count: number, one: string, more: string) => (count === 1 ? one : `${count} ${more}`);

export function worktreeStatus(row: WorktreeRow, work: WorkOnRow): WorktreeStatus {
  const { summary } = row;
  const agent = work.agents.length > 0 ? agentStatus(work) : null;
  // Whoever waits for an answer is the only one that a person can help.
  if (agent && work.screen?.question) return { id: 'agent', ...agent };
  if (row.prunable) return { id: 'missing', label: 'directory gone', tone: 'danger' };
  if (row.setupFailed) return { id: 'failed', label: 'setup failed', tone: 'danger' };
  if (row.settingUp) return { id: 'setup', label: 'setting up', tone: 'busy' };
  if (summary?.conflicted) return { id: 'conflict', label: 'conflicts', tone: 'danger' };
  if (summary?.operation) return { id: 'operation', label: `${summary.operation} in progress`, tone: 'warn' };
  if (agent?.tone === 'busy') return { id: 'agent', ...agent };
  if (work.app === 'crashed') return { id: 'running', label: 'app crashed', tone: 'danger' };
  if (work.app === 'ended') return { id: 'running', label: 'app ended', tone: 'ready' };
  if (work.tasks > 0) return { id: 'running', label: counted(work.tasks, 'running', 'running'), tone: 'busy' };
  if (!summary) return { id: 'unknown', label: row.reading ? 'reading' : 'unreadable', tone: 'quiet' };
  if (summary.changed > 0) {
    return { id: 'changed', label: counted(summary.changed, '1 change', 'changes'), tone: 'warn' };
  }
  if (work.movedTo !== null) return { id: 'moved', label: `agent moved to ${work.movedTo}`, tone: 'ready' };
  if (summary.ahead > 0) return { id: 'ahead', label: `${summary.ahead} to push`, tone: 'ready' };
  if (agent) return { id: 'agent', ...agent };
  return { id: 'idle', label: 'clean', tone: 'quiet' };
}

export function agentStatus({ screen, subagents }: Pick<WorkOnRow, 'screen' | 'subagents'>): AgentStatus {
  if (!screen) return { label: 'agent running', tone: 'busy' };
  if (screen.question) return { label: 'asks you', tone: 'warn' };
  if (screen.working) return { label: screen.working.trim().split(/\s/, 1)[0]!.toLowerCase(), tone: 'busy' };
  if (subagents > 0) return { label: counted(subagents, '1 subagent working', 'subagents working'), tone: 'busy' };
  return { label: 'agent idle', tone: 'ready' };
}
