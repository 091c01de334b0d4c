import { beforeAll, describe, expect, test } from 'vitest';
import type { AppState } from '../state/app-state.svelte.ts';
import { newApp } from '../state/testing.ts';

type Scratch = {
  root: string;
  git(...args: string[]): string;
  write(path: string, content: string): void;
  read(path: string): string;
  commit(message: string, files?: Record<string, string>): string;
  everything(): unknown;
};

/** The page's room knows nothing of git itself; here its real answers matter. */
const real = (path: string) => import(/* @vite-ignore */ path);
const CORE = '../../core/core.ts';
const SCRATCH = '../../core/git/scratch-repository.ts';

let template: Scratch;
let hashes: Record<string, string>;
let makeScratch: () => Scratch;

/** main: base, one, two (both in a), other (in d). topic changes a as well, side changes b. */
beforeAll(async () => {
  const { Scratch, scratchRepository, scratchFolder } = await real(SCRATCH);
  const { cpSync } = await real('node:fs');
  template = scratchRepository();
  template.commit('base', { a: 'base', b: 'base', c: 'base' });
  for (const [branch, file] of [
    ['topic', 'a'],
    ['side', 'b'],
  ] as const) {
    template.git('switch', '--quiet', '--create', branch, 'main');
    template.commit(branch, { [file]: branch });
    template.git('switch', '--quiet', 'main');
  }
  template.commit('one', { a: 'one' });
  template.commit('two', { a: 'two' });
  template.commit('other', { d: 'other' });
  const hash = (ref: string) => template.git('rev-parse', ref);
  hashes = { base: hash('main~3'), one: hash('main~2'), two: hash('main~1'), side: hash('side'), topic: hash('topic') };
  makeScratch = () => {
    const copy = new Scratch(`${scratchFolder()}/project`);
    cpSync(template.root, copy.root, { recursive: true });
    return copy;
  };
});

async function open(scratch: Scratch, answers: Record<string, unknown> = {}): Promise<AppState> {
  const { core } = await real(CORE);
  const checkout = await core.gitOpen(scratch.root);
  const git = new Proxy(answers, {
    get: (given, name: string) => given[name] ?? (checkout[`git${name[0]!.toUpperCase()}${name.slice(1)}`] as unknown),
  });
  const app = newApp({ git });
  app.folder.workspace = { rootPath: scratch.root } as AppState['folder']['workspace'];
  await app.git.here.refresh();
  return app;
}

const entries = (app: AppState) => app.history.entries.map(({ label, irreversible }) => irreversible ?? label);

async function plan(app: AppState, from: string, ...actions: ('pick' | 'squash' | 'fixup' | 'drop')[]) {
  await app.sequencer.beginInteractiveRebase(from);
  const { steps } = app.sequencer.rebasePlan!;
  expect(steps.length).toBe(actions.length);
  app.sequencer.rebasePlan = {
    ...app.sequencer.rebasePlan!,
    steps: steps.map((step, at) => ({ ...step, action: actions[at]! })),
  };
  return app.sequencer.runInteractiveRebase();
}

type Act = (app: AppState) => Promise<boolean>;
const UNCLEAN = 'Commit or stash your changes first. Undoing this resets the working tree.';

// prettier-ignore
const finished: [string, Act, log: string][] = [
  ['Merge', (app) => app.sequencer.merge('side'), "Merge branch 'side', other, two, one, base"],
  ['Rebase', (app) => app.sequencer.rebase('side'), 'other, two, one, side, base'],
  ['Rebase', (app) => app.sequencer.rebaseOnto('side', hashes['two']!), 'other, side, base'],
  ['Rebase', (app) => plan(app, hashes['two']!, 'pick', 'drop'), 'two, one, base'],
  ['Rebase', (app) => plan(app, hashes['one']!, 'pick', 'squash', 'fixup'), 'one, base'],
  ['Cherry-pick', (app) => app.sequencer.cherryPick(hashes['side']!, 'side'), 'side, other, two, one, base'],
  ['Revert', (app) => app.sequencer.revertCommit(hashes['two']!, 'two'), 'Revert "two", other, two, one, base'],
  ['Reset (soft)', (app) => app.sequencer.reset('soft', hashes['base']!), 'base'],
  ['Reset (mixed)', (app) => app.sequencer.reset('mixed', hashes['base']!), 'base'],
  ['Reset (hard)', (app) => app.sequencer.reset('hard', hashes['base']!), 'base'],
  ['Squash', (app) => app.sequencer.squash(hashes['base']!, 'all of it'), 'all of it, base'],
];

