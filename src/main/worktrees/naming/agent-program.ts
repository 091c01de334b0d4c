import { findProgram } from '../../../core/workspace/programs.ts';

/** Where an agent's program lies, by its command. In the self-test only the stand-in for Claude Code answers. */
export async function agentProgram(command: string): Promise<string | null> {
  if (process.env['TARVIK_SMOKE'] !== '1') return findProgram(command);
  return command === 'claude' ? process.env['TARVIK_SMOKE_CHAT_AGENT'] || null : null;
}
