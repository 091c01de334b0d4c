import { expect, test } from 'vitest';
import type { RunningSubagent } from '../../shared/agent-sessions.ts';
import { agentList, nameIs, partsOf, rowMatch, type SubagentStep, viewedPlace } from './agent-list.ts';
import { AgentListWalk, type WalkTarget } from './agent-list-walk.ts';
import { subagentTree } from './subagent-tree.ts';

const NOW = 1_000_000;
const step = (description: string, seconds = 10, more: Partial<SubagentStep> = {}): SubagentStep => ({
  description,
  name: null,
  type: 'reviewer',
  started: NOW - seconds * 1_000,
  ended: null,
  ...more,
});

test.each(['⏺', '●'])('a list that shows what is open with %s is read off the screen', (circle) => {
  const lines = [
    '❯ type here',
    '  ? for shortcuts',
    '❯ ◯ main  ↑ 2 more',
    `  ${circle} reviewer (+2)  Check the parser  1m 5s · 12 tool uses`,
    '  └─◯ helper  45s',
    '  ↓ 3 more',
    '',
  ];
  const list = agentList(lines)!;
  expect([list.above, list.below]).toEqual([2, 3]);
  expect(list.rows).toMatchObject([
    { text: 'main', selected: true, viewed: false, depth: 0 },
    { type: 'reviewer', name: 'Check the parser', folded: 2, seconds: 65, precision: 1, viewed: true, depth: 0 },
    { type: 'helper', name: 'helper', seconds: 45, depth: 1 },
  ]);
  expect(viewedPlace(list)).toMatchObject({ row: { type: 'reviewer' }, over: [], sameName: 0 });
  expect(agentList([`  ${circle} main`])).toBeNull();
  expect(agentList([`  ${circle} other`, '  ◯ more'])).toBeNull();
});

test('a row is its agent’s by name, or else by time', () => {
  const row = { ...partsOf('reviewer  Check the pars…  3m'), text: '', selected: false, viewed: false, depth: 0 };
  expect(rowMatch(row, step('Check the parser'), NOW)).toBe('name');
  expect(rowMatch(row, step('Other', 235), NOW)).toBe('time');
  expect(rowMatch(row, step('Other', 245), NOW)).toBeNull();
  expect([nameIs('Check…', 'Check the parser'), nameIs('', '')]).toEqual([false, false]);
});

/** A list as the real one behaves: it shows a few rows, and those below an agent only while it is open. */
function play(tree: { name: string; children?: string[] }[], height: number, target: WalkTarget): string[] {
  let pointer = 0;
  let open: string | null = null;
  const walk = new AgentListWalk(target, () => NOW);
  const trail: string[] = [];
  for (let steps = 0; steps < 60; steps++) {
    const entries = tree.flatMap(({ name, children = [] }) => [
      { name, depth: 0 },
      ...(open === name || children.includes(open ?? '') ? children.map((child) => ({ name: child, depth: 1 })) : []),
    ]);
    const above = Math.max(0, Math.min(pointer - 1, entries.length - height));
    const rows = entries.slice(above, above + height);
    const key = walk.next(
      agentList([
        `${pointer === 0 ? '❯ ' : '  '}◯ main${above ? `  ↑ ${above} more` : ''}`,
        ...rows.map(({ name, depth }, at) => {
          const mark = pointer === above + at + 1 ? '❯ ' : '  ';
          return `${mark}${'  '.repeat(depth)}${open === name ? '⏺' : '◯'} reviewer  ${name}  10s`;
        }),
        ...(entries.length > above + height ? [`  ↓ ${entries.length - above - height} more`] : []),
      ])!,
    );
    if (key === null) return [...trail, 'lost'];
    if (key === 'down') pointer++;
    if (key === 'up') pointer--;
    if (key !== 'enter') continue;
    open = pointer === 0 ? null : entries[pointer - 1]!.name;
    trail.push(open ?? 'main');
    if (walk.arrived) return trail;
    pointer = open === null ? 0 : pointer;
  }
  return [...trail, 'never'];
}

const only = { nth: 0, of: 1, together: 0, ancestors: [] };

test.each<[string, WalkTarget, string[]]>([
  ['one in sight', { ...step('Second'), ...only }, ['Second']],
  ['one that is scrolled away', { ...step('Sixth'), ...only, together: 5 }, ['Sixth']],
  ['one below another', { ...step('Inner'), ...only, ancestors: [step('Fifth')] }, ['Fifth', 'Inner']],
  ['the second of two alike', { ...step('Twin'), ...only, nth: 1, of: 2 }, ['Twin']],
  ['the main one', 'main', ['main']],
  ['nobody, when it has finished', { ...step('Gone', 99), ...only }, ['lost']],
])('the walk leads to %s', (_, target, trail) => {
  const tree = ['First', 'Second', 'Twin', 'Twin', 'Fifth', 'Sixth'].map((name) => ({
    name,
    children: name === 'Fifth' ? ['Inner'] : [],
  }));
  expect(play(tree, 3, target)).toEqual(trail);
});

test('the walk gives up when the pointer is not in the list', () => {
  expect(new AgentListWalk('main').next(agentList(['  ⏺ main', '  ◯ a'])!)).toBeNull();
});

test('subagents stand below those that started them, and a loop loses nobody', () => {
  const agent = (id: string, parent: string | null) =>
    ({ id, parent, terminalId: 't' }) as RunningSubagent & { terminalId: string };
  const all = [agent('a', null), agent('b', 'x'), agent('c', 'a'), agent('d', 'e'), agent('e', 'd'), agent('f', 'c')];
  expect(subagentTree(all).map(({ id, depth }) => `${depth}${id}`)).toEqual(['0a', '1c', '2f', '0b', '0d', '1e']);
});