test.each(finished)('%s, and back', async (label, act, log) => {
  const scratch = makeScratch();
  const app = await open(scratch);
  const before = scratch.everything();
  expect(await act(app)).toBe(true);
  expect(scratch.git('log', '--first-parent', '--format=%s').split('\n')).toEqual(log.split(', '));
  expect(entries(app)).toEqual([label]);
  expect(await app.history.undoLast()).toEqual({ ok: true, label });
  expect(scratch.everything()).toEqual(before);
  expect(scratch.git('status', '--porcelain')).toBe('');
});

describe('stopped at conflicts', () => {
  // prettier-ignore
  const stopping: [string, Act, stops: number][] = [
    ['Merge', (app) => app.sequencer.merge('topic'), 1],
    ['Rebase', (app) => app.sequencer.rebase('topic'), 2],
    ['Rebase', (app) => plan(app, hashes['one']!, 'drop', 'pick', 'pick'), 1],
    ['Cherry-pick', (app) => app.sequencer.cherryPick(hashes['topic']!, 'topic'), 1],
    ['Revert', (app) => app.sequencer.revertCommit(hashes['one']!, 'one'), 1],
  ];

  test.each(stopping)('%s, aborted, or finished and taken back', async (label, act, stops) => {
    const scratch = makeScratch();
    const app = await open(scratch);
    const before = scratch.everything();
    app.history.record({ label: 'Something else' });

    expect(await act(app)).toBe(false);
    expect(app.notice.statusMessage).toBe(`${label} stopped at conflicts, resolve them to continue`);
    expect(entries(app)).toEqual([label, 'Something else']);
    expect(await app.history.undoLast()).toEqual({ ok: false, error: UNCLEAN });
    await app.sequencer.abortOperation();
    await expect.poll(() => entries(app)).toEqual(['Something else']);
    expect(scratch.everything()).toEqual(before);

    expect(await act(app)).toBe(false);
    for (let stop = 0; stop < stops; stop++) {
      scratch.write('a', `settled ${stop}`);
      scratch.git('add', 'a');
      await app.git.here.refresh();
      await app.sequencer.continueOperation();
      expect(app.reports.current).toBeNull();
    }
    expect(app.git.here.operation).toBeUndefined();
    expect(entries(app)).toEqual([label, 'Something else']);
    expect(await app.history.undoLast()).toEqual({ ok: true, label });
    expect(scratch.everything()).toEqual(before);
  });
});

