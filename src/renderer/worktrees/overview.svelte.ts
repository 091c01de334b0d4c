/** What goes on in the checkouts, as the panel and the rail say it. */
import { isTaskOf } from '../../shared/consoles.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import type { AgentMoves } from '../agents/agent-moves.svelte.ts';
import type { AgentScreens } from '../agents/agent-screens.svelte.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { Subagents } from '../agents/subagents.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import type { Arrangement } from './arrangement.svelte.ts';
import { shellsKeptAwake } from './kept-awake.ts';
import type { NewWorktrees } from './new-worktrees.svelte.ts';
import type { ProjectEntry } from './project-list.ts';
import { type AgentStatus, agentStatus, type WorktreeStatus, worktreeStatus } from './worktree-status.ts';
import type { OpenProject, Worktrees } from './worktrees.svelte.ts';

export class Overview {
  /** Something happens, or has been said unseen, in a checkout of any open project. */
  readonly busy = $derived.by(() => this.worktrees.projectRows.some(({ rows }) => this.isBusy(rows)));

  /** An agent waits for an answer, wherever it works. */
  readonly asks = $derived.by(() => this.terminals.withAgents.some(({ screen }) => screen?.question));

  constructor(
    private folder: Folder,
    private arrangement: Arrangement,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private tasks: Tasks,
    private agents: Agents,
    private screens: AgentScreens,
    private moves: AgentMoves,
    private subagents: Subagents,
    private newWorktrees: NewWorktrees,
  ) {}

  start(): void {
    let told = '[]';
    $effect.root(() => {
      $effect(() => {
        const rows = this.worktrees.projectRows.flatMap((group) => group.rows.map(({ path }) => path));
        const shells = shellsKeptAwake(this.terminals.shells, rows, this.arrangement.keptAwake);
        if (JSON.stringify(shells) === told) return;
        told = JSON.stringify(shells);
        tarvik.agents.keepAwakeFor(shells);
      });
    });
  }

  statusOf(row: WorktreeRow): WorktreeStatus {
    const tasks = this.#tasksIn(row);
    const { app } = this.tasks;
    const isAlone = tasks.length === 1 && tasks[0] === app?.session;
    const gone = isAlone && app?.state !== 'running' ? app?.state : undefined;
    return worktreeStatus(row, {
      ...(gone && { app: gone }),
      agents: this.agents.agentsIn(row),
      screen: this.screens.agentScreenIn(row)?.screen,
      subagents: this.subagents.subagentsIn(row).length,
      tasks: tasks.length,
      movedTo: this.moves.agentMovedFrom(row),
    });
  }

  /** What the agents of a project say that has no checkouts; null where none runs. */
  agentStatusIn({ path }: ProjectEntry): AgentStatus | null {
    if (this.terminals.agentsOn({ path }).length === 0) return null;
    return agentStatus({
      screen: this.screens.agentScreenIn({ path })?.screen,
      subagents: this.subagents.subagentsIn({ path }).length,
    });
  }

  /**
   * What runs in a checkout beside its agents, by name: a server that is left there unseen answers the page of another
   * checkout.
   */
  programsIn(row: WorktreeRow): string[] {
    const inShells = this.terminals.on(row).flatMap(({ agent, running }) => (agent === null && running) || []);
    return [...this.#tasksIn(row).map((id) => this.tasks.nameOf(id)), ...inShells];
  }

  #tasksIn(row: WorktreeRow): string[] {
    return this.tasks.runningTaskIds.filter((id) => isTaskOf(row.taskPrefix, id));
  }

  /** The row that the window is moving to, or else the one it stands in. */
  readonly chosen = $derived.by(
    () => this.folder.target?.row ?? this.newWorktrees.chosen ?? this.worktrees.activeWorktree?.path ?? null,
  );

  isAsking({ entry, rows }: OpenProject): boolean {
    const places = rows.length > 0 ? rows : [entry];
    return places.some((place) => this.terminals.agentsOn(place).some(({ screen }) => screen?.question));
  }

  isBusy(rows: WorktreeRow[]): boolean {
    return rows.some((row) => {
      if (this.terminals.worktreeUnread(row) > 0) return true;
      const { id, tone } = this.statusOf(row);
      return tone === 'busy' || id === 'agent';
    });
  }
}
