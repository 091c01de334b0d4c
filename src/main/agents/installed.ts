import { findProgram } from '../../core/workspace/programs.ts';
import { AGENTS } from '../../shared/agents.ts';

/** The coding agents that a developer could start by name, in the order of the catalogue. */
export async function installedAgents(searchPath = process.env['PATH']): Promise<string[]> {
  const programs = await Promise.all(AGENTS.map(({ command }) => findProgram(command, searchPath)));
  return AGENTS.filter((_, at) => programs[at] !== null).map(({ id }) => id);
}