describe('ended in a shell', () => {
  const settle = (scratch: Scratch, ...command: string[]) => {
    scratch.write('a', 'settled');
    scratch.git('add', 'a');
    scratch.git('-c', 'core.editor=true', ...command);
  };
  const undone = (label: string) => ({ ok: true, label });
  const hasMoved = (label: string) => ({ error: `${label} cannot be undone any more: the branch has moved since.` });
  const merge: Act = (app) => app.sequencer.merge('topic');
  const pick: Act = (app) => app.sequencer.cherryPick(hashes['topic']!, 'topic');
  const revert: Act = (app) => app.sequencer.revertCommit(hashes['one']!, 'one');
  const rebase: Act = (app) => plan(app, hashes['one']!, 'drop', 'pick', 'pick');
  const again = (scratch: Scratch) => scratch.commit('By an agent', { e: 'by an agent' });

  // prettier-ignore
  const ends: [string, string, Act, how: (scratch: Scratch) => unknown, undo: object][] = [
    ['a merge', 'Merge', merge, (shell) => settle(shell, 'commit', '--no-edit'), undone('Merge')],
    ['a cherry-pick', 'Cherry-pick', pick, (shell) => settle(shell, 'cherry-pick', '--continue'), undone('Cherry-pick')],
    ['a revert', 'Revert', revert, (shell) => settle(shell, 'revert', '--continue'), undone('Revert')],
    ['a rebase', 'Rebase', rebase, (shell) => settle(shell, 'rebase', '--continue'), undone('Rebase')],
    ['a merge, and a commit', 'Merge', merge, (shell) => (settle(shell, 'commit', '--no-edit'), again(shell)), hasMoved('Merge')],
    ['a cherry-pick, and a commit', 'Cherry-pick', pick, (shell) => (settle(shell, 'cherry-pick', '--continue'), again(shell)), hasMoved('Cherry-pick')],
    ['a revert, and a commit', 'Revert', revert, (shell) => (settle(shell, 'revert', '--continue'), again(shell)), hasMoved('Revert')],
    ['a rebase, and a commit', 'Rebase', rebase, (shell) => (settle(shell, 'rebase', '--continue'), again(shell)), hasMoved('Rebase')],
    ['a rebase, and a pull', 'Rebase', rebase, (shell) => {
      settle(shell, 'rebase', '--continue');
      shell.git('branch', 'ahead');
      shell.git('switch', '--quiet', 'ahead');
      again(shell);
      shell.git('switch', '--quiet', 'main');
      shell.git('pull', '--quiet', '.', 'ahead');
    }, hasMoved('Rebase')],
    ['an abort, and a commit', 'Revert', revert, (shell) => (shell.git('revert', '--abort'), again(shell)), { error: 'Nothing to undo.' }],
    ['an abort, and a rebase of its own', 'Rebase', rebase, (shell) => {
      shell.git('rebase', '--abort');
      again(shell);
      shell.git('rebase', '--quiet', 'side');
    }, { error: 'Nothing to undo.' }],
  ];

  test.each(ends)('%s', async (_, label, act, how, undo) => {
    const scratch = makeScratch();
    const app = await open(scratch);
    const before = scratch.everything();
    expect(await act(app)).toBe(false);
    expect(entries(app)).toEqual([label]);
    how(scratch);
    const after = scratch.everything();
    await app.git.here.refresh();
    expect(await app.history.undoLast()).toMatchObject(undo);
    expect(scratch.everything()).toEqual('label' in undo ? before : after);
  });

  test('on no branch, a rebase is taken back, and a commit after it is not', async () => {
    const scratch = makeScratch();
    scratch.git('switch', '--quiet', '--detach');
    const app = await open(scratch);
    const head = () => scratch.git('rev-parse', 'HEAD');
    const [before, files] = [head(), scratch.everything()];
    const stop = async () => {
      expect(await rebase(app)).toBe(false);
      settle(scratch, 'rebase', '--continue');
    };
    await stop();
    await app.git.here.refresh();
    expect(await app.history.undoLast()).toEqual(undone('Rebase'));
    expect([head(), scratch.everything()]).toEqual([before, files]);
    await stop();
    const agent = again(scratch);
    await app.git.here.refresh();
    expect(await app.history.undoLast()).toMatchObject(hasMoved('Rebase'));
    expect(head()).toBe(agent);
  });

  test('it has its way back also when it ends before the window has looked', async () => {
    const scratch = makeScratch();
    const { core } = await real(CORE);
    const checkout = await core.gitOpen(scratch.root);
    const mergeAtOnce = async (...args: unknown[]) => {
      const outcome = await checkout.gitMerge(...args);
      settle(scratch, 'commit', '--no-edit');
      return outcome;
    };
    const app = await open(scratch, { merge: mergeAtOnce });
    const before = scratch.everything();
    expect(await merge(app)).toBe(false);
    expect(app.notice.statusMessage).toBe('Merge stopped at conflicts, and is over by now');
    expect(await app.history.undoLast()).toEqual(undone('Merge'));
    expect(scratch.everything()).toEqual(before);

    expect(await rebase(app)).toBe(false);
    settle(scratch, 'rebase', '--continue');
    expect(await app.history.undoLast()).toMatchObject({ error: 'Rebase has just ended. Undo again to take it back.' });
    expect(await app.history.undoLast()).toEqual(undone('Rebase'));
    expect(scratch.everything()).toEqual(before);

    expect(await rebase(app)).toBe(false);
    scratch.git('rebase', '--abort');
    const error = 'Rebase is over, and has left nothing to take back.';
    expect(await app.history.undoLast()).toMatchObject({ error });
  });

  test('the next one is not aborted, and its next commit not left out, in the place of the one on show', async () => {
    const scratch = makeScratch();
    const app = await open(scratch);
    expect(await merge(app)).toBe(false);
    scratch.git('merge', '--abort');
    expect(() => scratch.git('cherry-pick', hashes['topic']!)).toThrow();
    await app.sequencer.abortOperation();
    expect(app.reports.current?.detail).toMatch(/merge has ended, and another cherry-pick is open/);
    await expect.poll(() => app.git.here.operation).toBe('cherry-pick');
    await app.sequencer.abortOperation();
    expect(app.git.here.operation).toBeUndefined();

    expect(await app.sequencer.rebase('topic')).toBe(false);
    expect(() => settle(scratch, 'rebase', '--continue')).toThrow();
    await app.sequencer.skipCommit();
    expect(app.reports.current?.detail).toMatch(/stopped at another commit/);
    await app.git.here.refresh();
    await app.sequencer.skipCommit();
    expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['other', 'one', 'topic', 'base']);
  });

  test('it is taken back on the branch where it began, whatever is checked out since', async () => {
    const scratch = makeScratch();
    const app = await open(scratch);
    const before = scratch.everything();
    expect(await merge(app)).toBe(false);
    settle(scratch, 'commit', '--no-edit');
    scratch.git('switch', '--quiet', '--create', 'prod');
    const merged = scratch.everything();
    await app.git.here.refresh();
    expect(await app.history.undoLast()).toMatchObject(hasMoved('Merge'));
    expect(scratch.everything()).toEqual(merged);
    scratch.git('switch', '--quiet', 'main');
    scratch.git('branch', '--quiet', '--delete', 'prod');
    expect(await app.history.undoLast()).toEqual(undone('Merge'));
    expect(scratch.everything()).toEqual(before);
  });
});

