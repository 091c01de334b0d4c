import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useBridge } from '../state/testing.ts';
import { FirstMessage } from './first-message.ts';

const DOWN = '\x1b[B';
const MENU = [' Trust this folder?', ' ❯ No, exit', '   Yes', '', ' Enter to confirm'];
const NUMBERED = [' Trust this folder?', '› 1. Trust it', '  2. Go back', '', '  enter continue'];
const CLAUDE = ['────────', '❯ ', '────────', '  ? for shortcuts'];
/** Both draw their row, and then ask. */
const CLAUDE_SOON = ['────────', '❯ ', '────────', '  ⏸ manual mode on'];
const CODEX_SOON = ['  >_ Codex', '› Ask Codex to do anything', '', '  ? for shortcuts'];
const CODEX = ['› Ask Codex to do anything', '', '  gpt-5-codex', '  ? for shortcuts'];
const PROMPT = ['$ '];

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** What is on screen, how long (ms) nobody does anything, or a key. */
type Step = string[] | number | string;

const type = (text: string): Step[] => [...text];

test.each<[string, Step[], got: string[], left?: string, slowness?: number]>([
  ['stands in the row, unsent', [...type('fix 2'), '\r', CLAUDE], ['fix 2']],
  ['waits while Codex is about to ask', [...type('fix 2'), '\r', CODEX_SOON, NUMBERED, 3_000], []],
  ['waits while Claude Code is about to ask', [...type('fix 2'), '\r', CLAUDE_SOON, 2_000, MENU, 9_000], []],
  ['comes where Claude Code says no more', [...type('fix 2'), '\r', CLAUDE_SOON, 5_000], ['fix 2']],
  ['comes when Codex has asked', [...type('fix 2'), '\r', NUMBERED, 1_000, '\r', CODEX], ['\r', 'fix 2']],
  ['answers no menu, with its Enter neither, whenever that comes', [...type('json'), MENU, 9_000, '\r', 800, '\r'], []],
  ['is begun while a menu is in sight', [NUMBERED, ...type('json 2'), '\r', 100, '\r'], []],
  [
    'lets whoever has looked answer',
    [...type('fix'), '\r', MENU, 1_000, DOWN, '\r', '\r', CLAUDE],
    [DOWN, '\r', 'fix'],
  ],
  [
    'has had its Enter once somebody has moved in a menu and chosen',
    [...type('fix'), MENU, 1_000, DOWN, '\r', CLAUDE, '\r'],
    [DOWN, '\r', 'fix', '\r'],
  ],
  [
    'lets whoever has looked answer, though a busy machine tells late what is asked',
    [...type('fix'), '\r', MENU, 1_000, DOWN, '\r'],
    [DOWN, '\r'],
    undefined,
    600,
  ],
  ['lets a number answer behind its Enter', [...type('fix'), '\r', NUMBERED, 1_000, '2', ...type('12')], ['2']],
  ['goes on behind an answer', [MENU, DOWN, '\r', ...type('fix'), '\r', CLAUDE], [DOWN, '\r', 'fix']],
  [
    'keeps its Enter when that comes late',
    [...type('fix'), CLAUDE, ...type(' it'), '\r', '\r'],
    ['fix', ' ', 'i', 't', '\r'],
  ],
  ['has lines', [...type('one'), '\r', ...type('twoo'), '\x7f', '\r', CLAUDE], ['one\ntwo']],
  [
    'never goes to the shell',
    [...type('move a -> b'), '\r', MENU, PROMPT, ...type('ls'), '\r'],
    ['l', 's', '\r'],
    'move a -> b',
  ],
  [
    'is no command with its other half, where the agent has ended',
    [...type('move a'), PROMPT, ...type(' -> b'), '\r', ...type('ls'), '\r'],
    ['l', 's', '\r'],
    'move a -> b',
  ],
  [
    'is no command with its other half either, where the agent has ended in a pause',
    [...type('move a'), 900, PROMPT, 500, ...type(' -> b'), '\r', ...type('ls'), '\r'],
    ['l', 's', '\r'],
    'move a -> b',
  ],
  [
    'runs nothing with its Enter, where the agent ends once it has the words',
    [...type('move'), CLAUDE, ...type(' a'), PROMPT, ...type(' > b'), '\r', '\r'],
    ['move', ...' a > b', '\r'],
  ],
  [
    'runs nothing with its Enter, where one has paused in it',
    [...type('move'), PROMPT, 1_100, ...type('a > b'), '\r', '\r'],
    [...'a > b', '\r'],
    'move',
  ],
  ['is for what asks in no menu', [[' Paste the code:'], '\r', 5_000, ...type('42'), '\r'], ['4', '2', '\r']],
])('what is typed while an agent starts %s', async (_, steps, got, left, slowness) => {
  let lines = ['$ claude'];
  const reached: string[] = [];
  const gone: string[] = [];
  const paste = (keys: string) => void (keys && reached.push(keys.replace(/\x1b\[20[01]~/g, '')));
  const activity = async () => {
    if (slowness) await new Promise((resolve) => setTimeout(resolve, slowness));
    return [{ id: 't', awaits: lines === PROMPT ? 'line' : null, agent: 'codex', agentReads: lines !== PROMPT }];
  };
  const screen = async () => ({ cols: 80, lines });
  useBridge({
    terminal: { activity, screen, writeToReader: async (_id: string, _: string, keys: string) => paste(keys) },
  });
  const message = new FirstMessage('t', '', {
    onWaiting() {},
    onThere() {},
    onLeft: (words) => gone.push(words),
    isEmptied: () => false,
    onBegun() {},
    onHeldBack() {},
    onEnterKept() {},
  });
  message.begin();
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step);
    else if (typeof step === 'string') message.takes(step) || reached.push(step);
    else {
      lines = step;
      message.heard();
    }
    await vi.advanceTimersByTimeAsync(50);
  }
  expect(reached).toEqual(got);
  expect(gone).toEqual(left === undefined ? [] : [left]);
});
