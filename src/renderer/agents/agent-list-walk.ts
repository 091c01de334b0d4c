import { type AgentList, type AgentListRow, drawnUnder, rowMatch, type SubagentStep } from './agent-list.ts';

export type WalkKey = 'up' | 'down' | 'enter';
export type WalkTarget =
  | 'main'
  | (SubagentStep & {
      ancestors: readonly SubagentStep[];
      /** Its place among the siblings that cannot be told from it by name, and how many those are with it. */
      nth: number;
      of: number;
      /** How many siblings of its kind began with it, or a moment before. */
      together: number;
    });

/** The place of the main agent, the first in the whole list. */
const HOME = 0;

type Found = { places: number[]; by: 'name' | 'time' };
type Fit = 'whole' | 'part' | 'any';

/**
 * Leads through the list to one agent, key by key. The list shows a few rows of many, hides what is below an agent
 * that is not open, and changes while it is walked: so every key is chosen from what was read after the last one.
 */
export class AgentListWalk {
  /** After an "enter": whether it opens the target, and not only somebody on the way. */
  arrived = false;
  #way: readonly SubagentStep[];
  /** The rows seen since the list was last redrawn, by their place in the whole list. */
  #seen = new Map<number, AgentListRow>();
  /** How many steps of the way are open. */
  #opened = 0;
  /** What the last "enter" opened: a step of the way, or the main agent. */
  #opening: number | 'home' | null = null;
  #beenHome = false;

  constructor(
    private target: WalkTarget,
    private now: () => number = Date.now,
  ) {
    this.#way = target === 'main' ? [] : [...target.ancestors, target];
  }

  next(list: AgentList): WalkKey | null {
    this.#noteOpened();
    const selected = list.rows.findIndex((row) => row.selected);
    if (selected < 0) return null;
    const placeOf = (index: number) => (index === 0 ? HOME : list.above + index);
    const pointer = placeOf(selected);
    const { target } = this;
    if (target === 'main') return this.#head(pointer, HOME, null);
    list.rows.forEach((row, index) => index > 0 && this.#seen.set(placeOf(index), row));

    const goal = this.#way.length - 1;
    const toTarget = ({ places, by }: Found) => {
      const nth = by === 'time' ? target.together : target.of <= 1 ? 0 : target.nth;
      return this.#head(pointer, places[Math.min(nth, places.length - 1)]!, null);
    };
    const near = target.of <= 1 ? this.#find(goal, 'whole') : null;
    if (near && (near.by === 'name' || target.together === 0)) return this.#head(pointer, near.places[0]!, null);

    const last = list.rows.length - 1 + list.above + list.below;
    for (let place = pointer + 1; place <= last; place++) if (!this.#seen.has(place)) return 'down';
    for (let place = pointer - 1; place > HOME; place--) if (!this.#seen.has(place)) return 'up';

    const whole = this.#find(goal, 'whole');
    if (whole) return toTarget(whole);
    for (let step = goal - 1; step >= this.#opened; step--) {
      const found = this.#find(step, 'whole') ?? this.#find(step, 'part');
      if (found) return this.#head(pointer, found.places[0]!, step);
    }
    // A nested agent's view draws only a part of the list.
    if (!this.#beenHome && [...this.#seen.values()].some(({ viewed, depth }) => viewed && depth > 0)) {
      return this.#head(pointer, HOME, 'home');
    }
    const anywhere = this.#find(goal, 'part') ?? this.#find(goal, 'any');
    return anywhere && toTarget(anywhere);
  }

  #noteOpened(): void {
    if (this.#opening === null) return;
    if (this.#opening === 'home') {
      this.#beenHome = true;
      this.#opened = 0;
    } else this.#opened = Math.max(this.#opened, this.#opening + 1);
    this.#opening = null;
    this.#seen.clear();
  }

  /** @param opening what an "enter" there opens on the way; null when it is the target */
  #head(pointer: number, place: number, opening: number | 'home' | null): WalkKey {
    if (pointer !== place) return pointer < place ? 'down' : 'up';
    if (opening === null) this.arrived = true;
    else this.#opening = opening;
    return 'enter';
  }

  /** The rows that may be a step of the way; a name tells more than a time. */
  #find(step: number, fit: Fit): Found | null {
    const now = this.now();
    const places: Record<Found['by'], number[]> = { name: [], time: [] };
    for (const [place, row] of [...this.#seen].sort(([one], [other]) => one - other)) {
      const by = rowMatch(row, this.#way[step]!, now);
      if (by && (fit === 'any' || this.#fitOf(place, row, step, now) === fit)) places[by].push(place);
    }
    if (places.name.length) return { places: places.name, by: 'name' };
    return places.time.length ? { places: places.time, by: 'time' } : null;
  }

  #fitOf(place: number, row: AgentListRow, step: number, now: number): 'whole' | 'part' | null {
    const over: AgentListRow[] = [];
    let { depth } = row;
    for (let at = place - 1; depth > 0; at--) {
      const above = this.#seen.get(at);
      if (!above) return null;
      if (above.depth >= depth) continue;
      over.unshift(above);
      depth = above.depth;
    }
    return drawnUnder(over, this.#way.slice(0, step), now);
  }
}
