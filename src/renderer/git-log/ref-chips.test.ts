import { expect, test } from 'vitest';
import { refChips, shortAge } from './ref-chips.ts';

test('a commit shows its branches, here and on remotes, and its tags', () => {
  const branches = ['HEAD -> refs/heads/main', 'refs/heads/origin/main', 'refs/remotes/origin/main'];
  const chips = refChips([...branches, 'refs/remotes/origin/HEAD', 'tag: refs/tags/v1', 'HEAD', '']);
  expect(chips.map(({ label, kind }) => `${label} ${kind}`)).toEqual([
    'main head',
    'origin/main branch',
    'origin/main remote',
    'v1 tag',
    'HEAD head',
  ]);
});

test('ages are short', () => {
  const [minute, hour, day] = [60, 3_600, 86_400];
  const ages = [1, 5, minute * 2, hour * 26, day * 3, day * 15, day * 100, day * 400, -hour];
  const short = ['1 s', '5 s', '2 min', '26 h', '3 days', '2 weeks', '3 months', '1 year', '0 s'];
  expect(ages.map((age) => shortAge(1_000_000_000 - age, 1_000_000_000))).toEqual(short);
});
