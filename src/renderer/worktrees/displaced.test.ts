import { expect, test } from 'vitest';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { displacedSince } from './displaced.ts';

const row = (path: string, record?: string, prunable = false) =>
  ({ path, main: record === undefined, prunable, ...(record && { record }) }) as WorktreeRow;
const main = row('/shop');
const gone = (from: string, to = '/shop') => ({ from, to, isGone: true });

test.each([
  ['moved', [main, row('/b', 'r1')], [{ from: '/a', to: '/b', isGone: false }]],
  ['removed', [main], [gone('/a')]],
  ['deleted from the disk', [main, row('/a', 'r1', true)], [gone('/a')]],
  ['removed, and another made in its place', [main, row('/a', 'r2')], []],
  ['left alone', [main, row('/a', 'r1')], []],
  ['removed from a bare repository', [row('/c', 'r3')], [gone('/a', '/c')]],
  ['gone with its whole repository', [], []],
])('a worktree that was %s', (_, rows, displaced) => {
  expect(displacedSince({ r1: '/a' }, rows).displaced).toEqual(displaced);
});
