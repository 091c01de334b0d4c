/**
 * Agents see the projects and worktrees that are open, and suggest moving work between them. Nothing moves unless the
 * developer says so.
 */
import { basename, isAbsolute, resolve } from 'node:path';
import type { AgentProject, AgentState, AgentWorktree } from '../../shared/agent-worktrees.ts';
import { namesCommand } from '../../shared/agent-input.ts';
import { agentById } from '../../shared/agents.ts';
import { branchProblem } from '../../shared/branch-names.ts';
import { stringArg, toolText } from '../../shared/mcp/protocol.ts';
import { inside } from '../../shared/paths.ts';
import { counted } from '../../shared/words.ts';
import type { PageQuestions } from '../questions/questions.ts';
import { type Confirm, excerpt, reasonQuote } from './ask-developer.ts';
import { readLaunch } from './launch-words.ts';
import { type Args, refuse, type Tools } from './tool.ts';

export interface WorktreeToolsHost {
  questions: Pick<PageQuestions, 'worktrees' | 'moveWorktree'>;
  confirm: Confirm;
}

type Place = { project: AgentProject; worktree?: AgentWorktree };
type Found = { project: AgentProject; worktree: AgentWorktree };

const DECLINED = 'The developer said no. Carry on where you are, and do not suggest it again unless they ask.';
const NO_WINDOW = 'Tarvik has no window open.';
const NO_REASON = 'Pass reason: one sentence the developer reads before agreeing.';
/** Its files may run commands unasked, and whoever agrees to its name has not read them. */
const NO_COMMANDS =
  'A word with "/" at the start is a command to the agent there, and the developer would not see what that does. Begin with other words.';
const GUIDE =
  "To move the developer to another worktree, or hand the agent there a message, call open_worktree. To carry a separate piece of work on in a new worktree, on a model and effort of the developer's choice, call new_worktree. Both ask the developer first.";

const nameOfAgent = (id: string | undefined) => (id === undefined ? undefined : agentById(id)?.name) ?? 'an agent';

