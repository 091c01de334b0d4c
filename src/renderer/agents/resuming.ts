/** Which conversations go on after a restart, and which agent a worktree opens with. */
import type { ClaudeSession } from '../../shared/agent-sessions.ts';
import { type Agent, agentById, CODEX_KEEPS } from '../../shared/agents.ts';
import type { ChatMode } from '../../shared/chats.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import { isSessionId } from '../terminals/stored-shells.ts';

/** The one agent that can be given a conversation to go on with. */
export const RESUMABLE_AGENT = 'claude';
export const RESUME_KEY = 'tarvik.agents.resume';

export const resumeLine = (session: string): string => `${agentById(RESUMABLE_AGENT)!.command} --resume ${session}`;

/** Unnamed it would be the one of the person's own settings. */
export const inMode = (line: string, mode: ChatMode | null): string =>
  mode === null ? line : `${line} --permission-mode ${mode}`;

/** What starts an agent in a shell. Codex is to leave its conversation with the shell, for a chat to go on with it. */
export const startLine = ({ id, command }: Agent): string =>
  id === 'codex' ? `${command} -c ${CODEX_KEEPS}=0` : command;

/** Without the last words Codex would ask whether to work there, or in the folder that the conversation began in. */
export const codexResumeLine = (session: string): string => `${startLine(agentById('codex')!)} resume ${session} -C .`;

/** The newest conversation that nobody is in. */
export const newestFree = (sessions: readonly ClaudeSession[], running: ReadonlySet<string>): string | null =>
  sessions.find(({ id }) => isSessionId(id) && !running.has(id))?.id ?? null;

export function readResumeList(text: string | null): string[] {
  try {
    const stored: unknown = JSON.parse(text ?? 'null');
    const isPath = (path: unknown): path is string => typeof path === 'string' && path !== '';
    return Array.isArray(stored) ? [...new Set(stored.filter(isPath))] : [];
  } catch {
    return [];
  }
}

/** By shell, the worktree in which its agent is to be resumed; a shell that has ended stays until its tab is closed. */
export function nextAgentShells(
  previous: ReadonlyMap<string, string>,
  shells: readonly Shell[],
  worktreeHolding: (folder: string) => string | null,
): Map<string, string> {
  const next = new Map(previous);
  for (const { id, cwd, agent } of shells) {
    const worktree = agent === RESUMABLE_AGENT ? worktreeHolding(cwd) : null;
    if (worktree === null) next.delete(id);
    else next.set(id, worktree);
  }
  return next;
}

type Opening = { agent: string; session: string | null };

/** What a worktree opens with; null when no agent is wanted, its conversation goes on elsewhere, or nothing is installed. */
export function worktreeOpening(
  newest: { id: string; live: boolean } | undefined,
  installed: readonly string[],
  chosen: string,
): Opening | null {
  if (chosen === '' || newest?.live) return null;
  if (newest && isSessionId(newest.id) && installed.includes(RESUMABLE_AGENT)) {
    return { agent: RESUMABLE_AGENT, session: newest.id };
  }
  const agent = agentById(chosen)?.id ?? RESUMABLE_AGENT;
  return installed.includes(agent) ? { agent, session: null } : null;
}
