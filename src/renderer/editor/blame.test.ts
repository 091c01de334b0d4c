import { expect, test } from 'vitest';
import type { BlameLine } from '../../shared/git.ts';
import { ageBucket, blameEntries, shortName } from './blame.ts';

const DAY = 86_400;
const line = (number: number, author: string, time: number, rest: Partial<BlameLine> = {}): BlameLine => ({
  line: number,
  uncommitted: false,
  time,
  author,
  summary: 'Work',
  shortHash: 'abc1234',
  ...rest,
});

test('all entries are as wide as the widest', () => {
  const noon = new Date(2024, 2, 5, 12).getTime() / 1000;
  const lines = [
    line(1, 'Ada', noon),
    line(2, 'Grace Hopper-Murray', noon - DAY),
    line(3, '', 0, { uncommitted: true }),
    line(4, '山田', noon - DAY),
  ];
  expect(blameEntries(lines).map(({ text, shade }) => [text, shade])).toEqual([
    ['2024-03-05 Ada        ', 'age-0'],
    ['2024-03-04 Grace      ', 'age-4'],
    ['           Uncommitted', 'uncommitted'],
    ['2024-03-04 山田       ', 'age-4'],
  ]);
  expect(blameEntries(lines, true).map(({ text }) => text)).toEqual([
    '2024-03-05 Ada  ',
    '2024-03-04 Grace',
    ' '.repeat(16),
    '2024-03-04 山田 ',
  ]);
});

test('the shades divide the time between the oldest and the newest commit', () => {
  expect([100, 81, 80, 50, 1, 0].map((time) => ageBucket(time, 0, 100))).toEqual([0, 0, 1, 2, 4, 4]);
  expect(ageBucket(7, 7, 7)).toBe(0);
});

test.each([
  ['Ada Lovelace', 'Ada Lovelace'],
  ['Augusta Ada King', 'Augusta'],
  ['continuousintegration', 'continuousint…'],
  ['欧阳修 司马光 苏东坡', '欧阳修'],
  ['欧阳修司马光苏东坡', '欧阳修司马光…'],
])('%s is shown as %s', (name, shown) => expect(shortName(name)).toBe(shown));

test('what a commit says is text, never a link or a picture', () => {
  const [entry] = blameEntries([line(1, '<b>me</b>', DAY, { summary: '![x](http://evil/x.png) *a* `b`' })]);
  expect(entry!.hover.replace(/\\[!-/:-@[-`{-~]/g, '')).not.toMatch(/[[\]<>]/);
  expect(entry!.hover).toMatch(/^\*\*\\!\\\[x/);
});
