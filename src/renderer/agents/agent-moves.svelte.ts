/** Agents that carry their work on in another worktree: their shell goes with them, and the developer is asked. */
import { inside, movedPath } from '../../shared/paths.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { isRecord, readJson, readText, writeText } from '../state/storage.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import {
  type AgentMove,
  type AgentMoves as Moves,
  keepMoves,
  movedFrom,
  movedRows,
  type MoveSighting,
  moveToAsk,
  noteMove,
  sight,
  withoutMove,
} from '../worktrees/agent-moves.ts';
import type { Displaced } from '../worktrees/displaced.ts';
import { folderName, worktreeTitle } from '../worktrees/project-list.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import type { Agents } from './agents.svelte.ts';
import type { Conversations } from './conversations.svelte.ts';

/** What is known of the way of a shell's agent. */
type Path = {
  /** Where it last said that it works. */
  reported?: string;
  /** Its folder was gone then. */
  isStranded?: boolean;
  /** The worktree that it was last seen in, until it has settled there. */
  sighting?: MoveSighting;
  /** Once it has moved: where the shell itself stands, and the agent's process. */
  origin?: { cwd: string; pid: number | null };
};

/** What a reload does not forget, by shell. */
const MOVES_KEY = 'tarvik.agents.moves';

export class AgentMoves {
  moves = $state.raw<Moves>(new Map());
  readonly #paths = new WeakMap<Shell, Path>();
  #stored = readText(MOVES_KEY) ?? '{}';

  /** The move that the panel asks about: one at a time, on a row that can be seen. */
  readonly asked: { shell: string; move: AgentMove } | null = $derived.by(() => {
    const open = this.worktrees.projectRows.filter(({ entry }) => !entry.collapsed);
    return moveToAsk(this.moves, new Set(open.flatMap(({ rows }) => rows.map(({ path }) => path))));
  });

  constructor(
    private notice: Notice,
    private worktrees: Worktrees,
    private terminals: Terminals,
    private agents: Agents,
    conversations: Conversations,
  ) {
    conversations.located.add((folders) => this.#follow(folders));
    terminals.displaced.add((shells, displaced) => this.#displace(shells, displaced));
    worktrees.replaced.add((folder, left) => {
      this.moves = movedRows(this.moves, folder, left);
      this.#store();
    });
    this.#restore();
  }

  /** Their shells stand where they had gone: nobody is asked again about a move that was answered. */
  #restore(): void {
    const stored = readJson(MOVES_KEY);
    for (const shell of this.terminals.shells) {
      const known = isRecord(stored) ? stored[shell.id] : undefined;
      if (!isRecord(known) || !isRecord(known.origin)) continue;
      this.#paths.set(shell, { origin: { cwd: String(known.origin.cwd), pid: Number(known.origin.pid) } });
      if (!isRecord(known.move)) continue;
      const { from, to, stayed } = known.move;
      const move = { from: String(from), to: String(to), stayed: stayed === true };
      this.moves = new Map(this.moves).set(shell.id, move);
    }
    // Those of the last launch are gone: their names go to other shells in this one.
    this.#store();
  }

  #store(): void {
    const moved = this.terminals.shells.flatMap((shell) => {
      const origin = this.#paths.get(shell)?.origin;
      return origin ? [[shell.id, { origin, move: this.moves.get(shell.id) }]] : [];
    });
    const text = JSON.stringify(Object.fromEntries(moved));
    if (text !== this.#stored && writeText(MOVES_KEY, text)) this.#stored = text;
  }

  /** The name of the worktree to which an agent of this one has gone. */
  agentMovedFrom({ path }: { path: string }): string | null {
    const to = movedFrom(this.moves, path);
    return to === null ? null : this.rowName(to);
  }

  /** The agent was not led away from there: its worktree is gone. */
  isStranded({ from }: AgentMove): boolean {
    const row = this.worktrees.worktreeHolding(from);
    return row?.path !== from || row.prunable;
  }

  rowName(path: string): string {
    const row = this.worktrees.worktreeHolding(path);
    return row?.path === path ? worktreeTitle(row) : folderName(path);
  }

  async followAgent(shell: string): Promise<void> {
    this.moves = withoutMove(this.moves, shell);
    this.#store();
    await this.agents.revealAgentShell(shell);
  }

  /** The row it left goes on saying where it went. */
  stayWithAgent(shell: string): void {
    const move = this.moves.get(shell);
    if (move) this.moves = new Map(this.moves).set(shell, { ...move, stayed: true });
    this.#store();
  }

  /** Somebody moved or removed a worktree: what is known of the ways through it goes by its new place. */
  #displace(stood: readonly Shell[], { record, from, to, isGone }: Displaced): void {
    if (!isGone) this.moves = movedRows(this.moves, from, to);
    for (const shell of this.terminals.withAgents) {
      const path = this.#paths.get(shell) ?? {};
      this.#paths.set(shell, path);
      const { origin } = path;
      if (origin && inside(origin.cwd, from)) origin.cwd = isGone ? to : movedPath(origin.cwd, from, to);
      if (!stood.includes(shell)) continue;
      if (isGone) {
        path.origin ??= { cwd: to, pid: shell.agentPid };
        this.moves = noteMove(this.moves, shell.id, from, to).moves;
      } else if (shell.lost?.record === record) {
        // It was only out of git's sight.
        delete path.origin;
        this.moves = withoutMove(this.moves, shell.id);
      }
    }
    this.#store();
  }

  /** @param folders where the agents work */
  async #follow(folders: ReadonlyMap<Shell, string>): Promise<void> {
    // A worktree that was moved under an agent looks the same as one that it has gone to, until git has been asked; and
    // it may have made the one it works in, of which nobody has read while the panel is closed.
    const isNews = ([shell, folder]: [Shell, string]) =>
      ![shell.cwd, this.#paths.get(shell)?.reported].includes(folder);
    const isNewlyStranded = (shell: Shell) => shell.isStranded && !this.#paths.get(shell)?.isStranded;
    if ([...folders].some(isNews) || this.terminals.withAgents.some(isNewlyStranded)) await this.worktrees.readAll();
    const { shells } = this.terminals;
    let moves = keepMoves(this.moves, new Set(shells.map(({ id }) => id)));
    let hasNews = false;
    for (const shell of shells) {
      let path = this.#paths.get(shell) ?? {};
      if (path.origin && path.origin.pid !== shell.agentPid) {
        // The agent has quit: what is typed now runs where the shell stands.
        this.terminals.moveShell(shell, path.origin.cwd);
        moves = withoutMove(moves, shell.id);
        hasNews = true;
        path = {};
      }
      this.#paths.set(shell, path);
      path.isStranded = shell.isStranded;
      const folder = folders.get(shell);
      if (folder === undefined || shell.isStranded || this.terminals.isChatTerminal(shell.id)) continue;

      const { cwd, agentPid: pid } = shell;
      path.reported = folder;
      const row = this.worktrees.worktreeHolding(cwd)?.path ?? null;
      const there = this.worktrees.worktreeHolding(folder)?.path ?? null;
      const { sighting, moved } = sight(row, there, path.sighting, performance.now());
      path.sighting = sighting;
      if (moved === undefined) continue;
      path.origin ??= { cwd, pid };
      this.terminals.moveShell(shell, folder);
      hasNews = true;
      if (row === null) continue;
      const noted = noteMove(moves, shell.id, row, moved);
      moves = noted.moves;
      if (noted.back) this.notice.flash(`Agent is back in ${this.rowName(moved)}`);
    }

    this.moves = moves;
    this.#store();
    if (hasNews) void this.worktrees.readAll();
  }
}
