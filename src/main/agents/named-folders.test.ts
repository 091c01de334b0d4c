import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchRepository } from '../../core/git/scratch-repository.ts';
import { folderNow } from './named-folders.ts';

test('an agent is where its worktree is, though it goes on naming the folder in which it began', () => {
  const project = scratchRepository();
  project.commit('first', { 'deep/a': 'a' });
  const [one, two, aside] = ['one', 'two', 'aside'].map((name) => `${project.root}-${name}`) as [
    string,
    string,
    string,
  ];
  for (const folder of [one, two]) project.git('worktree', 'add', '--quiet', folder);
  const where = () => [folderNow(1, join(one, 'deep')), folderNow(2, two)];
  expect(where()).toEqual([join(one, 'deep'), two]);

  for (const [from, to] of [
    [one, aside],
    [two, one],
    [aside, two],
  ]) {
    project.git('worktree', 'move', from!, to!);
  }
  expect(where()).toEqual([join(two, 'deep'), one]);

  // Where it was removed only the system knows where its process is.
  rmSync(one, { recursive: true });
  expect(folderNow(process.pid, one)).toBe(process.cwd());
});
