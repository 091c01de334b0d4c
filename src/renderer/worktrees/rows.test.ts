import { expect, test } from 'vitest';
import type { BranchPull } from '../../shared/github.ts';
import type { WorktreeRow } from '../../shared/worktrees.ts';
import { keepMoves, noteMove, moveToAsk, sight } from './agent-moves.ts';
import { shellsKeptAwake } from './kept-awake.ts';
import { readMarks } from './marks.ts';
import { mergedUnanswered, readAnswered } from './merged-pulls.ts';
import { placePullPopover, pullStatus } from './pull-card.ts';
import { pullsDue, pullsKey } from './pull-polling.ts';
import { arrangeRows, baseFirst, moveBlock, orderRows, pinBase, readOrder, rowsOf } from './row-order.ts';
import { type WorkOnRow, worktreeStatus } from './worktree-status.ts';

const row = (name: string, more: Partial<WorktreeRow> = {}): WorktreeRow => ({
  path: `/w/${name}`,
  name,
  branch: name,
  main: name === 'main',
  active: false,
  locked: false,
  prunable: false,
  summary: { changed: 0, conflicted: 0, ahead: 0, behind: 0, upstream: null },
  terminals: 0,
  taskPrefix: '',
  settingUp: false,
  setupFailed: false,
  ...more,
});
const pull = (number: number, more: Partial<BranchPull> = {}): BranchPull => ({
  number,
  title: `Pull ${number}`,
  url: '',
  state: 'open',
  ...more,
});
const pulls = (list: Record<string, Partial<BranchPull>>) =>
  new Map(Object.entries(list).map(([name, more], at) => [`/w/${name}`, pull(at + 1, more)]));
const names = (rows: WorktreeRow[]) => rows.map(({ name }) => name).join(' ');

test('rows keep the order they were put in, the main checkout on top', () => {
  const rows = ['main', 'a', 'b', 'c'].map((name) => row(name));
  const stored = readOrder({ '/w/main': ['/w/c', 7, '/w/gone', '/w/c', '/w/main', '/w/a'], x: 'y' });
  expect(stored).toEqual({ '/w/main': ['/w/c', '/w/gone', '/w/main', '/w/a'] });
  expect(names(orderRows(rows, stored['/w/main']))).toBe('c main a b');
  expect(names(baseFirst(orderRows(rows, stored['/w/main'])))).toBe('main c a b');
  expect([readOrder('x'), readOrder([])]).toEqual([{}, {}]);

  const blocks = rows.map((one) => ({ kind: 'row' as const, row: one }));
  expect(names(moveBlock(blocks, 3, 1))).toBe('main c a b');
  expect(names(moveBlock(blocks, 1, 99))).toBe('main b c a');
  expect(names(moveBlock(blocks, 9, 0))).toBe('main a b c');
});

// prettier-ignore
test.each([
  ['base branches', { b: { base: 'a' }, c: { base: 'b' }, a: { base: 'main' } }, 'main | a b c | d'],
  ['a base that has no pull request', { b: { base: 'd' } }, 'main | a | b | c | d'],
  ['a base that is closed', { a: { state: 'closed' }, b: { base: 'a' } }, 'main | a | b | c | d'],
  ['a base that was merged, but not the merged itself', { a: { state: 'merged', base: 'd' }, b: { base: 'a' }, d: {} }, 'main | a b | c | d'],
  ['stacks by their positions', { a: { stack: { id: 's', position: 3 } }, d: { stack: { id: 's', position: 1 } }, c: { stack: { id: 's', position: 2 } } }, 'main | d c a | b'],
  ['branches of one base', { a: {}, d: { base: 'a' }, b: { base: 'a' }, c: { base: 'b' } }, 'main | a b c d'],
  ['two that name each other', { a: { base: 'b' }, b: { base: 'a' } }, 'main | a b | c | d'],
  ['the main checkout in a stack', { main: {}, a: { base: 'main' }, b: { base: 'main' } }, 'main | a b | c | d'],
  ['the main checkout and one more', { main: {}, b: { base: 'main' } }, 'main | b | a | c | d'],
] as [string, Record<string, Partial<BranchPull>>, string][])('rows are gathered by %s', (_, found, drawn) => {
  const rows = ['main', 'a', 'b', 'c', 'd'].map((name) => row(name));
  const blocks = pinBase(arrangeRows(rows, pulls(found)));
  expect(blocks.map((block) => names(rowsOf(block))).join(' | ')).toBe(drawn);
});

