import type { AgentQuestion, AgentScreen } from './agent-screen.ts';
import type { AgentActivity } from './agent-worktrees.ts';

export type MenuBarAgent = AgentScreen & {
  id: string; // the shell's
  agent: string;
  project: string;
  worktree: string;
  state: AgentActivity;
};
export type MenuBarSnapshot = { agents: MenuBarAgent[] };
export type MenuBarAnswer = { terminalId: string; question: AgentQuestion; index: number };
