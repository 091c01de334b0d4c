/** What the program's status icon knows of the agents, and what is chosen in its menu. */
import { agentState } from '../../shared/agent-screen.ts';
import type { MenuBarAgent, MenuBarSnapshot } from '../../shared/menu-bar.ts';
import { inside } from '../../shared/paths.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { folderName, worktreeTitle } from '../worktrees/project-list.ts';
import type { OpenProject, Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { AgentScreens } from './agent-screens.svelte.ts';
import type { AgentTyping } from './agent-typing.svelte.ts';
import type { Agents } from './agents.svelte.ts';

export class MenuBar {
  #sent = '';

  constructor(
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
    private typing: AgentTyping,
  ) {}

  /** Tells of agents as long as the desktop shows the icon, which the window layer notes on the root element. */
  start(): void {
    const root = document.documentElement;
    let stop: (() => void) | null = null;
    const look = () => {
      const isShown = root.hasAttribute('data-status-item');
      this.screens.setTold(isShown);
      if (isShown) stop ??= $effect.root(() => this.#follow());
      else {
        stop?.();
        stop = null;
      }
    };
    new MutationObserver(look).observe(root, { attributeFilter: ['data-status-item'] });
    look();
    tarvik.menuBar.onRefresh(() => {
      void this.screens.read().then(() => this.#publish(this.#snapshot, true));
    });
    tarvik.menuBar.onReveal((id) => void this.agents.revealAgentShell(id));
    tarvik.menuBar.onAnswer(({ terminalId, question, index }) => {
      void this.typing.answerAgent(terminalId, question, index);
    });
  }

  #follow(): void {
    $effect(() => this.#publish(this.#snapshot));
  }

  get #snapshot(): MenuBarSnapshot {
    return agentSnapshot(this.worktrees.projectRows, this.terminals);
  }

  /** @param always also when nothing is new: the menu waits for it */
  #publish(snapshot: MenuBarSnapshot, always = false): void {
    const text = JSON.stringify(snapshot);
    if (text === this.#sent && !always) return;
    this.#sent = text;
    tarvik.menuBar.publish(snapshot);
  }
}

/** The agents as the panel lists their worktrees; last those that stand in none. */
export function agentSnapshot(
  groups: readonly OpenProject[],
  terminals: Pick<Terminals, 'withAgents' | 'isChatTerminal'>,
): MenuBarSnapshot {
  const rows = groups.flatMap(({ name, rows }) => rows.map((row) => ({ project: name, row })));
  const listed = terminals.withAgents.map(
    ({ id, title, cwd, agent, screen }): { place: number; agent: MenuBarAgent } => {
      const holding = rows.filter(({ row }) => inside(cwd, row.path));
      const deepest = Math.max(...holding.map(({ row }) => row.path.length));
      const held = holding.find(({ row }) => row.path.length === deepest);
      const isInChat = terminals.isChatTerminal(id);
      const project = held?.project ?? (isInChat ? 'Chats' : folderName(cwd));
      const worktree = held ? worktreeTitle(held.row) : isInChat ? title : folderName(cwd);
      const { state } = agentState(agent, screen ?? undefined);
      return { place: held ? rows.indexOf(held) : Infinity, agent: { id, agent, project, worktree, state, ...screen } };
    },
  );
  // Agents of one worktree keep the order of their shells.
  return {
    agents: listed
      .sort((one, other) => (one.place === other.place ? 0 : one.place - other.place))
      .map(({ agent }) => agent),
  };
}
