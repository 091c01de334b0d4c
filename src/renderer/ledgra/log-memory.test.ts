import { expect, test } from 'vitest';
import { Backlog } from './backlog.ts';
import { readFilters, remember, suggestFilters } from './log-filters.svelte.ts';
import { LogToolsStore, parseLogTools } from './log-tools.svelte.ts';

test('useful filters are kept, without the steps on the way to them', () => {
  const typed = ['err', 'error', 'rr', 'warn'].reduce((history, text) => remember(history, text, 5), ['Error']);
  expect(typed).toEqual(['warn', 'error']);
  expect(remember(typed, 'once', 1)).toBe(typed);
  const many = Array.from({ length: 31 }, (_, at) => `${at}!`).reduce(
    (history, text) => remember(history, text, 2),
    [] as string[],
  );
  expect([many.length, many[0], many.at(-1)]).toEqual([30, '30!', '1!']);
  expect(readFilters([' a ', 7, '', 'A', 'b'])).toEqual(['a', 'b']);
  expect(readFilters({ 0: 'a' })).toEqual([]);
});

test('suggestions begin with what is typed, then contain it, and would show something', () => {
  const history = ['http error', 'error', 'errno', 'terror'];
  expect(suggestFilters(history, 'err', () => true)).toEqual(['error', 'errno', 'http error', 'terror']);
  expect(suggestFilters(history, 'ERROR', (filter) => filter !== 'terror')).toEqual(['http error']);
});

test('each checkout’s bars come back as they were, the fifty changed last', () => {
  localStorage.clear();
  const store = new LogToolsStore();
  for (let at = 0; at < 52; at += 1) store.set(`/${at}`, { finding: true, find: { query: 'x'.repeat(3_000) } });
  store.set('/2', { filter: 'error', find: { regex: true } });
  const again = new LogToolsStore();
  expect(again.of('/1').finding).toBe(false);
  expect(again.of('/2')).toMatchObject({ finding: true, filtering: false, filter: 'error', find: { regex: true } });
  expect(again.of('/2').find.query).toHaveLength(1_000);
  expect(parseLogTools([['a', { finding: 'true' }], 7, ['a', { filtering: true }]]).get('a')).toMatchObject({
    finding: false,
    filtering: true,
  });
  expect(parseLogTools('nonsense').size).toBe(0);
});

test('of a flood only what would have scrolled away is left out', () => {
  const backlog = new Backlog(1_000);
  const line = (at: number) => `${String(at).padStart(999, ' ')}\n`;
  for (let at = 0; at < 10_000; at += 1) backlog.add(line(at));
  let text = '';
  for (let piece = backlog.take(); piece !== undefined; piece = backlog.take()) text += piece;
  const lines = text.split('\n').slice(-1_001, -1);
  expect(lines.map(Number)).toEqual(Array.from({ length: 1_000 }, (_, at) => 9_000 + at));
  expect(text.length).toBeLessThan(3_500_000);
});
