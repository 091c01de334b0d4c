import { beforeEach, expect, test } from 'vitest';
import type { DiffDocument } from '../../shared/diffs.ts';
import type { AppState } from './app-state.svelte.ts';
import { newApp } from './testing.ts';

const [ONE, TWO] = ['/p/one', '/p/two'];
let done: string[];
/** Answers what the person waits for. */
let answer: (() => void) | undefined;

const late = <T>(result: T) => new Promise<T>((resolve) => (answer = () => resolve(result)));

/** Two checkouts that hold the same files, and know where they are asked for something. */
function checkout(root: string) {
  const note = (what: string) => async () => (done.push(`${what} in ${root}`), { ok: true });
  const change = { path: 'a', absolutePath: `${root}/a`, status: 'modified', staged: false };
  return {
    status: async () => ({ isRepository: true, root, branch: 'main', staged: [], unstaged: [change], conflicted: [] }),
    branches: async () => [],
    log: async () => [],
    revParse: async () => 'tip',
    standing: async () => ({ branch: 'main', head: 'tip', last: '', same: 0 }),
    diff: () => late({ path: 'a', original: '', modified: '', languageId: 'plaintext' }),
    mediaDiff: async () => null,
    createBranch: () => late({ ok: true }),
    indexEntries: async () => [],
    stageContent: note('stage'),
  };
}

const goTo = async (app: AppState, rootPath: string) => {
  app.folder.moveTo({ rootPath } as AppState['folder']['workspace']);
  app.sections.activate(rootPath);
  await app.git.here.refresh();
};

async function open(): Promise<AppState> {
  const app = newApp({
    git: checkout(ONE),
    readFile: async (path: string) => ({ path, content: '', languageId: 'plaintext' }),
    terminal: { create: (cwd: string) => late({ ok: true, session: { id: 'shell', cwd, title: 'Shell' } }) },
    files: { createFile: () => late({ ok: true }) },
    runProject: async () => (done.push('run'), { ok: true }),
  });
  const there = { ...tarvik, git: { ...tarvik.git, ...checkout(TWO) } };
  Object.assign(tarvik, { at: (root: string) => (root === TWO ? there : tarvik) });
  await goTo(app, ONE);
  return app;
}

const diff = { path: 'a', original: 'x', modified: 'y' } as DiffDocument;
const tabsIn = (app: AppState, root: string) => JSON.stringify(app.sections.byRoot.get(root)?.tree ?? '');

beforeEach(() => {
  localStorage.clear();
  [done, answer] = [[], undefined];
});

test.each<[string, (app: AppState) => Promise<unknown>, (app: AppState) => unknown, unknown]>([
  [
    'a shell stays in the panes it was asked for in',
    (app) => app.terminals.newTerminalInPane(),
    (app) => [ONE, TWO].map((root) => tabsIn(app, root).includes('shell')),
    [true, false],
  ],
  [
    'a new file opens in no other project, and is taken back only in its own',
    (app) => app.files.createAt(ONE, 'new', false),
    (app) => [tabsIn(app, TWO).includes('new'), app.tree.selectedPath, app.history.entries[0]?.folder],
    [false, null, ONE],
  ],
  [
    'a new branch is taken back only in its own project',
    (app) => app.branches.create('topic', false),
    (app) => app.history.entries[0]?.folder,
    ONE,
  ],
  [
    'a diff never edits the file of that name in another checkout',
    (app) => app.diffs.openDiff('a', false),
    (app) => app.documents.tabs.map(({ file }) => file),
    [],
  ],
  [
    'a change is staged where it was read',
    (app) => {
      app.folder.willChange.add(() => late({ ok: true }));
      return app.commit.moveChange(diff, 'y', false);
    },
    () => done,
    [`stage in ${ONE}`],
  ],
  [
    'an agent runs no other project than the one it saw',
    (app) => {
      app.devices.known = late(undefined);
      return app.runs.runForAgent(ONE, 'phone', null);
    },
    (app) => [done, app.devices.selectedDeviceId],
    [[], null],
  ],
  [
    'an agent runs no other project than the one it asked for',
    async (app) => {
      await late(undefined);
      return app.runs.runForAgent(ONE, 'phone', null);
    },
    (app) => [done, app.devices.selectedDeviceId],
    [[], null],
  ],
])('after the window has gone on %s', async (_, ask, seen, expected) => {
  const app = await open();
  const asked = ask(app);
  await expect.poll(() => answer).toBeDefined();
  const now = answer!;
  await goTo(app, TWO);
  now();
  await asked;
  expect(seen(app)).toEqual(expected);
});

test('what a report offers is done to the branch that it was about', async () => {
  let branch = 'main';
  const note =
    (what: string) =>
    async (...args: unknown[]) => (done.push(`${what} ${args.join(' ')}`), { ok: true, output: '' });
  const rejected = { ok: false, error: '! [rejected] main -> main (non-fast-forward)' };
  const git = {
    ...checkout(ONE),
    status: async () => ({ ...(await checkout(ONE).status()), branch, upstream: `origin/${branch}` }),
    revParse: async () => branch,
    canForce: async () => true,
    push: async (_: unknown, name: string, force: boolean) => (force ? note('force')(name) : rejected),
    fetch: note('fetch'),
    pull: async () => ({ ok: false, error: 'fatal: Not possible to fast-forward, aborting.' }),
    merge: note('merge'),
  };
  const app = newApp({ git });
  await goTo(app, ONE);
  for (const [act, label] of [
    [() => app.remotes.push(), 'Force Push'],
    [() => app.remotes.pull(), 'Merge'],
  ] as const) {
    branch = 'main';
    await app.git.here.refresh();
    await act();
    const offered = app.reports.current!.offered.find((one) => one.label === label)!;
    // Somebody goes on in a shell.
    branch = 'topic';
    await app.git.here.refresh();
    await app.reports.run(offered);
  }
  expect(done).toEqual(['force main', 'fetch ']);
});
