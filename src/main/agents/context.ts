import type { AgentContext, AgentContextRequest } from '../../shared/agent-sessions.ts';
import { agentHomes, readEnd } from './agent-files.ts';
import { claudeContext } from './claude-context.ts';
import { claudeTranscript } from './claude-records.ts';
import { codexContext, codexRollout } from './codex-context.ts';
import { heldRollout } from './codex-session.ts';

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
    // Several may work in one folder, and one may have come there with its conversation.
    const held = pid === null ? null : await heldRollout(pid);
    const rollout = held ?? (await codexRollout(homes.codex, cwd));
    return rollout === null ? null : readEnd(rollout, codexContext);
  }
  return null;
}