test('what an operation would overlook is said before it ends, and done when one wants it so', async () => {
  const scratch = makeScratch();
  const app = await open(scratch);
  expect(await app.sequencer.merge('topic')).toBe(false);
  scratch.git('add', 'a');
  await app.git.here.refresh();
  await app.sequencer.continueOperation();
  const { text, offered } = app.reports.current!;
  expect(text).toBe('Could not continue: this would commit conflict markers in a.');
  expect(offered.map(({ label }) => label)).toEqual(['Continue Anyway']);
  expect(app.git.here.operation).toBe('merge');
  await app.reports.run(offered[0]!);
  expect([app.reports.current, app.git.here.operation]).toEqual([null, undefined]);
});

test('changes that git put aside, and that clash with what came, are told of', async () => {
  const scratch = makeScratch();
  scratch.git('config', 'merge.autoStash', 'true');
  scratch.write('b', 'mine');
  const app = await open(scratch);
  expect(await app.sequencer.merge('side')).toBe(true);
  expect(app.notice.statusMessage).toBe('Merge done, but your own changes are in conflict with it');
  expect(scratch.read('b')).toMatch('mine');
});

test('on a changed tree there is a way back, and nothing typed is lost', async () => {
  const scratch = makeScratch();
  scratch.write('c', 'mine');
  const app = await open(scratch);
  const start = scratch.everything();
  expect(await app.sequencer.merge('side')).toBe(true);
  const [merged, written] = [scratch.everything(), scratch.read('b')];
  // What the merge brought was written to since: that stays.
  scratch.write('b', 'mine too');
  expect(await app.history.undoLast()).toEqual({ ok: false, error: UNCLEAN });
  expect([scratch.read('b'), scratch.read('c')]).toEqual(['mine too', 'mine']);
  scratch.write('b', written!);
  expect(scratch.everything()).toEqual(merged);
  scratch.git('add', 'c');
  expect(await app.history.undoLast()).toEqual({ ok: false, error: UNCLEAN });
  scratch.git('reset', '--quiet', 'c');
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Merge' });
  expect(scratch.everything()).toEqual(start);
  expect(await app.sequencer.merge('side')).toBe(true);

  // What leaves the files alone has one all the same.
  const before = scratch.everything();
  expect(await app.sequencer.squash(hashes['base']!, 'all of it')).toBe(true);
  expect(await app.history.undoLast()).toMatchObject({ ok: true });
  expect(scratch.everything()).toEqual(before);
  expect(scratch.read('c')).toBe('mine');
});

