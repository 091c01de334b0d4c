import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { branchProblem, branchSuggestion } from '../../../shared/branch-names.ts';

const accepted = (name: string) => spawnSync('git', ['check-ref-format', '--branch', name]).status === 0;

test('a name is refused exactly when git refuses it', () => {
  const names = ['fix/one', 'fix//one', '-x', 'a.lock', 'a.lock/b', 'a/.b', 'x.', 'a@b', 'a@{b', 'a..b', 'a b', '/a'];
  names.push('a/', '~^:', 'a\\b', 'a\tb', 'a\u007fb', 'ärger/ü', 'HEAD', 'head', 'a.lockb', 'a"b', 'feat/HEAD', "it's");
  for (const name of names) expect(branchProblem(name) === null, name).toBe(accepted(name));
  // git reads it as HEAD, and answers with that.
  expect(branchProblem('@')).not.toBeNull();
  expect(branchProblem('my new feature')).toBe('A branch name has no spaces. Use dashes.');
  expect(branchProblem('a..b')).toBe('"a..b" is not a branch name git accepts.');
});

test.each([
  ['my new feature', 'my-new-feature'],
  [' feat/ login .lock', 'feat/login'],
  ['fix//one', 'fix/one'],
  ['-x', 'x'],
  ['a/.b..c./d.lock.lock', 'a/b.c/d'],
  ['~^:', null],
  ['@', null],
  ['  ', null],
])('%j is repaired to %j', (typed, name) => {
  expect(branchSuggestion(typed)).toBe(name);
  if (name) expect(accepted(name)).toBe(true);
});
