import type { AgentActivity } from './agent-worktrees.ts';

export type AgentChoice = { index: number; number?: number; label: string; detail: string[] };
export type AgentQuestion = { body: string[]; choices: AgentChoice[]; selected: number };

export type MenuBarAgent = {
  id: string; // the shell's
  agent: string;
  project: string;
  worktree: string;
  state: AgentActivity;
  working?: string;
  latest?: string;
  result?: string;
  question?: AgentQuestion;
};
export type MenuBarSnapshot = { agents: MenuBarAgent[] };
export type MenuBarAnswer = { terminalId: string; question: AgentQuestion; index: number };
