export type AgentActivity = 'starting' | 'asking' | 'working' | 'idle';
export type AgentState = {
  agent: string;
  state: AgentActivity;
  question?: string;
  working?: string;
  latest?: string;
};

export type AgentWorktree = {
  path: string;
  name: string;
  branch: string | null;
  main: boolean;
  open: boolean;
  changed: number | null;
  ahead: number;
  behind: number;
  agents: AgentState[];
};
export type AgentProject = { name: string; path: string; current: boolean; worktrees: AgentWorktree[] };

/** Where an agent wants to carry its work on. */
export type WorktreeMove =
  | { kind: 'open'; path: string; message?: string; agent?: string }
  | {
      kind: 'new';
      from: string;
      branch: string;
      prompt: string;
      startPoint?: string;
      label?: string;
      agent?: string;
      model?: string;
      effort?: string;
    };
/** `note` is what the agent reads in place of the usual success text. */
export type MoveOutcome = { ok: boolean; error?: string; note?: string };
