/** What plain git, or the disk, has done to worktrees since their repository was last read. */
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { isRecord } from '../state/storage.ts';

/** What stood in one folder belongs to another now. */
export type Displaced = {
  from: string;
  to: string;
  /** It was not moved there, but removed: this is what is left of its repository. */
  isGone: boolean;
};

/** By git's record of each worktree, the folder in which it was last seen. */
type Places = Readonly<Record<string, string>>;
/** Of each repository. */
type SeenWorktrees = Readonly<Record<string, Places>>;

export const SEEN_KEY = 'tarvik.worktrees.seen';

export function readSeen(value: unknown): SeenWorktrees {
  const texts = (places: Record<string, unknown>) =>
    Object.fromEntries(Object.entries(places).map(([record, path]) => [record, String(path)]));
  const stored = Object.entries(isRecord(value) ? value : {});
  return Object.fromEntries(
    stored.flatMap(([repository, places]) => (isRecord(places) ? [[repository, texts(places)]] : [])),
  );
}

export function displacedSince(
  before: Places,
  rows: readonly WorktreeRow[],
): { places: Places; displaced: Displaced[] } {
  const living = rows.filter(({ prunable }) => !prunable);
  const places = Object.fromEntries(rows.flatMap(({ record, path }) => (record === undefined ? [] : [[record, path]])));
  const home = (living.find(({ main }) => main) ?? living[0])?.path;
  // Where nothing is left it is the repository that has gone.
  if (home === undefined) return { places: before, displaced: [] };
  const isLiving = (folder: string) => living.some(({ path }) => path === folder);
  const displaced = Object.entries(before).flatMap(([record, from]): Displaced[] => {
    const to = places[record] ?? from;
    if (!isLiving(to)) return [{ from, to: home, isGone: true }];
    return to === from ? [] : [{ from, to, isGone: false }];
  });
  return { places, displaced };
}
