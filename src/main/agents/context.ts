import type { AgentContext, AgentContextRequest } from '../../shared/agent-sessions.ts';
import { agentHomes, readEnd } from './agent-files.ts';
import { claudeContext } from './claude-context.ts';
import { claudeTranscript } from './claude-records.ts';
import { codexContext, codexRollout } from './codex-context.ts';

/** How full an agent's context window is, as its own files tell; null when they do not. */
export async function agentContext(
  { agent, pid, cwd }: AgentContextRequest,
  homes = agentHomes(),
): Promise<AgentContext | null> {
  if (agent === 'claude') {
    const transcript = await claudeTranscript(homes.claude, pid, cwd);
    return transcript === null ? null : readEnd(transcript, claudeContext);
  }
  if (agent === 'codex') {
    const rollout = await codexRollout(homes.codex, cwd);
    return rollout === null ? null : readEnd(rollout, codexContext);
  }
  return null;
}
