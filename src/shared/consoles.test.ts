import { expect, test } from 'vitest';
import { endMarker, sessionWorktree, worktreeLogOf } from './consoles.ts';

test('every task belongs to the console of its checkout, and ends in the console’s words', () => {
  expect(['tarvik:run#2', 'npm:build', 'worktree:feature:setup', 'project:shop:./node/dev'].map(worktreeLogOf)).toEqual(
    ['tarvik:run', 'tarvik:run', 'worktree:feature:tarvik:run', 'project:shop:tarvik:run'],
  );
  expect(['tarvik:run', 'worktree:feature:tarvik:run'].map(sessionWorktree)).toEqual([null, 'feature']);
  expect(endMarker('worktree:a:tarvik:commit', null, false)).toBe('\n[failed]\n');
  expect(endMarker('npm:build', null, false)).toBe('\n[exited with code unknown]\n');
  expect(endMarker('npm:build', 0, true)).toBe('\n[stopped]\n');
});
