/** What the agents in shells show on their screens, read while something here tells of it. */
import { type AgentScreen, readAgentScreen } from '../../shared/agent-screen.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { outOfSight } from '../state/background-pace.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { agentList, viewedPlace, type ViewedPlace } from './agent-list.ts';

const READ_MS = 1_000;
/** The status icon only counts who asks; its menu has everything read anew. */
const STATUS_READ_MS = 5_000;

/** Which subagent's work a terminal shows, and when that was read. */
export type AgentView = ViewedPlace & { at: number };

export class AgentScreens {
  /** By shell; a shell whose agent's screen was not read yet has none. */
  screens = $state.raw<ReadonlyMap<string, AgentScreen>>(new Map());
  /** By shell; one that shows its main agent has none. */
  views = $state.raw<ReadonlyMap<string, AgentView>>(new Map());
  /** The desktop shows an icon that tells of agents, whatever the window shows. */
  told = false;

  #watch: ReturnType<typeof setInterval> | null = null;
  #reading: Promise<void> | null = null;
  #readAt = 0;
  #lastScreens = '';
  #lastViews = '';

  constructor(
    private docks: Docks,
    private terminals: Terminals,
  ) {
    terminals.surveyed.add(() => {
      if (terminals.withAgents.length) this.#begin();
    });
  }

  /** The screen that speaks for a worktree: of an agent that asks, else of the first one. */
  agentScreenIn(row: { path: string }): { terminalId: string; screen: AgentScreen } | null {
    const here = this.terminals.agentsOn(row).flatMap(({ id }) => {
      const screen = this.screens.get(id);
      return screen ? [{ terminalId: id, screen }] : [];
    });
    return here.find(({ screen }) => screen.question) ?? here[0] ?? null;
  }

  #begin(): void {
    if (this.#watch !== null) return;
    if (this.seen || this.told) void this.read();
    this.#watch = setInterval(() => this.#tick(), READ_MS);
  }

  /** Whether somebody can see what the panel says of agents. */
  get seen(): boolean {
    return this.docks.isOpen('worktrees') && document.visibilityState === 'visible';
  }

  #tick(): void {
    if (!this.terminals.withAgents.length) {
      clearInterval(this.#watch!);
      this.#watch = null;
      this.#publish(new Map(), new Map());
    } else if (this.told && Date.now() - this.#readAt >= STATUS_READ_MS) {
      void this.read();
    } else if (this.seen && !outOfSight('agentScreens')) {
      void this.read();
    }
  }

  /** Reads every agent's screen; whoever asks while that goes on gets the same answer. */
  read(): Promise<void> {
    this.#readAt = Date.now();
    this.#reading ??= this.#readAll().finally(() => (this.#reading = null));
    return this.#reading;
  }

  /** For after a key: what it did is drawn by then. */
  readIn(ms: number): void {
    setTimeout(() => void this.read(), ms);
  }

  async #readAll(): Promise<void> {
    const shells = this.terminals.withAgents;
    const found = await Promise.all(shells.map(async ({ id }) => ({ id, ...(await tarvik.terminal.screen(id)) })));
    const screens = new Map<string, AgentScreen>();
    const views = new Map<string, ViewedPlace>();
    for (const { id, cols, lines } of found) {
      if (!lines.length) continue;
      screens.set(id, readAgentScreen(cols, lines));
      const view = viewedPlace(agentList(lines));
      if (view) views.set(id, view);
    }
    this.#publish(screens, views);
  }

  /** Views watch both: what looks as before is not given to them again. */
  #publish(screens: ReadonlyMap<string, AgentScreen>, views: ReadonlyMap<string, ViewedPlace>): void {
    const read = JSON.stringify([...screens]);
    if (read !== this.#lastScreens) {
      this.#lastScreens = read;
      this.screens = screens;
    }
    const look = ({ type, name, depth }: ViewedPlace['row']) => [type, name, depth];
    const shown = JSON.stringify(
      [...views].map(([id, { row, over, sameName, sameClock }]) => [
        id,
        look(row),
        over.map(look),
        sameName,
        sameClock,
      ]),
    );
    if (shown === this.#lastViews) return;
    this.#lastViews = shown;
    const at = Date.now();
    this.views = new Map([...views].map(([id, view]) => [id, { ...view, at }]));
  }
}