test('a hard reset asks before it throws away what no commit holds, and gives it back', async () => {
  const scratch = makeScratch();
  scratch.write('c', 'mine');
  scratch.write('new', 'mine');
  const asked: unknown[] = [];
  let answer = false;
  const app = await open(scratch, { confirmReset: async (...about: unknown[]) => (asked.push(about), answer) });
  const before = scratch.everything();
  expect(await app.sequencer.reset('hard', hashes['base']!)).toBe(false);
  expect([scratch.everything(), asked]).toEqual([before, [[['c']]]]);
  answer = true;
  expect(await app.sequencer.reset('hard', hashes['base']!)).toBe(true);
  expect(scratch.read('c')).toBe('base');
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Reset (hard)' });
  expect(scratch.everything()).toEqual(before);
});

const create: Act = (app) => app.branches.create('new', true);
test.each([...finished, ['Create branch', create, ''] as const])('%s: not on an unseen branch', async (_, act) => {
  const scratch = makeScratch();
  const app = await open(scratch);
  scratch.git('switch', '--quiet', '--create', 'prod');
  const before = scratch.everything();
  expect(await act(app)).toBe(false);
  expect(app.reports.current?.detail ?? app.reports.current?.text).toMatch(/By now prod is checked out, and not main/);
  expect([scratch.everything(), scratch.git('branch', '--show-current')]).toEqual([before, 'prod']);
});

test('a hard reset in the middle of a merge takes it along, and its undo brings back what was written', async () => {
  const scratch = makeScratch();
  scratch.write('c', 'mine');
  const app = await open(scratch, { confirmReset: async () => true });
  expect(await app.sequencer.merge('topic')).toBe(false);
  scratch.write('a', 'half settled');
  expect(await app.sequencer.reset('hard', hashes['one']!)).toBe(true);
  await expect.poll(() => entries(app)).toEqual(['Reset (hard)']);
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Reset (hard)' });
  expect([scratch.read('a'), scratch.read('c'), scratch.git('log', '-1', '--format=%s')]).toEqual([
    'half settled',
    'mine',
    'other',
  ]);
});

test('an undo in the middle of an operation means that one, and no other', async () => {
  const scratch = makeScratch();
  // A file that git does not follow is in nobody's way.
  scratch.write('new', 'mine');
  const app = await open(scratch);
  await app.sequencer.merge('side');
  const merged = scratch.everything();
  const reverted = app.sequencer.revertCommit(hashes['two']!, 'two');
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Revert' });
  expect(await reverted).toBe(true);
  expect(scratch.everything()).toEqual(merged);
});

async function load(scratch: Scratch): Promise<AppState> {
  const app = await open(scratch);
  app.folder.moved.tell({ root: scratch.root, sameRepository: false, keepConsoles: false });
  await app.git.here.refresh();
  return app;
}

