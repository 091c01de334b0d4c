/** How an agent starts the relay to the program's tools. */
export interface LaunchSpec {
  command: string;
  args: string[];
}

export type AgentToolsStatus = {
  agentId: string;
  name: string;
  state: 'connected' | 'outdated' | 'off' | 'unavailable';
};

export type AgentContextRequest = { agent: string; pid: number | null; cwd: string };
export type AgentContext = { model: string; used: number; total: number }; // tokens

export type ClaudeSession = {
  id: string;
  title: string;
  lastPrompt: string | null;
  branch: string | null;
  updated: number;
  entrypoint: string | null;
  live: boolean;
};
export type ClaudeSessionRef = { id: string; cwd: string; startedAt?: number };

export type RunningSubagent = {
  id: string;
  type: string;
  description: string;
  started: number;
  name: string | null;
  parent: string | null;
  ancestors: {
    description: string;
    name: string | null;
    type: string;
    started: number | null;
    ended: number | null;
  }[]; // outermost first
};
