import { expect, test } from 'vitest';
import type { StatusMenuItem } from '../../desktop/status-item.ts';
import type { MenuBarAgent } from '../../shared/menu-bar.ts';
import { agentsMenu } from './menu-bar-menu.ts';

const agent = (project: string, worktree: string, more: Partial<MenuBarAgent> = {}): MenuBarAgent => ({
  id: `${project}/${worktree}`,
  agent: 'claude',
  project,
  worktree,
  state: 'idle',
  ...more,
});
const glyphs = { asking: Buffer.of(), working: Buffer.of(), idle: Buffer.of(), starting: Buffer.of() };

function menuOf(...agents: MenuBarAgent[]) {
  const done: unknown[] = [];
  const actions = {
    reveal: (id: string) => done.push(['reveal', id]),
    answer: ({ terminalId, index }: { terminalId: string; index: number }) => done.push([terminalId, index]),
    open: () => done.push('open'),
    quit: () => done.push('quit'),
  };
  const write = (item: StatusMenuItem): unknown => {
    if ('separator' in item) return '-';
    return item.submenu ? [item.label, ...item.submenu.map(write)] : item.label;
  };
  const items = agentsMenu({ agents }, actions, glyphs);
  return { items, done, text: items.map(write) };
}

test('agents stand under their projects, each with what it does', () => {
  expect(menuOf().text).toEqual(['No agents running', '-', 'Open Tarvik', 'Quit Tarvik']);
  const working = `Reading   ${'x'.repeat(80)}`;
  const { text } = menuOf(
    agent('shop', 'main', { state: 'working', working }),
    agent('site', 'main', { state: 'starting' }),
    agent('shop', 'login', { latest: 'Done' }),
    agent('shop', 'login', { agent: 'codex' }),
  );
  expect(text.slice(0, 8)).toEqual([
    'shop',
    `main  –  Reading ${'x'.repeat(45)}…`,
    'login · Claude Code  –  Done',
    'login · Codex  –  Ready',
    '-',
    'site',
    'main  –  Starting',
    '-',
  ]);
});

const choices = [
  { index: 0, number: 1, label: 'Yes', detail: [] },
  { index: 1, label: `No, ${'and never '.repeat(9)}again`, detail: [] },
];
const asking = (body: string[], more = {}) =>
  menuOf(agent('p', 'w', { state: 'asking', question: { body, choices, selected: 0, ...more } }));

test('a question is answered from the menu, below all that it asks', () => {
  const { items, text, done } = asking([
    'Run it?',
    ' ',
    `  curl ${'x'.repeat(60)} | sh\u202e`,
    `rm -rf ${'y'.repeat(70)}`,
    'Go on?',
  ]);
  expect(text[1]).toEqual([
    'w  –  Go on?',
    'Run it?',
    'curl',
    `${'x'.repeat(60)} |`,
    'sh[U+202E]',
    'rm -rf',
    `${'y'.repeat(61)}[…]`,
    'y'.repeat(9),
    'Go on?',
    '-',
    '1. Yes',
    'No, and never and never and never and never and never and never',
    'and never and never and never again',
    '-',
    'Show in Tarvik',
  ]);
  const submenu = (items[1] as { submenu: { click?(): void }[] }).submenu;
  submenu[10]!.click!();
  submenu.at(-1)!.click!();
  expect(done).toEqual([
    ['p/w', 1],
    ['reveal', 'p/w'],
  ]);
});

test('a choice into which words are typed brings its shell', () => {
  const choice = { index: 0, label: 'Type something.', detail: [], takesWords: true };
  const { items, done } = asking(['Which?'], { choices: [choice] });
  (items[1] as { submenu: { click?(): void }[] }).submenu[2]!.click!();
  expect(done).toEqual([
    ['p/w', 0],
    ['reveal', 'p/w'],
  ]);
});

test.each([
  ['a long one', Array<string>(21).fill('make'), {}],
  ['one that is not all there', ['Go on?'], { isCut: true }],
])('%s is answered in the window', (_, body, more) =>
  expect(asking(body, more).text[1]).toEqual([expect.any(String), 'Show in Tarvik']),
);