test('where git keeps no log, a reset still has its way back, and a merge says why it has none', async () => {
  const scratch = makeScratch();
  scratch.git('config', 'core.logAllRefUpdates', 'false');
  const { rmSync } = await real('node:fs');
  rmSync(`${scratch.root}/.git/logs`, { recursive: true });
  scratch.write('c', 'mine');
  const app = await open(scratch, { confirmReset: async () => true });
  const before = scratch.everything();
  expect(await app.sequencer.reset('hard', hashes['one']!)).toBe(true);
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Reset (hard)' });
  expect(scratch.everything()).toEqual(before);
  expect(await app.sequencer.merge('side')).toBe(true);
  expect(app.notice.statusMessage).toBe('Merge done');
  expect(entries(app)).toEqual([expect.stringMatching(/git keeps no log/)]);
});

test('a rebase that took other branches along says that these stay when it is taken back', async () => {
  const scratch = makeScratch();
  scratch.git('config', 'rebase.updateRefs', 'true');
  scratch.git('branch', 'below', 'main~1');
  const app = await open(scratch);
  const before = scratch.git('rev-parse', 'main', 'below').split('\n');
  expect(await app.sequencer.rebase('side')).toBe(true);
  const [, below] = scratch.git('rev-parse', 'main', 'below').split('\n');
  expect(below).not.toBe(before[1]);
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Rebase' });
  expect(scratch.git('rev-parse', 'main', 'below').split('\n')).toEqual([before[0], below]);
  expect(app.reports.current?.text).toBe('Only main is back: below stays where the rebase has led.');
});

test('a page that is loaded anew before the last one has read the status has the way back, too', async () => {
  const scratch = makeScratch();
  const before = scratch.everything();
  const app = await load(scratch);
  let next: Promise<AppState> | null = null;
  const leave = app.git.refreshed.add(() => {
    leave();
    next = load(scratch);
  });
  expect(await app.sequencer.merge('side')).toBe(true);
  expect(await (await next!).history.undoLast()).toEqual({ ok: true, label: 'Merge' });
  expect(scratch.everything()).toEqual(before);
});

test('a page that is loaded anew in the middle of an operation has its way back, too', async () => {
  const scratch = makeScratch();
  const before = scratch.everything();
  expect(await (await load(scratch)).sequencer.merge('topic')).toBe(false);
  const app = await load(scratch);
  expect(entries(app)).toEqual(['Merge']);
  scratch.write('a', 'settled');
  scratch.git('add', 'a');
  await app.git.here.refresh();
  await app.sequencer.continueOperation();
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Merge' });
  expect(scratch.everything()).toEqual(before);
});

test('a squash folds only what its message was made of', async () => {
  const scratch = makeScratch();
  const app = await open(scratch);
  expect(await app.sequencer.squashMessage(hashes['one']!)).toBe('other\n\n- two');
  const agent = scratch.commit('By an agent');
  expect(await app.sequencer.squash(hashes['one']!, 'all of it')).toBe(false);
  expect(scratch.git('rev-parse', 'HEAD')).toBe(agent);
  expect(await app.sequencer.squash(hashes['one']!, 'all of it')).toBe(true);
  expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['all of it', 'one', 'base']);
});

test('a submodule, which git leaves where it stands, is nothing to ask about and shuts no way back', async () => {
  const [scratch, library] = [makeScratch(), makeScratch()];
  scratch.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.root, 'sub');
  scratch.commit('With a library');
  library.git('-C', `${scratch.root}/sub`, 'checkout', '--quiet', 'HEAD~1');
  scratch.commit('An older library');
  const before = scratch.git('rev-parse', 'HEAD');
  scratch.write('sub/a', 'mine');
  const asked: string[][] = [];
  const app = await open(scratch, { confirmReset: async (names: string[]) => asked.push(names) > 0 });
  for (const ref of ['HEAD~1', 'HEAD']) expect(await app.sequencer.reset('hard', ref)).toBe(true);
  expect(asked.flat()).toEqual([]);
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Reset (hard)' });
  expect([scratch.git('rev-parse', 'HEAD'), scratch.read('sub/a')]).toEqual([before, 'mine']);
});

