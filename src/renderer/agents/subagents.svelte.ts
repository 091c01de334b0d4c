/** The subagents that work for the agents in shells, and the way into the view that their agent has of each. */
import type { RunningSubagent } from '../../shared/agent-sessions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Asked } from '../keyboard/keyboard.svelte.ts';
import type { ClaudeShell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { type AgentList, agentList, drawnUnder, rowMatch, sameList } from './agent-list.ts';
import { AgentListWalk, type WalkKey, type WalkTarget } from './agent-list-walk.ts';
import type { AgentScreens } from './agent-screens.svelte.ts';
import type { AgentTyping } from './agent-typing.svelte.ts';
import type { Agents } from './agents.svelte.ts';
import { sameSubagents, type SubagentRow, subagentLabel, subagentStep, subagentTree } from './subagent-tree.ts';

const KEYS: Record<WalkKey | 'escape', string> = { down: '\x1b[B', up: '\x1b[A', enter: '\r', escape: '\x1b' };
/** Subagents started in one go differ by no more than this. */
const TOGETHER_MS = 5_000;
const LIST_MS = 1_500;
const LIST_LOOK_MS = 100;
const KEY_MS = 1_000;
const KEY_LOOK_MS = 40;
const ENTRIES = 6;

const ASKING = 'The agent is asking something. Answer it first, then open the subagent.';

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

export class Subagents {
  /** By shell: those that work for its agent now; a shell without any is absent. */
  running = $state.raw<ReadonlyMap<string, RunningSubagent[]>>(new Map());
  readonly #opening = new Set<string>();

  constructor(
    private notice: Notice,
    private terminals: Terminals,
    private agents: Agents,
    private screens: AgentScreens,
    private typing: AgentTyping,
  ) {
    terminals.surveyed.add(() => void (screens.seen && this.#read()));
  }

  async #read(): Promise<void> {
    const look = async ({ id, agentPid }: ClaudeShell) =>
      [id, await tarvik.agents.subagents(agentPid).catch(() => [])] as const;
    const found = await Promise.all(this.terminals.withClaude.map(look));
    const next = new Map(found.filter(([, subagents]) => subagents.length));
    const same = ([id, subagents]: [string, RunningSubagent[]]) => sameSubagents(subagents, this.running.get(id) ?? []);
    if (next.size !== this.running.size || ![...next].every(same)) this.running = next;
  }

  /** The subagents of a worktree's agents, each behind the one that started it. */
  subagentsIn(row: { path: string }): SubagentRow[] {
    // While nobody sees the panel nothing is read, and they may have ended with their agent.
    const all = this.terminals
      .agentsOn(row)
      .flatMap(({ id }) => (this.running.get(id) ?? []).map((subagent) => ({ ...subagent, terminalId: id })));
    return subagentTree(all.sort((one, other) => one.started - other.started));
  }

  /** Whether its terminal shows this subagent's work. */
  showsSubagent(subagent: RunningSubagent & { terminalId: string }): boolean {
    const view = this.screens.views.get(subagent.terminalId);
    if (!view) return false;
    const matchOf = (other: RunningSubagent) => rowMatch(view.row, subagentStep(other), view.at);
    const match = matchOf(subagent);
    if (!match || !drawnUnder(view.over, subagent.ancestors, view.at)) return false;
    const siblings = this.#siblings(subagent);
    if (match === 'time' && siblings.some((other) => matchOf(other) === 'name')) return false;
    const alike = siblings.filter((other) => matchOf(other) === match);
    const place = match === 'name' ? view.sameName : view.sameClock;
    return alike.length <= 1 || alike[Math.min(place, alike.length - 1)]!.id === subagent.id;
  }

  /** Those with the same parent, itself among them, the oldest first. */
  #siblings({ terminalId, parent }: RunningSubagent & { terminalId: string }): RunningSubagent[] {
    return (this.running.get(terminalId) ?? []).filter((other) => other.parent === parent);
  }

  /** Has an agent show one of its subagents, or with null itself; answers whether it does. */
  async openSubagentInTerminal(id: string, subagent: SubagentRow | null, asked?: Asked): Promise<boolean> {
    if (this.#opening.has(id)) return false;
    this.#opening.add(id);
    try {
      await this.agents.revealAgentShell(id, asked);
      const failure = await this.typing.alone(id, () => this.#open(id, subagent ? this.#targetOf(subagent) : 'main'));
      if (failure) this.notice.refuse(failure);
      else this.screens.readIn(250);
      return !failure;
    } finally {
      this.#opening.delete(id);
    }
  }

  #targetOf(subagent: SubagentRow): WalkTarget {
    const siblings = this.#siblings(subagent);
    const alike = siblings.filter(
      (other) => other.name === subagent.name && subagentLabel(other) === subagentLabel(subagent),
    );
    const kind = ({ name, type }: RunningSubagent) => name || type;
    const together = siblings.filter(
      (other) =>
        other.id !== subagent.id &&
        kind(other) === kind(subagent) &&
        other.started <= subagent.started &&
        subagent.started - other.started < TOGETHER_MS,
    );
    return {
      ...subagentStep(subagent),
      ancestors: subagent.ancestors,
      nth: Math.max(
        0,
        alike.findIndex((other) => other.id === subagent.id),
      ),
      of: Math.max(1, alike.length),
      together: together.length,
    };
  }

  /** Answers why it could not. */
  async #open(id: string, target: WalkTarget): Promise<string | null> {
    if (await this.typing.questionIn(id)) return ASKING;
    let list = await this.#listIn(id);
    for (let waited = 0; !list && waited < LIST_MS; waited += LIST_LOOK_MS) {
      await pause(LIST_LOOK_MS);
      list = await this.#listIn(id);
    }
    if (!list) return 'Claude Code is not listing its subagents here now.';

    const walk = new AgentListWalk(target);
    const depth = target === 'main' ? 1 : 1 + target.ancestors.length;
    const steps = 12 + 4 * (list.rows.length + list.above + list.below) * depth;
    let entries = 0;
    for (let step = 0; list && step < steps; step++) {
      const inList = list.rows.some(({ selected }) => selected);
      if (!inList && ++entries > ENTRIES) break;
      const key = inList ? walk.next(list) : 'down';
      if (!key) break;
      // A question takes every key, also the one that would leave the list.
      if (await this.typing.questionIn(id)) return ASKING;
      list = await this.#press(id, key, list);
      if (key !== 'enter' || !walk.arrived) continue;
      this.#leave(id, list);
      return null;
    }
    this.#leave(id, list);
    return 'That subagent has finished.';
  }

  /** Answers the list once it shows what the key did, or as it is when that takes too long. */
  async #press(id: string, key: WalkKey, before: AgentList): Promise<AgentList | null> {
    tarvik.terminal.write(id, KEYS[key]);
    for (let waited = 0; waited < KEY_MS; waited += KEY_LOOK_MS) {
      await pause(KEY_LOOK_MS);
      const list = await this.#listIn(id);
      if (list && !sameList(list, before)) return list;
    }
    return this.#listIn(id);
  }

  /** Gives the keyboard back to the agent's input row. */
  #leave(id: string, list: AgentList | null): void {
    if (list?.rows.some(({ selected }) => selected)) tarvik.terminal.write(id, KEYS.escape);
  }

  async #listIn(id: string): Promise<AgentList | null> {
    return agentList((await tarvik.terminal.screen(id)).lines);
  }
}