export function worktreeTools({
  questions,
  confirm,
}: WorktreeToolsHost): Tools<'list_worktrees' | 'open_worktree' | 'new_worktree'> {
  return {
    async list_worktrees(_, { cwd }) {
      const projects = await questions.worktrees();
      return projects ? toolText(worktreeListing(projects, placeOf(projects, cwd))) : refuse(NO_WINDOW);
    },

    async open_worktree(args, { cwd, gone }) {
      const wanted = stringArg(args, 'worktree');
      const reason = stringArg(args, 'reason');
      const message = stringArg(args, 'message');
      if (wanted === undefined) return refuse('Pass worktree: its name, branch or path from list_worktrees.');
      if (reason === undefined) return refuse(NO_REASON);
      if (message !== undefined && namesCommand(message)) return refuse(NO_COMMANDS);
      const asked = agentArg(args);
      if ('error' in asked) return refuse(asked.error);
      const { agent } = asked;

      const projects = await questions.worktrees();
      if (!projects) return refuse(NO_WINDOW);
      const place = placeOf(projects, cwd);
      const found = findWorktree(projects, wanted, place);
      if ('error' in found) return refuse(found.error);
      const { worktree } = found;
      if (worktree === place?.worktree && message !== undefined) {
        return refuse('That is the worktree this agent works in. A message is for an agent in another one.');
      }
      if (worktree.open && message === undefined) return toolText(`Tarvik already shows ${worktree.name}.`);

      const there = worktree.agents.find((state) => agent === undefined || state.agent === agent);
      const handed = there
        ? `It sends ${nameOfAgent(there.agent)} there`
        : `It starts ${nameOfAgent(agent)} there with`;
      const agreed = await confirm(
        {
          message: `${asker(place)} suggests switching to ${worktree.name}`,
          quotes: [
            reasonQuote(reason),
            ...unseenProject(found.project),
            ...(message === undefined ? [] : [{ label: handed, text: message }]),
          ],
          yes: 'Switch',
          no: 'Stay',
        },
        gone,
      );
      if (!agreed) return toolText(DECLINED);
      const given = { ...(message !== undefined && { message }), ...(agent !== undefined && { agent }) };
      const moved = await questions.moveWorktree({ kind: 'open', path: worktree.path, ...given });
      return moved.ok
        ? toolText(moved.note ?? `Tarvik shows ${worktree.name} now.`)
        : refuse(moved.error ?? 'Tarvik could not switch.');
    },

    async new_worktree(args, { cwd, gone }) {
      const branch = stringArg(args, 'branch');
      const reason = stringArg(args, 'reason');
      const prompt = stringArg(args, 'prompt');
      if (branch === undefined) return refuse('Pass branch: the new branch the worktree checks out.');
      const problem = branchProblem(branch);
      if (problem) return refuse(problem);
      if (reason === undefined) return refuse(NO_REASON);
      if (prompt === undefined) {
        return refuse('Pass prompt: what the agent in the new worktree should do, with what it needs to know.');
      }
      if (namesCommand(prompt)) return refuse(NO_COMMANDS);
      const asked = agentArg(args);
      if ('error' in asked) return refuse(asked.error);
      const read = readLaunch(asked.agent, stringArg(args, 'model'), stringArg(args, 'effort'));
      if ('error' in read) return refuse(read.error);
      const { agent, launch } = read;

      const projects = await questions.worktrees();
      if (!projects) return refuse(NO_WINDOW);
      const place = placeOf(projects, cwd);
      if (!place) {
        const where = `This agent works in ${cwd}, which is not a project open in Tarvik.`;
        return refuse(cwd === null ? 'Tarvik has no project open.' : where);
      }
      const { project, worktree: here } = place;
      if (project.worktrees.length === 0) {
        return refuse(`${project.name} is not a git repository, so it has no worktrees.`);
      }
      const taken = project.worktrees.find((worktree) => worktree.branch === branch);
      if (taken) return refuse(`${branch} is already checked out in ${taken.name}. Call open_worktree to go there.`);

      const startPoint = stringArg(args, 'start_point') ?? here?.branch ?? undefined;
      const label = stringArg(args, 'label');
      const words =
        nameOfAgent(agent) +
        (launch.model ? ` on ${launch.model}` : '') +
        (launch.effort ? `, ${launch.effort} effort` : '');
      const agreed = await confirm(
        {
          message: `${asker(place)} suggests carrying on in a new worktree`,
          quotes: [
            reasonQuote(reason),
            ...unseenProject(project),
            { label: 'New branch', name: branch },
            ...(startPoint === undefined ? [] : [{ label: 'from', name: startPoint }]),
            // One could be called as another branch is.
            ...(label === undefined ? [] : [{ label: 'shown as', name: label }]),
            { label: `${capital(words)} starts there with`, text: prompt },
          ],
          yes: 'Create Worktree',
          no: 'Not Now',
        },
        gone,
      );
      if (!agreed) return toolText(DECLINED);
      const moved = await questions.moveWorktree({
        ...{ kind: 'new', from: here?.path ?? project.path, branch, prompt },
        ...(startPoint !== undefined && { startPoint }),
        ...(label !== undefined && { label }),
        ...(agent !== undefined && { agent }),
        ...launch,
      });
      if (!moved.ok) return refuse(moved.error ?? 'Tarvik could not make the worktree.');
      const left = here?.changed
        ? ` The ${counted(here.changed, 'uncommitted change')} here stayed here: the new worktree has only what is committed.`
        : '';
      return toolText((moved.note ?? `Made ${branch} and moved Tarvik there.`) + left);
    },
  };
}

function agentArg(args: Args): { agent?: string } | { error: string } {
  const agent = stringArg(args, 'agent');
  if (agent === undefined) return {};
  const id = agent.toLowerCase();
  return agentById(id) ? { agent: id } : { error: `agent is claude or codex, not "${agent}".` };
}

const asker = (place: Place | null) => (place?.worktree ? `The agent in ${place.worktree.name}` : 'An agent');
/** Every project has a "main": on screen is another one than is meant. */
const unseenProject = ({ name, current }: AgentProject) => (current ? [] : [{ label: 'Project', name }]);
const capital = (text: string) => text[0]!.toUpperCase() + text.slice(1);

