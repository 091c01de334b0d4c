/** A coding agent that runs in a terminal. */
export type Agent = {
  id: string;
  name: string;
  /** The program looked up on the search path. */
  command: string;
  icon: 'claude' | 'codex';
  /** Further program names that are this agent. */
  aliases: string[];
};

/** The order is that of every list and of recognition. */
export const AGENTS: readonly Agent[] = [
  { id: 'claude', name: 'Claude Code', command: 'claude', icon: 'claude', aliases: ['claude-code'] },
  { id: 'codex', name: 'Codex', command: 'codex', icon: 'codex', aliases: ['codex-cli'] },
];

/**
 * Codex's setting for how long (s) it keeps a conversation that nobody follows any more: as long no other program can go
 * on with it. With settings of its own a Codex in a shell also works apart from the server that all others share.
 */
export const CODEX_KEEPS = 'thread_unload_delay_secs';

/** Codex's server in the background, for all its shells: it was begun by one of them, and is needed by the others. */
export const isSharedServer = (command: string): boolean => /\bcodex app-server (?:--listen|daemon)\b/.test(command);

export const agentById = (id: string): Agent | null => AGENTS.find((agent) => agent.id === id) ?? null;

/** A program name alone or at the end of a path, with or without a script's ending. */
const runs = (word: string, agent: Agent) => {
  const program = word.slice(word.lastIndexOf('/') + 1).replace(/\.(js|mjs|cjs)$/, '');
  return [agent.command, agent.id, ...agent.aliases].includes(program);
};

/** The agent that a command line runs: as its program, or as the script an interpreter is given first. */
export function agentInCommand(command: string): Agent | null {
  const words = command.trim().split(/\s+/, 2);
  return AGENTS.find((agent) => words.some((word) => runs(word, agent))) ?? null;
}

/** The agent that a stored setting means, which may be an old command line; an empty one means none. */
export function normaliseAgentId(stored: string): string {
  const text = stored.trim();
  if (text === '' || agentById(text)) return text;
  return agentInCommand(text)?.id ?? 'claude';
}
