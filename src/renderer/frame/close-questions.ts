/** What the window asks before it closes tabs or a project in which coding agents work. */
import { agentById } from '../../shared/agents.ts';
import { counted } from '../../shared/words.ts';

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

/** What is closed, as the question names it. */
const CLOSED = { tab: 'the tab', tabs: 'the tabs', project: 'the project', window: 'the window' };

/**
 * @param running what runs in each shell, by the name that people know it by
 * @param project its name, when it is a whole project
 */
export function programCloseQuestion(running: string[], closed: 'tabs' | 'window' | 'project', project = ''): Question {
  const one = running.length === 1;
  const names = [...new Set(running)].map((name) => {
    const { length } = running.filter((other) => other === name);
    return length > 1 ? `${name} (${length})` : name;
  });
  const listed = (names.length > 4 ? [...names.slice(0, 3), `${names.length - 3} more`] : names).map((name, at) =>
    at > 0 && name === 'A build' ? 'a build' : name,
  );
  const all = listed.length > 1 ? `${listed.slice(0, -1).join(', ')} and ${listed.at(-1)}` : listed[0];
  const tabs = one ? `Close the tab running ${all}?` : `Close ${running.length} tabs with running programs?`;
  const where = closed === 'tabs' ? (one ? ' in it' : ' in them') : closed === 'project' ? ' in it' : '';
  return {
    message: { tabs, window: 'Close the window?', project: `Close ${project}?` }[closed],
    detail:
      `${all} ${one ? 'is' : 'are'} still running${where}. Closing ${CLOSED[closed === 'tabs' && one ? 'tab' : closed]} ` +
      `ends ${one ? 'it, with whatever it has' : 'them, with whatever they have'} not saved.`,
    confirm: one ? 'Close and Stop Program' : 'Close and Stop Programs',
  };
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

/** Requests that nobody has sent, and rules that nobody has saved. */
export function writtenCloseQuestion(requests: number, rules: number): Question {
  const some = (count: number, what: string) => (count === 0 ? [] : counted(count, what));
  const written = [some(requests, 'request'), some(rules, 'proxy rule')].flat().join(' and ');
  return {
    message: 'Close the window?',
    detail: `You wrote ${written} and neither sent nor saved ${requests + rules === 1 ? 'it' : 'them'}. What you typed will be lost.`,
    confirm: 'Close Anyway',
  };
}

/** @param why one sentence */
export function refusedCloseQuestion(why: string): Question {
  return {
    message: 'Close the window?',
    detail: `What you are writing will be lost: ${why}`,
    confirm: 'Close Anyway',
  };
}
