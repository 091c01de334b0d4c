import { expect, test } from 'vitest';
import { agentInCommand } from './agents.ts';
import { cellsOf } from './character-widths.ts';
import { FlowControl } from './flow-control.ts';

test('a producer stops and goes on in turn', () => {
  const changes: boolean[] = [];
  const flow = new FlowControl((flowing) => changes.push(flowing), 100_000, 5_000);
  flow.reset();
  flow.wrote(99_999);
  expect(changes).toEqual([]);
  flow.wrote(1);
  flow.wrote(50_000);
  flow.acknowledged(144_999);
  expect(changes).toEqual([false]);
  flow.acknowledged(1);
  expect(changes).toEqual([false, true]);
  flow.acknowledged(9_999);
  flow.wrote(100_000);
  flow.reset();
  expect(changes).toEqual([false, true, false, true]);
});

test.each([
  ['a heart shown as a picture', '❤️', 2],
  ['a family', '👨‍👩‍👧', 2],
  ['a hand with a skin tone', '👍🏽', 2],
  ['somebody who shrugs, of five signs', '🤷🏽‍♂️', 2],
  ['a letter with an accent', 'e\u0301', 1],
  ['a face, a hand and a circle that came later', '🫠🤌🟢', 6],
  ['two wide characters', '漢字', 4],
  ['a skin tone after a letter', 'a🏽', 3],
  ['a sign and a letter that shells give a cell each', 'ক\u09be', 2],
])('%s takes its cells', (_, text, cells) => expect(cellsOf(text)).toBe(cells));

test.each([
  ['claude', 'claude'],
  ['/opt/bin/claude --resume x', 'claude'],
  ['node /lib/codex.js', 'codex'],
  ['npx claude-code', 'claude'],
  ['codex claude', 'claude'],
  ['claudette', null],
  ['my-claude', null],
  ['Claude', null],
  ['env A=1 claude', null],
  ['claude.sh', null],
  ['', null],
])('the agent of "%s"', (command, agent) => {
  expect(agentInCommand(command)?.id ?? null).toBe(agent);
});
