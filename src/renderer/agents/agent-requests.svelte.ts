/**
 * What agents ask of the window through Tarvik's tools: who works where, to run the app, and to move the developer's
 * work.
 */
import { agentState } from '../../shared/agent-screen.ts';
import type { AgentProject, AgentWorktree, MoveOutcome, WorktreeMove } from '../../shared/agent-worktrees.ts';
import { agentById, AGENTS } from '../../shared/agents.ts';
import { inside } from '../../shared/paths.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { failureText } from '../failure.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Runs } from '../tasks/runs.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { NewWorktrees } from '../worktrees/new-worktrees.svelte.ts';
import type { Moves } from '../worktrees/moves.svelte.ts';
import { worktreeTitle } from '../worktrees/project-list.ts';
import type { OpenProject, Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { AgentScreens } from './agent-screens.svelte.ts';
import type { Agents } from './agents.svelte.ts';

type Open = Extract<WorktreeMove, { kind: 'open' }>;
type New = Extract<WorktreeMove, { kind: 'new' }>;

const refuse = (error: string): MoveOutcome => ({ ok: false, error });
const told = (note: string): MoveOutcome => ({ ok: true, note });

export class AgentRequests {
  constructor(
    private folder: Folder,
    private keyboard: Keyboard,
    private docks: Docks,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
    private runs: Runs,
    private moves: Moves,
    private newWorktrees: NewWorktrees,
  ) {}

  /** Once the window stands in its folder: what was asked before waits until then. */
  answer(): void {
    tarvik.agents.onLedgraRequest(() => this.docks.showForAgent('run'));
    tarvik.agents.onProxyRequest(() => this.docks.showForAgent('proxy'));
    tarvik.agents.onRunRequest((...asked) => this.runs.runForAgent(...asked));
    tarvik.agents.onWorktreesRequest(() => this.worktreesNow());
    tarvik.agents.onWorktreeMove((move) => this.move(move));
  }

  /** Everything is read anew: an agent decides by it. */
  async worktreesNow(): Promise<AgentProject[]> {
    await this.worktrees.readAll();
    await this.terminals.look();
    await this.screens.read();
    const open = this.worktrees.activeWorktree?.path;
    return this.worktrees.projectRows.map(({ entry, name, current, rows }) => ({
      ...{ name, path: entry.path, current },
      worktrees: rows.map((row) => this.#worktree(row, row.path === open)),
    }));
  }

  #worktree(row: WorktreeRow, open: boolean): AgentWorktree {
    const { path, branch, main, summary } = row;
    return {
      ...{ path, name: worktreeTitle(row), branch: branch ?? null, main, open },
      changed: summary?.changed ?? null,
      ahead: summary?.ahead ?? 0,
      behind: summary?.behind ?? 0,
      agents: this.terminals.agentsOn(row).map(({ agent, screen }) => agentState(agent, screen ?? undefined)),
    };
  }

  async move(move: WorktreeMove): Promise<MoveOutcome> {
    // The developer has agreed to it. Whoever has gone on to write elsewhere since stays there.
    const asked = this.keyboard.answeredAt;
    try {
      return await (move.kind === 'open' ? this.#open(move, asked) : this.#make(move, asked));
    } catch (error) {
      return refuse(failureText(error) || 'Tarvik could not do that.');
    }
  }

  #rowAt(path: string): { group: OpenProject; row: WorktreeRow } | null {
    for (const group of this.worktrees.projectRows) {
      const row = group.rows.find((one) => one.path === path);
      if (row) return { group, row };
    }
    return null;
  }

  /** Unless one is asked for, the agent that the project of a checkout works with. */
  async #agentFor(path: string, asked?: string): Promise<string> {
    if (asked !== undefined) return asked;
    const config = await tarvik
      .at(path)
      .worktrees.config()
      .catch(() => null);
    return (agentById(config?.agent ?? '') ?? AGENTS[0]!).id;
  }

  async #open({ path, message, agent: wanted }: Open, asked: number): Promise<MoveOutcome> {
    const place = this.#rowAt(path);
    if (!place) return refuse('That worktree is no longer open in Tarvik.');
    const { group, row } = place;
    const title = worktreeTitle(row);
    const show = () => this.moves.openProject(group.entry, row, asked);
    const find = () => this.terminals.agentsOn(row).find(({ agent }) => wanted === undefined || agent === wanted);
    if (message === undefined) {
      await show();
      // Its folder may have gone, or the developer has moved on.
      if (!inside(this.folder.workspace?.rootPath ?? '', path)) return refuse('Tarvik could not switch.');
      const there = find();
      if (there) await this.agents.revealAgentShell(there.id, asked);
      return told(`Tarvik shows ${title} now.`);
    }
    await this.terminals.look();
    const there = find();
    const agent = there?.agent ?? (await this.#agentFor(path, wanted));
    const name = agentById(agent)?.name ?? agent;
    // Before the window goes there: a worktree that opens empty would be given another agent.
    const shell = there?.id ?? (await this.agents.startAgentIn(row, agent));
    if (shell === null) return refuse(`Tarvik could not start ${name} in ${title}.`);
    await show();
    await this.agents.revealAgentShell(shell, asked);
    const words = { project: group.entry.path, agent, task: message };
    switch (await this.newWorktrees.tellAgent(row, shell, words)) {
      case 'sent':
        return told(
          there
            ? `Tarvik shows ${title} now, and ${name} there has the message.`
            : `Tarvik shows ${title} now, with ${name} started there and given the message.`,
        );
      case 'waiting':
        return told(
          `Tarvik shows ${title} now. ${name} there is not ready for a message yet, most likely asking the developer something; Tarvik sends it as soon as it is.`,
        );
      case 'gone':
        return refuse(`${name}'s shell in ${title} closed before it took the message.`);
    }
  }

  async #make(
    { from, branch, prompt, startPoint, label, agent: wanted, model, effort }: New,
    asked: number,
  ): Promise<MoveOutcome> {
    // Nothing is waited for between the look at the window and git's work in the project that it shows.
    const agent = await this.#agentFor(from, wanted);
    const tree = this.worktrees.projectRows;
    const place = this.worktrees.worktreeHolding(from);
    // A repository may lie in the folder of another project.
    const group =
      tree.find(({ rows }) => rows.some(({ path }) => path === place?.path)) ??
      tree.find(({ entry }) => inside(from, entry.path));
    if (!group) return refuse("The agent's project is no longer open in Tarvik.");
    if (!group.live) {
      await this.moves.openProject(group.entry, group.rows.find((row) => row.path === from) ?? null, asked);
      if (this.worktrees.activeProject !== group.entry.path) {
        return refuse("Tarvik could not open the agent's project to make the worktree in.");
      }
    }
    const name = agentById(agent)?.name ?? agent;
    const request = { branch, create: true, ...(startPoint && { startPoint }), ...(label && { label }) };
    const launch = { ...(model && { model }), ...(effort && { effort }) };
    const worktree = await this.newWorktrees.create(request, { agent, launch, task: prompt, asWords: true, asked });
    if (!worktree) return refuse(this.newWorktrees.lastError ?? 'Git could not make the worktree.');

    const title = worktreeTitle(worktree);
    const moved = this.moves.standsIn(worktree.path);
    const made = moved ? `Made ${title} and moved Tarvik there.` : `Made ${title}. The developer is busy elsewhere.`;
    const taking = this.newWorktrees.takingOf(worktree);
    if (!taking) return told(made);
    if (this.newWorktrees.setupOf(worktree))
      return told(`${made} ${name} there gets the prompt as soon as the project's set-up has ended.`);
    switch (await taking) {
      case 'sent':
        return told(
          moved
            ? `Made ${title}, moved Tarvik there, and ${name} there has the prompt.`
            : `${made} ${name} there has the prompt.`,
        );
      case 'waiting':
        return told(
          `${made} ${name} is still starting, or asking the developer whether to trust the folder; Tarvik hands it the prompt as soon as it is ready.`,
        );
      case 'gone':
        return told(`Made ${title}, but ${name}'s shell there closed before it took the prompt.`);
    }
  }
}
