import { expect, test } from 'vitest';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { changesSince } from './displaced.ts';

/** Written as "a=r1 b=r2": the folders in which worktrees stand, by git's records of them. */
const rows = (places: string, home = '/shop'): WorktreeRow[] =>
  [home, ...places.split(' ').filter(Boolean)].map((place) => {
    const [path, record] = place.split('=');
    const isGone = record?.endsWith('?') ?? false;
    const named = record && { record: record.replace('?', '') };
    return { path: path!, main: place === home, prunable: isGone, ...named } as WorktreeRow;
  });
const seen = (before: string) => changesSince({}, rows(before)).places;

/** What is told, in its order; of who steps aside, that he does. */
function told(before: ReturnType<typeof seen>, now: WorktreeRow[]) {
  const { gone, taken, anew, back, steps } = changesSince(before, now);
  const moves = steps.map(({ from, to }) => `${from} to ${to}`.replace(/\/dev\/null\/\w+/g, 'aside'));
  return [
    ...gone.map(({ from, to }) => `${from} gone to ${to}`),
    ...taken.map((path) => `${path} taken`),
    ...anew.map((path) => `${path} goes on`),
    ...back.map(({ to }) => `${to} back`),
    ...moves,
  ];
}

test.each([
  ['left alone', 'a=1', 'a=1', []],
  ['moved', 'a=1', 'b=1', ['a to b']],
  ['moved one after the other', 'a=1 b=2 c=3', 'b=1 c=2 d=3', ['c to d', 'b to c', 'a to b']],
  ['changed for each other', 'a=1 b=2', 'b=1 a=2', ['a to aside', 'b to a', 'aside to b']],
  ['moved in a ring', 'a=1 b=2 c=3', 'b=1 c=2 a=3', ['a to aside', 'c to a', 'b to c', 'aside to b']],
  ['moved into the old folder of another', 'a=1 b=2', 'b/in=1 c=2', ['b to c', 'a to b/in']],
  ['removed', 'a=1', '', ['a gone to /shop']],
  ['deleted from the disk', 'a=1', 'a=1?', ['a gone to /shop']],
  ['removed, and made anew in its place', 'a=1', 'a=2', ['a goes on']],
  ['removed, and another moved there', 'a=1 b=2', 'a=2', ['a gone to /shop', 'a taken', 'b to a']],
  ['moved at this very moment', 'a=1 b=2', 'a c', []],
])('worktrees that were %s', (_, before, now, expected) => {
  expect(told(seen(before), rows(now))).toEqual(expected);
});

test('a removed worktree leaves nothing for the next in its folder, however late that comes', () => {
  const { places } = changesSince(seen('a=1 b=2'), rows('b=2'));
  expect(told(places, rows('b=2'))).toEqual([]);
  expect(told(places, rows('a=3 b=2'))).toEqual(['a taken']);
  expect(told(places, rows('a=2'))).toEqual(['a taken', 'b to a']);
  // It was only out of sight.
  expect(told(places, rows('a=1 b=2'))).toEqual(['a back']);
  expect(told(places, rows('c=1 b=2'))).toEqual(['a to c']);
});

test('of a repository that has gone with its worktrees nothing is told, nor of a bare one’s own folder', () => {
  expect(changesSince(seen('a=1'), []).places).toEqual(seen('a=1'));
  expect(told(seen('a=1'), rows('c=3').slice(1))).toEqual(['a gone to c']);
});
