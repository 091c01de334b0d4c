import { expect, onTestFinished, test, vi } from 'vitest';
import { makeGroup } from '../panes/layout-tree.ts';
import { newApp } from '../state/testing.ts';
import { placeCard, sameRect, unionRect } from './card-place.ts';
import { keycaps, packSeen, parseSeen } from './tour-steps.ts';

const view = { width: 1000, height: 600 };
const card = { width: 300, height: 150 };
const rect = (left: number, top: number, width = 40, height = 40) => ({ left, top, width, height });

test.each([
  ['where it has room', rect(0, 100), 'right', { side: 'right', left: 54, top: 100 }],
  ['on another side at the edge', rect(950, 100), 'right', { side: 'bottom', left: 688, top: 154 }],
  ['above what stands at the bottom', rect(950, 560), 'bottom', { side: 'left', left: 636, top: 438 }],
  ['where least is missing', rect(100, 60, 800, 480), 'right', { side: 'bottom', left: 100, top: 438 }],
] as const)('the card stands %s', (_, target, side, expected) => {
  expect(placeCard(target, card, view, side)).toEqual(expected);
});

test('what is lit is all that shows', () => {
  expect(unionRect([rect(10, 10), rect(0, 0, 0, 0), rect(100, 30)])).toEqual(rect(10, 10, 130, 60));
  expect(unionRect([rect(0, 0, 0, 9)])).toBeNull();
  expect([sameRect(rect(1, 1), rect(1.4, 0.8)), sameRect(null, null), sameRect(null, rect(1, 1))]).toEqual([
    true,
    true,
    false,
  ]);
});

test.each([
  ['Ctrl+Shift+F', ['Ctrl', 'Shift', 'F']],
  ['⇧⌘F / ⌘G', ['⇧', '⌘', 'F']],
  ['⌘', ['⌘']],
  ['F5', ['F5']],
  ['', []],
])('%j is pressed with %j', (shortcut, caps) => expect(keycaps(shortcut)).toEqual(caps));

test('what was seen is kept, and what cannot be read is nothing', () => {
  expect(packSeen(['run', 'git', 'run'])).toBe('["git","run"]');
  expect([...parseSeen('["git",3]', false)]).toEqual(['git']);
  expect([...parseSeen('{', true)]).toHaveLength(5);
});

test('what is still unseen is offered once in a project, not again in its worktrees', async () => {
  localStorage.clear();
  const app = newApp({ tourAllowed: async () => true });
  const offered = async (rootPath: string, repository: string) => {
    app.folder.workspace = { rootPath, repository, name: 'x', projects: [], detectionMs: 1, taskPrefix: '' };
    await app.tour.offerTour();
    const isOpen = app.tour.steps !== null;
    app.tour.closeTour(['search']);
    return isOpen;
  };
  expect(await offered('/code/a', '/code/a')).toBe(true);
  expect(await offered('/code/a-worktrees/fix', '/code/a')).toBe(false);
  expect(await offered('/code/b', '/code/b')).toBe(true);
});

test('it waits for the command in the shell in front, and lets whoever goes on typing go on', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  localStorage.clear();
  const rootPath = '/code/a';
  let atWork: string | null = null;
  const app = newApp(
    {
      tourAllowed: async () => true,
      terminal: { activity: async () => [{ id: 'term-1', atWork, agent: '', agentPid: null, folder: null }] },
    },
    [{ id: 'term-1', title: 'sh', cwd: rootPath }],
  );
  app.sections.amend(rootPath, { tree: makeGroup([{ kind: 'terminal', id: 'term-1' }]) });
  app.sections.activeRoot = rootPath;
  await app.terminals.look();
  // It has begun since the last look.
  atWork = 'npm';
  app.tour.start();
  app.folder.workspace = { rootPath, repository: rootPath, name: 'a', projects: [], detectionMs: 1, taskPrefix: '' };
  await vi.advanceTimersByTimeAsync(10_000);
  expect(app.tour.steps).toBeNull();
  atWork = null;
  await app.terminals.look();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(app.tour.steps).not.toBeNull();

  // What it points at takes a moment, in which somebody types.
  const press = new KeyboardEvent('keydown', { key: 'l' });
  dispatchEvent(Object.defineProperty(press, 'timeStamp', { value: performance.now() }));
  expect(app.tour.wasPassedBy).toBe(true);
  app.tour.putOff();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(app.tour.steps).toBeNull();
  await vi.advanceTimersByTimeAsync(4_000);
  expect(app.tour.steps).not.toBeNull();
});