/** Where the agent works that asks; an unknown folder means what is on screen. */
function placeOf(projects: AgentProject[], cwd: string | null): Place | null {
  if (cwd === null) {
    const project = projects.find(({ current }) => current);
    return project ? { project, worktree: project.worktrees.find(({ open }) => open) } : null;
  }
  const [nearest] = allWorktrees(projects)
    .filter(({ worktree }) => inside(cwd, worktree.path))
    .sort((a, b) => b.worktree.path.length - a.worktree.path.length);
  if (nearest) return nearest;
  const project = projects.find(({ path }) => inside(cwd, path));
  return project ? { project } : null;
}

const allWorktrees = (projects: AgentProject[]): Found[] =>
  projects.flatMap((project) => project.worktrees.map((worktree) => ({ project, worktree })));

/** The first way of reading a name that finds anything decides; the asker's own project comes first. */
function findWorktree(projects: AgentProject[], wanted: string, place: Place | null): Found | { error: string } {
  const name = wanted.toLowerCase();
  const called = ({ worktree }: Found) => [worktree.name, worktree.branch ?? ''].map((text) => text.toLowerCase());
  const ways: ((found: Found) => boolean)[] = [
    ({ worktree }) => isAbsolute(wanted) && resolve(wanted) === worktree.path,
    (found) => called(found).includes(name),
    ({ worktree }) => basename(worktree.path).toLowerCase() === name,
    (found) => called(found).some((text) => text.includes(name)),
  ];
  for (const way of ways) {
    const all = allWorktrees(projects).filter(way);
    const own = all.filter(({ project }) => project === place?.project);
    const [match, ...others] = own.length > 0 ? own : all;
    if (!match) continue;
    if (others.length === 0) return match;
    const lines = [match, ...others].map(
      ({ project, worktree }) => `- ${worktree.name} (${project.name}): ${worktree.path}`,
    );
    return { error: [`More than one worktree matches "${wanted}". Pass its path.`, ...lines].join('\n') };
  }
  return { error: `No worktree open in Tarvik matches "${wanted}". Call list_worktrees to see them.` };
}

function worktreeListing(projects: AgentProject[], place: Place | null): string {
  if (projects.length === 0) return 'Tarvik has no project open.';
  const ordered = projects.toSorted((a, b) => Number(b === place?.project) - Number(a === place?.project));
  const blocks = ordered.map((project) => {
    const head = `${project.name} (${project.path})${project.current ? ', on screen' : ''}:`;
    const rows = project.worktrees.flatMap((worktree) => worktreeLines(worktree, worktree === place?.worktree));
    return [head, ...(rows.length > 0 ? rows : ['  Not a git repository, so no worktrees.'])].join('\n');
  });
  const here = place?.worktree ? `This agent works in ${place.worktree.name}. ` : '';
  return [...blocks, here + GUIDE].join('\n\n');
}

function worktreeLines(worktree: AgentWorktree, isCallers: boolean): string[] {
  const { name, branch, main, open, changed, ahead, behind, path, agents } = worktree;
  const notes = [
    main ? 'the main checkout' : 'a worktree',
    branch !== null && branch !== name && `branch ${branch}`,
    open && 'on screen in Tarvik',
    isCallers && 'this agent works here',
    Boolean(changed) && counted(changed!, 'changed file'),
    ahead > 0 && `${counted(ahead, 'commit')} ahead`,
    behind > 0 && `${counted(behind, 'commit')} behind`,
  ];
  const told = agents.length > 0 ? agents.map((state) => `  ${agentWords(state)}.`) : ['  No agent.'];
  return [`- ${name}: ${notes.filter(Boolean).join(', ')}.`, `  ${path}`, ...told];
}

function agentWords({ agent, state, question, working, latest }: AgentState): string {
  const name = nameOfAgent(agent);
  const quoted = (before: string, text: string | undefined, limit: number) =>
    text ? `${before}"${excerpt(text, limit)}"` : '';
  switch (state) {
    case 'asking':
      return `${name} is waiting on the developer${quoted(': ', question, 160)}`;
    case 'working':
      return `${name} is working${quoted(': ', working, 120)}`;
    case 'starting':
      return `${name} is starting`;
    default:
      return `${name} is idle${quoted(', last: ', latest, 160)}`;
  }
}
