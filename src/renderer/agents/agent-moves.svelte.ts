/** Agents that carry their work on in another worktree: their shell goes with them, and the developer is asked. */
import type { Notice } from '../frame/notice.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import {
  type AgentMove,
  type AgentMoves as Moves,
  keepMoves,
  movedFrom,
  type MoveSighting,
  moveToAsk,
  noteMove,
  sight,
  withoutMove,
} from '../workspaces/agent-moves.ts';
import { workspaceName, worktreeTitle } from '../workspaces/workspaces-list.ts';
import type { Worktrees } from '../workspaces/worktrees.svelte.ts';
import type { Agents } from './agents.svelte.ts';
import type { Conversations } from './conversations.svelte.ts';

export class AgentMoves {
  moves = $state.raw<Moves>(new Map());
  /** By shell: the worktree that its agent was last seen in, until it has settled there. */
  readonly #sightings = new Map<string, MoveSighting>();
  /** By shell whose agent has moved: where the shell itself stands, and that agent's process. */
  readonly #origins = new Map<string, { cwd: string; pid: number | undefined }>();

  /** The move that the panel asks about: one at a time, on a row that can be seen. */
  readonly asked: { shell: string; move: AgentMove } | null = $derived.by(() => {
    const open = this.worktrees.workspaceTree.filter(({ entry }) => !entry.collapsed);
    return moveToAsk(this.moves, new Set(open.flatMap(({ rows }) => rows.map(({ path }) => path))));
  });

  /** By shell, where its agent last said that it works. */
  readonly #reported = new Map<string, string>();

  constructor(
    private notice: Notice,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    conversations: Conversations,
  ) {
    conversations.located.add((folders) => this.#follow(folders));
  }

  /** The name of the worktree to which an agent of this one has gone. */
  agentMovedFrom({ path }: { path: string }): string | null {
    const to = movedFrom(this.moves, path);
    return to === null ? null : this.rowName(to);
  }

  rowName(path: string): string {
    const row = this.worktrees.worktreeHolding(path);
    return row?.path === path ? worktreeTitle(row) : workspaceName(path);
  }

  async followAgent(shell: string): Promise<void> {
    this.moves = withoutMove(this.moves, shell);
    await this.agents.revealAgentShell(shell);
  }

  /** The row it left goes on saying where it went. */
  stayWithAgent(shell: string): void {
    const move = this.moves.get(shell);
    if (move) this.moves = new Map(this.moves).set(shell, { ...move, stayed: true });
  }

  /** @param folders by shell, where its agent says that it works */
  #follow(folders: ReadonlyMap<string, string>): void {
    const { terminals, terminalAgentPids } = this.terminals;
    const live = new Set(terminals.map(({ id }) => id));
    for (const known of [this.#sightings, this.#origins, this.#reported]) {
      for (const id of [...known.keys()]) if (!live.has(id)) known.delete(id);
    }
    let moves = keepMoves(this.moves, live);
    const places = new Map(terminals.map(({ id, cwd }) => [id, cwd]));

    for (const [id, { cwd, pid }] of [...this.#origins]) {
      if (terminalAgentPids.get(id) === pid) continue;
      // The agent has quit: what is typed now runs where the shell stands.
      this.#origins.delete(id);
      this.#sightings.delete(id);
      this.#reported.delete(id);
      places.set(id, cwd);
      moves = withoutMove(moves, id);
    }

    let namesNewFolder = false;
    for (const [id, folder] of folders) {
      const place = places.get(id);
      if (place === undefined || this.terminals.isChatTerminal(id)) continue;
      namesNewFolder ||= folder !== place && folder !== this.#reported.get(id);
      this.#reported.set(id, folder);
      const row = this.worktrees.worktreeHolding(place)?.path ?? null;
      const there = this.worktrees.worktreeHolding(folder)?.path ?? null;
      const { sighting, moved } = sight(row, there, this.#sightings.get(id), Date.now());
      if (sighting) this.#sightings.set(id, sighting);
      else this.#sightings.delete(id);
      if (moved === undefined) continue;
      if (!this.#origins.has(id)) this.#origins.set(id, { cwd: place, pid: terminalAgentPids.get(id) });
      places.set(id, folder);
      if (row === null) continue;
      const noted = noteMove(moves, id, row, moved);
      moves = noted.moves;
      if (noted.back) this.notice.flash(`Agent is back in ${this.rowName(moved)}`);
    }

    this.moves = moves;
    const moved = terminals.some(({ id, cwd }) => places.get(id) !== cwd);
    if (moved) this.terminals.terminals = terminals.map((terminal) => ({ ...terminal, cwd: places.get(terminal.id)! }));
    // It may have made the worktree it works in, of which nobody has read while the panel is closed.
    if (!moved && !namesNewFolder) return;
    void this.worktrees.refreshWorktrees();
    void this.worktrees.refreshOtherWorkspaces();
  }
}