test('the way back is shut once somebody has written or committed since', async () => {
  const scratch = makeScratch();
  const app = await open(scratch);
  await app.sequencer.merge('side');
  scratch.write('b', 'by an agent');
  expect(await app.history.undoLast()).toEqual({ ok: false, error: UNCLEAN });
  expect(scratch.read('b')).toBe('by an agent');
  scratch.commit('By an agent');
  const error = 'Merge cannot be undone any more: the branch has moved since.';
  expect(await app.history.undoLast()).toEqual({ ok: false, error });
  expect(scratch.git('log', '-1', '--format=%s')).toBe('By an agent');

  // Also when it is done before the window has looked at what it did itself.
  const leave = app.git.refreshed.add(() => {
    leave();
    scratch.commit('At once');
  });
  expect(await app.sequencer.revertCommit(hashes['two']!, 'two')).toBe(true);
  expect(await app.history.undoLast()).toMatchObject({ ok: false, error: expect.stringMatching(/has moved since/) });

  // And in the very instant after.
  const { writeFileSync, mkdirSync } = await real('node:fs');
  mkdirSync(`${scratch.root}/.git/hooks`, { recursive: true });
  const script = '#!/bin/sh\nunset GIT_REFLOG_ACTION\ngit commit --quiet --allow-empty --message "In the hook"\n';
  writeFileSync(`${scratch.root}/.git/hooks/post-merge`, script, { mode: 0o755 });
  scratch.git('branch', 'more', 'HEAD~1');
  scratch.git('switch', '--quiet', 'more');
  await app.git.here.refresh();
  expect(await app.sequencer.merge('main')).toBe(true);
  expect(await app.history.undoLast()).toMatchObject({ ok: false, error: expect.stringMatching(/has moved since/) });
  expect(scratch.git('log', '-1', '--format=%s')).toBe('In the hook');
});

const byReset = finished.filter(([label]) => /Merge|Reset/.test(label));
test.each(byReset)('%s is not taken back over a commit of that very moment', async (label, act) => {
  const scratch = makeScratch();
  let agent = '';
  let isBack = false;
  // The last that is asked before git puts the branch back.
  const { core } = await real(CORE);
  const checkout = await core.gitOpen(scratch.root);
  const reset = async (...args: unknown[]) => {
    if (isBack) agent = scratch.commit('By an agent', { e: 'by an agent' });
    return checkout.gitReset(...args);
  };
  const app = await open(scratch, { reset });
  expect(await act(app)).toBe(true);
  isBack = true;
  expect(await app.history.undoLast()).toMatchObject({ ok: false });
  expect([scratch.git('rev-parse', 'HEAD'), scratch.read('e')]).toEqual([agent, 'by an agent']);
  expect(await app.history.undoLast()).toMatchObject({
    error: `${label} cannot be undone any more: the branch has moved since.`,
  });
});

test.each(['soft', 'mixed', 'hard'] as const)('a %s reset takes along no commit of that moment', async (mode) => {
  const scratch = makeScratch();
  const { core } = await real(CORE);
  const checkout = await core.gitOpen(scratch.root);
  let agent = '';
  const reset = (...args: unknown[]) => {
    agent = scratch.commit('By an agent');
    return checkout.gitReset(...args);
  };
  const app = await open(scratch, { reset });
  expect(await app.sequencer.reset(mode, hashes['base']!)).toBe(false);
  expect(scratch.git('rev-parse', 'HEAD')).toBe(agent);
});

test('what was staged after a reset is in no file any more, perhaps: no undo unstages it', async () => {
  const scratch = makeScratch();
  const app = await open(scratch);
  expect(await app.sequencer.reset('mixed', hashes['base']!)).toBe(true);
  scratch.write('c', 'staged alone');
  scratch.git('add', 'c');
  scratch.write('c', 'base');
  expect(await app.history.undoLast()).toMatchObject({ ok: false });
  expect(scratch.git('show', ':c')).toBe('staged alone');
});

