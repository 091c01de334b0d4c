/** What the window asks before it closes tabs or a project in which coding agents work. */
import { agentById } from '../../shared/agents.ts';

export type Question = { message: string; detail: string; confirm: string };

/** The agents' one name, when all are of one kind. */
function nameOf(agents: string[]): string | null {
  const [first, ...others] = new Set(agents);
  return first && others.length === 0 ? (agentById(first)?.name ?? null) : null;
}

const confirmFor = (agents: string[]) => (agents.length === 1 ? 'Close and Stop Agent' : 'Close and Stop Agents');

/**
 * @param agents one id for each tab
 * @param resting none of them has anything under way
 */
export function agentCloseQuestion(
  agents: string[],
  place: 'worktree' | 'chat' = 'worktree',
  resting = false,
): Question {
  const one = agents.length === 1;
  const name = nameOf(agents);
  const working = resting
    ? one
      ? `${name ?? 'An agent'} rests in it. Closing the tab ends it.`
      : `${name ? `${name} rests` : 'Agents rest'} in them. Closing the tabs ends them.`
    : one
      ? `${name ?? 'An agent'} is still working in it. Closing the tab stops the agent and anything it is in the middle of.`
      : `${name ? `${name} is` : 'Agents are'} still working in them. Closing the tabs stops them and anything they are in the middle of.`;
  let after = '';
  if (place === 'chat') after = `You can pick ${one ? 'it' : 'them'} up again from the Workspaces panel.`;
  else if (agents.every((agent) => agent === 'claude')) {
    after = "You can resume the conversation later from the worktree's history.";
  }
  return {
    message: one
      ? `Close the tab running ${name ?? 'an agent'}?`
      : `Close ${agents.length} tabs running ${name ?? 'agents'}?`,
    detail: after ? `${working}\n\n${after}` : working,
    confirm: confirmFor(agents),
  };
}

export function projectCloseQuestion(project: string, agents: string[], resting = false): Question {
  const name = nameOf(agents);
  const one = agents.length === 1;
  const detail = resting
    ? `${one ? `${name ?? 'An agent'} rests` : `${agents.length} ${name ? `${name} agents` : 'agents'} rest`} in it. Closing the project ends ${one ? 'it' : 'them'}.`
    : one
      ? `${name ?? 'An agent'} is still working in it. Closing the project stops the agent and anything it is in the middle of.`
      : `${agents.length} ${name ? `${name} agents` : 'agents'} are still working in it. Closing the project stops them and anything they are in the middle of.`;
  return { message: `Close ${project}?`, detail, confirm: confirmFor(agents) };
}

/** Without autosave, what was typed into a file goes with its last tab. */
export function unsavedCloseQuestion(names: string[]): Question {
  const one = names.length === 1;
  return {
    message: `Close ${one ? names[0] : `${names.length} files`} without saving?`,
    detail: `What you changed in ${one ? 'it' : names.join(', ')} since the last save will be lost.`,
    confirm: 'Close Without Saving',
  };
}
