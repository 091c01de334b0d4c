import { expect, test } from 'vitest';
import { refChips, shortAge } from './ref-chips.ts';

test('a commit shows its branches, here and on remotes, and its tags', () => {
  const refs = ['HEAD -> main', 'feat/login', 'origin/main', 'origin/HEAD', 'gone', 'tag: v1', 'HEAD', ''];
  const chips = refChips(refs, new Set(['main', 'feat/login']));
  expect(chips.map(({ label, kind }) => `${label} ${kind}`)).toEqual([
    'main head',
    'feat/login branch',
    'origin/main remote',
    'gone branch',
    'v1 tag',
    'HEAD head',
  ]);
});

test('ages are short', () => {
  const ages = ['5 seconds ago', '1 minute ago', '26 hours ago', '3 days ago', '1 year, 2 months ago', 'in the future'];
  expect(ages.map(shortAge)).toEqual(['5 s', '1 min', '26 h', '3 days', '1 year', 'in the']);
});
