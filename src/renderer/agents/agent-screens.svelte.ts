/** Reads what the agents in shells show on their screens: tabs, the rail and the panel tell who waits for an answer. */
import { type AgentScreen, readAgentScreen } from '../../shared/agent-screen.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { outOfSight } from '../state/background-pace.ts';
import type { Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { agentList, viewedPlace, type ViewedPlace } from './agent-list.ts';

const READ_MS = 1_000;
/** The status icon only counts who asks; its menu has everything read anew. */
const STATUS_READ_MS = 5_000;

/** Which subagent's work a terminal shows, and when that was read. */
export type AgentView = ViewedPlace & { at: number };

/** How much a shell had printed when its screen was last read, what that said, and whether the read before found as much. */
type Reading = { printed: number; said: string; isCertain: boolean };

export class AgentScreens {
  /** By shell; one that shows its main agent has none. */
  views = $state.raw<ReadonlyMap<string, AgentView>>(new Map());
  /** The desktop shows an icon that tells of agents, whatever the window shows. */
  #isTold = false;

  #watch: ReturnType<typeof setInterval> | null = null;
  #reading: Promise<void> | null = null;
  #readAt = -Infinity;
  readonly #readings = new WeakMap<Shell, Reading>();
  #lastViews = '';

  constructor(
    private docks: Docks,
    private terminals: Terminals,
  ) {
    terminals.surveyed.add(() => {
      if (terminals.withAgents.length) this.#begin();
    });
  }

  /**
   * The screen that speaks for a worktree: of an agent that asks, else of one at work, else of the first. Of several the
   * one in front, whose question the person takes it for.
   */
  agentScreenIn(row: { path: string }): { terminalId: string; screen: AgentScreen } | null {
    const all = this.terminals.agentsOn(row).flatMap(({ id, screen }) => (screen ? [{ terminalId: id, screen }] : []));
    const isInFront = ({ terminalId }: { terminalId: string }) => this.terminals.inFront.has(terminalId);
    const here = [...all.filter(isInFront), ...all.filter((agent) => !isInFront(agent))];
    const speaks = (what: 'question' | 'working') => here.find(({ screen }) => screen[what]);
    return speaks('question') ?? speaks('working') ?? here[0] ?? null;
  }

  setTold(isTold: boolean): void {
    this.#isTold = isTold;
  }

  #begin(): void {
    if (this.#watch !== null) return;
    void this.read();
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
      this.#publishViews(new Map());
    } else if (
      (this.#isTold && performance.now() - this.#readAt >= STATUS_READ_MS) ||
      (document.visibilityState === 'visible' && !outOfSight('agentScreens'))
    ) {
      void this.#readOnce((shell) => this.#hasNews(shell));
    }
  }

  /** Reads every agent's screen; whoever asks while that goes on gets the same answer. */
  read(): Promise<void> {
    return this.#readOnce(() => true);
  }

  /** For after a key: what it did is drawn by then. */
  readIn(ms: number): void {
    setTimeout(() => void this.read(), ms);
  }

  #readOnce(wanted: (shell: Shell) => boolean): Promise<void> {
    this.#readAt = performance.now();
    this.#reading ??= this.#readAll(this.terminals.withAgents.filter(wanted)).finally(() => (this.#reading = null));
    return this.#reading;
  }

  /** Output is counted before it is drawn: once nothing more comes, one more look is owed. */
  #hasNews(shell: Shell): boolean {
    const known = this.#readings.get(shell);
    return !known?.isCertain || known.printed !== shell.printed;
  }

  async #readAll(shells: readonly Shell[]): Promise<void> {
    const views = new Map<string, ViewedPlace>(this.views);
    const look = async (shell: Shell) => {
      const { printed, id } = shell;
      const { cols, lines, title } = await tarvik.terminal.screen(id);
      const list = agentList(lines);
      const view = viewedPlace(list);
      if (view) views.set(id, view);
      else views.delete(id);
      const screen = lines.length ? readAgentScreen(cols, lines, title) : null;
      const rests = screen !== null && !screen.working && !screen.question && !screen.jobs && list === null;
      const said = JSON.stringify([screen, rests]);
      const known = this.#readings.get(shell);
      this.#readings.set(shell, { printed, said, isCertain: known?.printed === printed });
      // Views watch it: what says the same as before is not given to them again.
      if (said !== known?.said || !shell.screen) shell.shows(screen, rests);
    };
    await Promise.all(shells.map(look));
    const living = new Set(this.terminals.withAgents.map(({ id }) => id));
    this.#publishViews(new Map([...views].filter(([id]) => living.has(id))));
  }

  #publishViews(views: ReadonlyMap<string, ViewedPlace>): void {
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