test('a row says the one thing that matters most', () => {
  const nothing: WorkOnRow = { agents: [], subagents: 0, tasks: 0, movedTo: null };
  const summary = { changed: 1, conflicted: 0, ahead: 2, behind: 0, upstream: 'origin/a' };
  const agent = { ...nothing, agents: ['claude'] };
  const question = { body: [], choices: [], selected: 0 };
  // prettier-ignore
  const cases: [Partial<WorktreeRow>, WorkOnRow, string, string][] = [
    [{ prunable: true, setupFailed: true }, agent, 'directory gone', 'danger'],
    [{ setupFailed: true, settingUp: true }, agent, 'setup failed', 'danger'],
    [{ settingUp: true, summary: { ...summary, conflicted: 1 } }, nothing, 'setting up', 'busy'],
    [{ summary: { ...summary, conflicted: 1, operation: 'merge' } }, agent, 'conflicts', 'danger'],
    [{ summary: { ...summary, operation: 'cherry-pick' } }, agent, 'cherry-pick in progress', 'warn'],
    [{}, agent, 'agent running', 'busy'],
    [{ setupFailed: true, prunable: true }, { ...agent, screen: { question, working: 'Writing…' } }, 'asks you', 'warn'],
    [{}, { ...agent, screen: { working: 'Writing the test…' }, subagents: 2 }, 'writing', 'busy'],
    [{}, { ...agent, screen: { latest: 'Done' }, subagents: 2 }, '2 subagents working', 'busy'],
    [{}, { ...agent, screen: { latest: 'Done' } }, 'agent idle', 'ready'],
    [{ summary }, { ...agent, screen: { latest: 'Done' } }, '1 change', 'warn'],
    [{ summary }, { ...agent, screen: { latest: 'Done' }, tasks: 1 }, 'running', 'busy'],
    [{ summary }, { ...agent, screen: { latest: 'Done' }, tasks: 1, app: 'crashed' }, 'app crashed', 'danger'],
    [{ summary: null }, { ...nothing, tasks: 2 }, '2 running', 'busy'],
    [{ summary: null }, { ...nothing, movedTo: 'b' }, 'unreadable', 'quiet'],
    [{ summary }, { ...nothing, movedTo: 'b' }, '1 change', 'warn'],
    [{ summary: { ...summary, changed: 0 } }, { ...nothing, movedTo: 'b' }, 'agent moved to b', 'ready'],
    [{ summary: { ...summary, changed: 0 } }, nothing, '2 to push', 'ready'],
    [{}, nothing, 'clean', 'quiet'],
  ];
  for (const [more, work, label, tone] of cases)
    expect(worktreeStatus(row('a', more), work), label).toMatchObject({ label, tone });
});

test('pull requests are asked for at once when a branch is new, soon after a push, and else now and then', () => {
  const rows = [row('b'), row('a'), row('x', { branch: null })];
  const asked = { ...pullsKey(rows), at: 100_000 };
  expect(asked).toMatchObject({ branches: 'a\nb', pushed: 'a\t\t0\nb\t\t0' });
  const pushed = pullsKey([row('b'), row('a', { summary: { ...row('a').summary!, ahead: 1 } })]);
  const due = (key: typeof pushed, after: number, focused = 0) => pullsDue(asked, key, 100_000 + after, focused);
  expect(pullsDue(undefined, asked, 0, 0)).toBe(true);
  expect(due(pullsKey([row('a')]), 1)).toBe(true);
  expect([due(pushed, 9_999), due(pushed, 10_000)]).toEqual([false, true]);
  expect([due(asked, 9_999, 100_001), due(asked, 10_000, 100_001)]).toEqual([false, true]);
  expect([due(asked, 29_999), due(asked, 30_000)]).toEqual([false, true]);
  // The clock was set back.
  expect(due(asked, -1)).toBe(true);
});

