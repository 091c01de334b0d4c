/** What plain git, or the disk, has done to worktrees since their repository was last read. */
import { inside } from '../../shared/paths.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { isRecord } from '../state/storage.ts';

/** What stood in one folder belongs to another now. */
export type Displaced = {
  /** What git knows the worktree by, wherever it stands. */
  record: string;
  from: string;
  to: string;
  /** It was not moved there, but removed: this is what is left of its repository. */
  isGone: boolean;
};

/** The folder in which a worktree was last seen. */
export type Place = { path: string; isGone?: true };
/** By git's record of each worktree. */
export type Places = Readonly<Record<string, Place>>;
/** Of each repository. */
type SeenWorktrees = Readonly<Record<string, Places>>;

export const SEEN_KEY = 'tarvik.worktrees.seen';

/** Agents make and remove worktrees all day: of the removed ones so many are remembered. */
const MOST_GONE = 200;

export function readSeen(value: unknown): SeenWorktrees {
  const placeOf = (place: unknown): Place =>
    isRecord(place)
      ? { path: String(place.path), ...(place.isGone === true && { isGone: true }) }
      : { path: `${place}` };
  const stored = Object.entries(isRecord(value) ? value : {});
  return Object.fromEntries(
    stored.flatMap(([repository, places]) =>
      isRecord(places)
        ? [[repository, Object.fromEntries(Object.entries(places).map(([record, place]) => [record, placeOf(place)]))]]
        : [],
    ),
  );
}

export type Changes = {
  places: Places;
  gone: Displaced[];
  /** Folders of removed worktrees in which others stand now. What is left of the first is not for those. */
  taken: string[];
  /** Folders of worktrees that were made anew in their place: what was begun in the first goes on there. */
  anew: string[];
  /** Those that were only out of sight, and stand where they were. */
  back: Displaced[];
  moved: Displaced[];
  /** The same moves in the order in which each finds its new folder free. Some take two steps. */
  steps: Displaced[];
};

export function changesSince(before: Places, rows: readonly WorktreeRow[]): Changes {
  const living = rows.filter(({ prunable }) => !prunable);
  const home = (living.find(({ main }) => main) ?? living[0])?.path;
  // Where nothing is left it is the repository that has gone.
  if (home === undefined) return { places: before, gone: [], taken: [], anew: [], back: [], moved: [], steps: [] };

  const now = new Map(living.flatMap(({ record, path }) => (record === undefined ? [] : [[record, path]])));
  const holders = new Map([...now].map(([record, path]) => [path, record]));
  // One that moves at this moment has no record yet: of what is missing nothing can be said.
  const isWhole = living.every(({ main, record }) => main || record !== undefined);
  const gone: Displaced[] = [];
  const back: Displaced[] = [];
  const moved: Displaced[] = [];
  const anew: string[] = [];
  const removed: [string, Place][] = [];
  const standing: [string, Place][] = [];
  for (const [record, place] of Object.entries(before)) {
    const { path: from, isGone = false } = place;
    const to = now.get(record);
    const holder = holders.get(from);
    if (to !== undefined) {
      if (to !== from) moved.push({ record, from, to, isGone: false });
      else if (isGone) back.push({ record, from, to, isGone: false });
    } else if (!isWhole) {
      standing.push([record, place]);
    } else if (isGone || holder === undefined || before[holder]) {
      if (!isGone) gone.push({ record, from, to: home, isGone: true });
      removed.push([record, { path: from, isGone: true }]);
    } else {
      anew.push(from);
    }
  }
  const taken = [...new Set(removed.map(([, { path }]) => path))].filter((path) => holders.has(path));
  const left = removed.filter(([, { path }]) => !holders.has(path)).slice(-MOST_GONE);
  const places = Object.fromEntries([...left, ...standing, ...[...now].map(([record, path]) => [record, { path }])]);
  return { places, gone, taken, anew, back, moved, steps: inOrder(moved) };
}

/** Nobody can stand there. */
const ASIDE = '/dev/null/';

/** Whether a path is that of a worktree on its way, which has just stepped aside for another. */
export const isAside = (path: string): boolean => path.startsWith(ASIDE);

/** What makes room goes first. Where some have changed places, one of them steps aside until the others have gone. */
function inOrder(moved: readonly Displaced[]): Displaced[] {
  const steps: Displaced[] = [];
  for (let left = [...moved]; left.length > 0;) {
    const isInWay = (one: Displaced, other: Displaced) =>
      one !== other && (inside(other.from, one.from) || inside(other.from, one.to) || inside(one.to, other.from));
    const next = left.find((one) => !left.some((other) => isInWay(one, other)));
    if (next) {
      steps.push(next);
      left = left.filter((one) => one !== next);
      continue;
    }
    const one = left.find(({ from }) => !left.some((other) => other.from !== from && inside(other.from, from)))!;
    const place = ASIDE + one.record;
    steps.push({ ...one, to: place });
    left = left.map((other) => (other === one ? { ...one, from: place } : other));
  }
  return steps;
}
