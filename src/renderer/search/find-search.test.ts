import { beforeEach, expect, test, vi } from 'vitest';
import type { TextSearchOptions } from '../../shared/files.ts';
import { FindSearch } from './find-search.svelte.ts';

/** Answers come when the test gives them, in whatever order. */
let answers: Map<string, { land(text: string): void; fail(error: unknown): void }>;
let asked: string[];
let find: FindSearch;
const ask = (query: string): TextSearchOptions => ({
  query,
  caseSensitive: false,
  wholeWord: false,
  regex: false,
  fileMask: '',
});
const answer = (matchCount: number) => JSON.stringify({ results: [], matchCount });

beforeEach(() => {
  vi.useFakeTimers();
  answers = new Map();
  asked = [];
  find = new FindSearch(({ query }) => {
    asked.push(query);
    return new Promise((land, fail) => answers.set(query, { land, fail }));
  });
  return () => vi.useRealTimers();
});

test('only the newest question is answered, and none is asked twice', async () => {
  const first = find.run(ask('gr'));
  const second = find.run(ask('greet'));
  const joined = find.run(ask('greet'), true);
  answers.get('greet')!.land(answer(2));
  answers.get('gr')!.land(answer(1));
  expect(await Promise.all([first, second, joined])).toEqual([false, true, true]);
  expect([find.result?.matchCount, find.busy, find.staleFor(ask('gr'))]).toEqual([2, false, true]);

  expect(await find.run(ask('greet'))).toBe(false);
  expect(asked).toEqual(['gr', 'greet']);
  void find.run(ask('greet'), true);
  expect(asked).toHaveLength(3);

  expect(await find.run(ask(''))).toBe(false);
  answers.get('greet')!.land(answer(3));
  await Promise.resolve();
  expect([find.result, find.busy, find.staleFor(ask('x'))]).toEqual([null, false, false]);
});

test('a search says so only when there is nothing to show or it takes long', async () => {
  // While one types, too: a busy machine asks late.
  find.awaitQuestion();
  expect(find.searching).toBe(true);
  void find.run(ask('a'));
  expect(find.searching).toBe(true);
  answers.get('a')!.land(answer(1));
  await find.run(ask('a'), true);
  find.awaitQuestion();
  await find.run(ask('a'));
  expect(find.busy).toBe(false);
  void find.run(ask('b'));
  expect(find.searching).toBe(false);
  vi.advanceTimersByTime(200);
  expect(find.searching).toBe(true);
});

test('what is found first shows while the search still runs', async () => {
  const run = find.run(ask('a'));
  find.showPart(ask('b'), answer(9));
  expect(find.result).toBe(null);
  find.showPart(ask('a'), answer(1));
  expect([find.result?.matchCount, find.busy, find.staleFor(ask('a'))]).toEqual([1, true, false]);
  answers.get('a')!.land(answer(3));
  await run;
  void find.run(ask('a'), true);
  find.showPart(ask('a'), answer(2));
  expect(find.result?.matchCount).toBe(3);
});

test.each([
  [new Error('No core.'), 'No core.'],
  [new Error(''), 'The search failed.'],
  ['plain text', 'plain text'],
])('a failure is an answer', async (error, text) => {
  const run = find.run(ask('a'));
  answers.get('a')!.fail(error);
  expect(await run).toBe(true);
  expect([find.result?.error, find.busy]).toEqual([text, false]);
});
