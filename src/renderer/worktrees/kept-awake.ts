import { inside } from '../../shared/paths.ts';

/** The shells whose agents keep the computer awake: those on a checkout kept awake, not on one nested in it. */
export function shellsKeptAwake(
  shells: readonly { id: string; cwd: string }[],
  rows: readonly string[],
  kept: readonly string[],
): string[] {
  if (kept.length === 0) return [];
  const places = [...new Set([...rows, ...kept])].sort((a, b) => b.length - a.length);
  return shells
    .filter(({ cwd }) => kept.includes(places.find((place) => inside(cwd, place)) ?? ''))
    .map(({ id }) => id);
}
