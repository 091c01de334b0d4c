import { expect, test } from 'vitest';
import { agentLabels, type LineNote, locate, newLineFor, noteOf, reviewMessage, sameFile } from './line-notes.ts';

const note = (facts: Partial<LineNote>): LineNote => ({
  id: '1',
  root: '/r',
  path: 'b.ts',
  source: 'work',
  side: 'new',
  start: 2,
  end: 2,
  code: 'two',
  body: 'Why?',
  ...facts,
});

test('a stored note is taken only when it is whole', () => {
  const whole = note({ code: '' });
  expect(noteOf({ ...whole, more: 1 })).toEqual(whole);
  const broken = [{ start: 0 }, { end: 1 }, { start: 1.5 }, { side: 'left' }, { body: '' }, { code: null }];
  for (const facts of broken) expect(noteOf({ ...whole, ...facts }), JSON.stringify(facts)).toBeNull();
  expect(noteOf(null)).toBeNull();
  expect(sameFile(note({ source: 'staged' }), 'b.ts', 'work')).toBe(true);
  expect(sameFile(note({ source: 'c0ffee' }), 'b.ts', 'work')).toBe(false);
});

test('lines are found again after edits above and around them', () => {
  const file = ['one', 'x', 'two', '', 'y', 'two', ''];
  const cases: [what: string, Partial<LineNote>, string[], [number, number, boolean]][] = [
    ['in place', { start: 3, end: 3 }, file, [3, 3, true]],
    ['moved down', {}, file, [3, 3, true]],
    ['as near above as below', { start: 4, end: 4, code: 'z' }, ['z', 'a', 'b', 'c', 'd', 'e', 'z'], [1, 1, true]],
    ['gone', { start: 9, end: 10 }, ['one', 'three'], [2, 2, false]],
    ['blank lines are no mark', { start: 5, end: 5, code: '' }, file, [5, 5, false]],
    ['an empty file', { start: 4, end: 4 }, [''], [1, 1, false]],
  ];
  for (const [what, facts, lines, [start, end, found]] of cases)
    expect(locate(note(facts), lines), what).toEqual({ start, end, found });

  const added = {
    originalStartLineNumber: 1,
    originalEndLineNumber: 0,
    modifiedStartLineNumber: 2,
    modifiedEndLineNumber: 4,
  };
  const removed = {
    originalStartLineNumber: 5,
    originalEndLineNumber: 6,
    modifiedStartLineNumber: 7,
    modifiedEndLineNumber: 0,
  };
  expect([1, 2, 5, 6, 7].map((line) => newLineFor(line, [added, removed]))).toEqual([1, 5, 7, 7, 8]);
});

test('an agent gets all notes as one message, in the order of the files', () => {
  const long = Array.from({ length: 13 }, (_, index) => `line ${index}`).join('\n');
  const notes = [
    note({ body: ' Use `it` \n', code: 'a ``` b' }),
    note({ path: 'a.ts', start: 1, end: 13, code: long, side: 'old', source: '0123456789abcdef' }),
  ];
  expect(reviewMessage(notes, ' Thanks ')).toBe(
    [
      'I reviewed the changes and left 2 comments. Please address each of them.',
      'Thanks',
      `1. a.ts:1-13 (removed lines, numbered as before the change) (in commit 0123456789)\n\`\`\`\n${long.replace('\nline 12', '')}\n... 1 more lines\n\`\`\`\nWhy?`,
      '2. b.ts:2\n````\na ``` b\n````\nUse `it`',
    ].join('\n\n'),
  );
  expect(reviewMessage([note({})], '')).toContain('left a comment. Please address it.\n\n1. b.ts:2');
  expect(agentLabels(['Claude Code', 'Codex', 'Claude Code'])).toEqual(['Claude Code 1', 'Codex', 'Claude Code 2']);
});