test('what a hard reset threw away can be had back also where another file stands in its place', async () => {
  const scratch = makeScratch();
  scratch.write('new', 'mine');
  scratch.git('add', 'new');
  const app = await open(scratch, { confirmReset: async () => true });
  const before = scratch.everything();
  expect(await app.sequencer.reset('hard', hashes['one']!)).toBe(true);
  scratch.write('new', 'by an agent');
  const reset = scratch.everything();
  expect(await app.history.undoLast()).toMatchObject({ ok: false });
  expect(scratch.everything()).toEqual(reset);
  scratch.git('clean', '--quiet', '--force');
  expect(await app.history.undoLast()).toMatchObject({ ok: true });
  expect(scratch.everything()).toEqual(before);
});

test('what git refuses or has no use for is told as that, and leaves nothing open', async () => {
  const scratch = makeScratch();
  const app = await open(scratch);
  const before = scratch.everything();
  expect(await app.sequencer.merge(hashes['one']!)).toBe(true);
  expect(app.notice.statusMessage).toBe('Already up to date');
  expect(await app.sequencer.cherryPick(hashes['two']!, 'two')).toBe(false);
  expect(app.reports.current?.text).toBe('Cherry-pick: this branch has those changes already.');
  expect([app.git.here.operation, entries(app)]).toEqual([undefined, []]);
  expect(scratch.everything()).toEqual(before);

  expect(() => scratch.git('merge', 'topic')).toThrow();
  await app.git.here.refresh();
  expect(await app.sequencer.merge('side')).toBe(false);
  expect(app.reports.current).toMatchObject({ failed: true });
  await app.sequencer.beginInteractiveRebase(hashes['two']!);
  expect(app.notice.statusMessage).toBe('Finish the operation in progress first.');
  expect(entries(app)).toEqual([]);
  await app.sequencer.abortOperation();
  expect(scratch.everything()).toEqual(before);
});

test('a plan holds what git would replay, in its order, and only while the branch stands still', async () => {
  const scratch = makeScratch();
  scratch.git('merge', '--quiet', '--no-edit', 'side');
  const app = await open(scratch);
  await app.sequencer.beginInteractiveRebase(hashes['one']!);
  expect(app.sequencer.rebasePlan).toMatchObject({
    steps: ['one', 'two', 'other', 'side'].map((subject) => ({ subject })),
    merges: 1,
  });
  scratch.commit('By an agent');
  expect(await app.sequencer.runInteractiveRebase()).toBe(false);
  expect(app.reports.current?.detail).toMatch(/moved since the plan was made/);
  expect(scratch.git('log', '-1', '--format=%s')).toBe('By an agent');

  for (const [hash, said] of [
    [hashes['topic']!, 'That commit is not on the current branch.'],
    [hashes['base']!, 'That is the first commit, so there is nothing to replay it onto.'],
  ] as const) {
    await app.sequencer.beginInteractiveRebase(hash);
    expect([app.sequencer.rebasePlan, app.notice.statusMessage]).toEqual([null, said]);
  }
  await app.sequencer.beginInteractiveRebase(scratch.git('rev-parse', 'HEAD'));
  app.sequencer.rebasePlan!.steps[0]!.action = 'fixup';
  expect(await app.sequencer.runInteractiveRebase()).toBe(false);
  expect(app.notice.statusMessage).toBe('The first commit has nothing to fold into. Pick it, or drop it.');
});

test('a tick is taken back although an agent has committed, unless that took the file along', async () => {
  const scratch = makeScratch();
  for (const name of ['a', 'b', 'c']) scratch.write(name, 'mine');
  scratch.git('add', 'b');
  const app = await open(scratch);
  const staged = () => scratch.git('diff', '--cached', '--name-only');
  await app.commit.unstage(['b']);
  await app.commit.stage(['a']);
  scratch.git('commit', '--quiet', '--message', 'By an agent', '--', 'c');
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Stage' });
  expect(staged()).toBe('');
  expect(await app.history.undoLast()).toEqual({ ok: true, label: 'Unstage' });
  expect(staged()).toBe('b');

  await app.commit.stage(['a']);
  scratch.git('commit', '--quiet', '--message', 'All of it');
  expect(await app.history.undoLast()).toMatchObject({ ok: false });
  expect([staged(), scratch.git('show', ':a')]).toEqual(['', 'mine']);
});