test('merged pull requests are asked about once each', () => {
  const rows = ['main', 'a', 'b', 'c', 'd'].map((name) => row(name, { prunable: name === 'd' }));
  const merged = { state: 'merged' } as const;
  const found = pulls({ main: merged, a: merged, b: merged, c: {}, d: merged });
  const ask = (answers: object, ...removing: string[]) =>
    mergedUnanswered(rows, found, readAnswered(answers), new Set(removing));
  expect(ask({ '/w/a': 1, '/w/b': 'x' })).toEqual(['/w/a', '/w/b']);
  expect(ask({ '/w/a': 2 })).toEqual(['/w/b']);
  expect(ask({ '/w/a': 2 }, '/w/b')).toEqual([]);
});

test('an agent has moved once it has stayed elsewhere, and is back where it came from', () => {
  const first = sight('/a', '/b', undefined, 1000);
  expect(first).toEqual({ sighting: { row: '/b', at: 1000 } });
  expect(sight('/a', '/b', first.sighting, 3999)).toEqual(first);
  expect(sight('/a', '/c', first.sighting, 4000)).toEqual({ sighting: { row: '/c', at: 4000 } });
  expect(sight('/a', '/b', first.sighting, 4000)).toEqual({ moved: '/b' });
  expect([sight('/a', '/a', first.sighting, 9000), sight('/a', null, first.sighting, 9000)]).toEqual([{}, {}]);

  const { moves } = noteMove(new Map(), 't', '/a', '/b');
  expect(moveToAsk(moves, new Set(['/b']))).toEqual({ shell: 't', move: { from: '/a', to: '/b', stayed: false } });
  expect(moveToAsk(moves, new Set(['/a']))).toBeNull();
  expect(noteMove(moves, 't', '/b', '/c').moves.get('t')).toMatchObject({ from: '/a', to: '/c' });
  expect(noteMove(moves, 't', '/b', '/a')).toEqual({ moves: new Map(), back: true });
  expect(keepMoves(moves, new Set(['t', 'u']))).toBe(moves);
  expect(keepMoves(moves, new Set())).toEqual(new Map());
});

test('marks and sleepless checkouts', () => {
  const red = { shape: 'circle', color: 'red' };
  expect(readMarks({ a: red, b: { shape: 'circle', color: 'pink' }, c: null })).toEqual({ a: red });
  const shells = ['/w', '/w/in', '/w/in/deep', '/x'].map((cwd) => ({ id: cwd, cwd }));
  expect(shellsKeptAwake(shells, ['/w', '/w/in', '/x'], ['/w'])).toEqual(['/w']);
  expect(shellsKeptAwake(shells, ['/w', '/w/in', '/x'], [])).toEqual([]);
});

test('the card of a pull request stays in the window', () => {
  const [card, view] = [
    { width: 300, height: 100 },
    { width: 1000, height: 400 },
  ];
  const at = (left: number, top: number) => ({ left, top, right: left + 16, bottom: top + 16 });
  expect(placePullPopover(at(500, 200), card, view)).toEqual({ left: 216, top: 94 });
  expect(placePullPopover(at(20, 50), card, view)).toEqual({ left: 8, top: 72 });
  expect(placePullPopover(at(990, 100), { width: 300, height: 390 }, view)).toEqual({ left: 692, top: 8 });
  expect(pullStatus(pull(1, { conflicts: true, review: 'waiting', checks: 'failing' }))).toBe(
    'Has conflicts, Needs review, Checks fail',
  );
});
