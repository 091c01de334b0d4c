import { expect, test } from 'vitest';
import type { ChangeStatus, GitChange } from '../../shared/git.ts';
import { actingFiles, folderState, stagingSections } from './staging-sections.ts';

const change = (path: string, status: ChangeStatus, staged = false, more: Partial<GitChange> = {}): GitChange => ({
  path,
  absolutePath: `/r/${path}`,
  status,
  staged,
  ...more,
});

test('every file stands in one list; one changed after staging is half ticked and keeps what it was staged as', () => {
  const moved = change('b', 'renamed', true, { originalPath: 'a' });
  const staged = [moved, change('c', 'added', true), change('d', 'modified', true)];
  const unstaged = [change('b', 'modified'), change('c', 'deleted'), change('e', 'modified'), change('f', 'untracked')];
  const { changed, ...others } = stagingSections(staged, unstaged);
  expect(changed).toEqual([
    { ...moved, staged: false, partial: true },
    { ...change('c', 'deleted'), partial: true },
    unstaged[2],
  ]);
  expect(others).toEqual({ staged: [staged[2]], unversioned: [unstaged[3]] });
  expect([changed, others.staged, others.unversioned, [...changed, ...others.staged]].map(folderState)).toEqual([
    'some',
    'all',
    'none',
    'some',
  ]);
});

test('the menu of a ticked file acts on all ticked files, that of another on itself', () => {
  const [one, two] = [change('a', 'modified', true), change('b', 'modified', true)];
  const other = change('c', 'modified');
  expect(actingFiles([one], [one, two])).toEqual([one, two]);
  expect(actingFiles([one], [one])).toEqual([one]);
  expect(actingFiles([one, other], [one, two])).toEqual([one, other]);
});
