import { chmodSync, cpSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import type { GitOperation } from '../../shared/git.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { core, type GitCheckout } from '../core.ts';
import { refused, Scratch, scratchFolder, scratchRepository } from './scratch-repository.ts';

/** main: base, a, d. topic changes a as well; side changes b, which main has left alone. */
function history(scratch: Scratch) {
  scratch.commit('base', { a: 'base', b: 'base', c: 'base' });
  for (const [branch, file] of [
    ['topic', 'a'],
    ['side', 'b'],
  ] as const) {
    scratch.git('switch', '--quiet', '--create', branch, 'main');
    scratch.commit(`${branch} ${file}`, { [file]: branch });
    scratch.git('switch', '--quiet', 'main');
  }
  scratch.commit('main a', { a: 'main' });
  scratch.commit('main d', { d: 'main' });
}

const trees = {
  clean: () => {},
  changed: (scratch: Scratch) => {
    scratch.write('c', 'not committed');
    scratch.write('new', 'not committed');
  },
  'changed where it matters': (scratch: Scratch) => {
    scratch.write('a', 'not committed');
    scratch.write('b', 'not committed');
  },
  'with a merge open': (scratch: Scratch) => {
    expect(() => scratch.git('merge', 'topic')).toThrow();
  },
};

type Hashes = Record<'base' | 'mainA' | 'mainD' | 'side' | 'topic', string>;
type Expected =
  | { refused: RegExp }
  | { stops: GitOperation }
  /** The branch's subjects, and the files that differ from before: null for one that went. */
  | { log: string[]; files: Record<string, string | null> };

let git: GitCheckout;
let template: Scratch;
let hashes: Hashes;
beforeAll(() => {
  template = scratchRepository();
  history(template);
  const hash = (ref: string) => template.git('rev-parse', ref);
  hashes = {
    base: hash('main~2'),
    mainA: hash('main~1'),
    mainD: hash('main'),
    side: hash('side'),
    topic: hash('topic'),
  };
});

const done = (log: string, files: Record<string, string | null> = {}) => ({ log: log.split(', '), files });
const stops = (operation: GitOperation) => ({ stops: operation });
const refuses = (why: RegExp) => ({ refused: why });

// prettier-ignore
const rows: [string, keyof typeof trees, (hash: Hashes) => Promise<Outcome>, Expected][] = [
  ['merge', 'clean', () => git.gitMerge('side'), done("Merge branch 'side', main d, main a, base", { b: 'side' })],
  ['merge', 'changed', () => git.gitMerge('side'), done("Merge branch 'side', main d, main a, base", { b: 'side' })],
  ['merge', 'changed where it matters', () => git.gitMerge('side'), refuses(/would be overwritten by merge/)],
  ['merge', 'with a merge open', () => git.gitMerge('side'), refuses(/you have unmerged files/)],
  ['merge into a conflict', 'clean', () => git.gitMerge('topic'), stops('merge')],
  ['merge into a conflict', 'changed', () => git.gitMerge('topic'), stops('merge')],

  ['rebase', 'clean', () => git.gitRebase('side'), done('main d, main a, side b, base', { b: 'side' })],
  ['rebase', 'changed', () => git.gitRebase('side'), refuses(/You have unstaged changes/)],
  ['rebase', 'with a merge open', () => git.gitRebase('side'), refuses(/unmerged|needs merge/)],
  ['rebase into a conflict', 'clean', () => git.gitRebase('topic'), stops('rebase')],
  ['rebase onto', 'clean', ({ mainA }) => git.gitRebaseOnto('side', mainA), done('main d, side b, base', { a: 'base', b: 'side' })],
  ['rebase onto', 'changed', ({ mainA }) => git.gitRebaseOnto('side', mainA), refuses(/You have unstaged changes/)],

  ['plan', 'clean', ({ base, mainA, mainD }) => git.gitRebaseInteractive(base, `pick ${mainD} main d\ndrop ${mainA} main a\n`), done('main d, base', { a: 'base' })],
  ['plan', 'changed', ({ base, mainD }) => git.gitRebaseInteractive(base, `pick ${mainD} main d\n`), refuses(/You have unstaged changes/)],
  ['plan that folds', 'clean', ({ base, mainA, mainD }) => git.gitRebaseInteractive(base, `pick ${mainA} x\nfixup ${mainD} $(touch pwned)\n`), done('main a, base')],
  ['plan with a command', 'clean', ({ base }) => git.gitRebaseInteractive(base, 'exec touch pwned\n'), refuses(/no step of a rebase/)],

  ['cherry-pick', 'clean', ({ side }) => git.gitCherryPick(side), done('side b, main d, main a, base', { b: 'side' })],
  ['cherry-pick', 'changed', ({ side }) => git.gitCherryPick(side), done('side b, main d, main a, base', { b: 'side' })],
  ['cherry-pick', 'changed where it matters', ({ side }) => git.gitCherryPick(side), refuses(/would be overwritten/)],
  ['cherry-pick', 'with a merge open', ({ side }) => git.gitCherryPick(side), refuses(/unmerged files/)],
  ['cherry-pick into a conflict', 'clean', ({ topic }) => git.gitCherryPick(topic), stops('cherry-pick')],

  ['revert', 'clean', ({ mainD }) => git.gitRevert(mainD), done('Revert "main d", main d, main a, base', { d: null })],
  ['revert', 'changed where it matters', ({ mainA }) => git.gitRevert(mainA), refuses(/would be overwritten/)],
  ['revert', 'with a merge open', ({ mainD }) => git.gitRevert(mainD), refuses(/unmerged files/)],
  ['revert into a conflict', 'clean', ({ topic }) => git.gitRevert(topic), stops('revert')],

  ['soft reset', 'changed', ({ base }) => git.gitReset('soft', base), done('base')],
  ['soft reset', 'with a merge open', ({ base }) => git.gitReset('soft', base), refuses(/in the middle of a merge/)],
  ['mixed reset', 'changed', ({ base }) => git.gitReset('mixed', base), done('base')],
  ['hard reset', 'clean', ({ base }) => git.gitReset('hard', base), done('base', { a: 'base', d: null })],
  ['hard reset that keeps changes', 'changed', ({ base }) => git.gitReset('keep', base), done('base', { a: 'base', d: null })],
  ['hard reset that keeps changes', 'changed where it matters', ({ base }) => git.gitReset('keep', base), refuses(/not uptodate/)],
  ['checkout', 'with a merge open', () => git.gitCheckout('side'), refuses(/Finish the merge/)],
  ['reset to an option', 'changed', () => git.gitReset('hard', '--quiet'), refuses(/no name that git accepts/)],

  ['squash', 'clean', ({ base }) => git.gitSquash(base, 'both\n\n- a\n- d'), done('both, base')],
  ['squash', 'changed', ({ base }) => git.gitSquash(base, 'both'), done('both, base')],
  ['squash', 'with a merge open', ({ base }) => git.gitSquash(base, 'both'), refuses(/Finish the merge/)],
  ['squash onto another branch', 'clean', ({ side }) => git.gitSquash(side, 'both'), refuses(/not on the current branch/)],
];

describe('rewriting keeps every branch and every byte it was not asked to change', () => {
  test.each(rows)('%s, %s', async (_, tree, act, expected) => {
    const scratch = new Scratch(join(scratchFolder(), 'project'));
    cpSync(template.root, scratch.root, { recursive: true });
    trees[tree](scratch);
    git = await core.gitOpen(scratch.root);
    const before = scratch.everything();
    const staged = scratch.git('diff', '--cached');

    const outcome = await act(hashes);
    const status = (await git.gitStatus())!;
    if ('log' in expected) {
      expect(outcome).toMatchObject({ ok: true });
      expect(status).not.toHaveProperty('operation');
      expect(scratch.git('log', '--first-parent', '--format=%s').split('\n')).toEqual(expected.log);
      const files = Object.entries({ ...before.files, ...expected.files }).filter(([, content]) => content !== null);
      const main = scratch.git('rev-parse', 'main');
      expect(scratch.everything()).toEqual({
        files: Object.fromEntries(files),
        branches: { ...before.branches, main },
      });
      return;
    }
    expect(outcome).toEqual(refused('stops' in expected ? /CONFLICT/ : expected.refused));
    if ('stops' in expected) {
      expect(status.operation).toBe(expected.stops);
      expect(status.conflicted.map(({ path }) => path)).toEqual(['a']);
      expect(await git.gitAbortOperation()).toMatchObject({ ok: true });
    }
    expect(scratch.everything()).toEqual(before);
    expect(scratch.git('diff', '--cached')).toBe(staged);
    expect(scratch.git('symbolic-ref', 'HEAD')).toBe('refs/heads/main');
  });
});

test('a stopped operation goes on once its conflicts are resolved, and a rebase can leave a commit out', async () => {
  const scratch = scratchRepository();
  history(scratch);
  git = await core.gitOpen(scratch.root);
  await git.gitMerge('topic');
  scratch.write('a', 'both');
  expect(await git.gitContinueOperation()).toEqual(refused(/unmerged/));
  await git.gitStage(['a']);
  expect(await git.gitContinueOperation()).toMatchObject({ ok: true });
  expect(scratch.git('show', 'HEAD:a')).toBe('both');
  expect(await git.gitContinueOperation()).toEqual({ ok: false, error: 'No operation is in progress.' });

  scratch.git('reset', '--quiet', '--hard', 'HEAD^');
  await git.gitRebase('topic');
  expect(await git.gitRebaseSkip()).toMatchObject({ ok: true });
  expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['main d', 'topic a', 'base']);
});

test('a pick that was settled as the branch has it anyway ends without a commit', async () => {
  const scratch = scratchRepository();
  history(scratch);
  git = await core.gitOpen(scratch.root);
  const before = scratch.everything();
  for (const act of [() => git.gitCherryPick('topic'), () => git.gitRevert('topic')]) {
    expect(await act()).toEqual(refused(/CONFLICT/));
    scratch.write('a', 'main');
    scratch.git('add', 'a');
    expect(await git.gitRevert('main')).toEqual(refused(/in progress first/));
    expect(await git.gitContinueOperation()).toMatchObject({ ok: true });
    expect(await git.gitStatus()).not.toHaveProperty('operation');
    expect(scratch.everything()).toEqual(before);
  }
});

test('a merge is reverted, and picked, as what it brought to its branch', async () => {
  const scratch = scratchRepository();
  history(scratch);
  scratch.git('merge', '--quiet', '--no-edit', 'side');
  const merge = scratch.git('rev-parse', 'HEAD');
  git = await core.gitOpen(scratch.root);
  expect(await git.gitRevert(merge)).toMatchObject({ ok: true });
  expect([scratch.read('a'), scratch.read('b')]).toEqual(['main', 'base']);
  expect(await git.gitCherryPick(merge)).toMatchObject({ ok: true });
  expect([scratch.read('a'), scratch.read('b')]).toEqual(['main', 'side']);
});

test('a merge that could not begin leaves none open: concluded, it would bring nothing', async () => {
  const scratch = scratchRepository();
  history(scratch);
  git = await core.gitOpen(scratch.root);
  const before = scratch.everything();
  // As an agent holds it while it commits.
  scratch.write('.git/index.lock', '');
  expect(await git.gitMerge('side')).toEqual(refused(/write index/));
  expect(await git.gitStatus()).not.toHaveProperty('operation');
  expect(scratch.everything()).toEqual(before);
});

test('a branch is meant also where a tag has its name', async () => {
  const scratch = scratchRepository();
  history(scratch);
  scratch.git('tag', 'side', 'main~2');
  git = await core.gitOpen(scratch.root);
  for (const log of [git.gitLog(1, 'side'), git.gitLogGraph(1, 'side'), git.gitLog(1, 'main..side')])
    expect(await log).toMatchObject([{ subject: 'side b' }]);
  expect(await git.gitCreateBranch('from-side', false, 'side')).toMatchObject({ ok: true });
  expect(scratch.git('log', '-1', '--format=%s', 'from-side')).toBe('side b');
  expect(await git.gitMerge('side')).toMatchObject({ ok: true });
  expect(scratch.read('b')).toBe('side');
});

test('what a hard reset throws away can be brought back', async () => {
  const scratch = scratchRepository();
  scratch.commit('secret', { a: 'a', secret: 'committed by mistake' });
  scratch.git('rm', '--quiet', '--cached', 'secret');
  scratch.write('.gitignore', 'secret');
  scratch.git('add', '.gitignore');
  scratch.git('commit', '--quiet', '--message', 'no secret');
  const head = scratch.git('rev-parse', 'HEAD');
  scratch.write('secret', 'mine');
  scratch.write('a', 'staged');
  scratch.write('new', 'new');
  scratch.git('add', 'a', 'new');
  scratch.write('a', 'changed');
  scratch.write('untracked', 'stays');
  const before = scratch.everything();
  git = await core.gitOpen(scratch.root);

  const { discarded } = await git.gitReset('hard', 'main~1');
  expect(scratch.everything().files).toEqual({ a: 'a', secret: 'committed by mistake', untracked: 'stays' });
  expect(await git.gitReset('keep', head)).toMatchObject({ ok: true });
  expect(await git.gitStashApply(discarded!)).toMatchObject({ ok: true });
  expect(scratch.everything()).toEqual(before);
  expect(scratch.git('show', ':a')).toBe('staged');
  expect(await git.gitStashList()).toEqual([]);
});

test.each<[string, (scratch: Scratch) => void, lost: string]>([
  ['beside a file that is only announced', (scratch) => scratch.git('add', '--intent-to-add', 'own'), 'own'],
  [
    'in a folder that has taken the place of a file',
    (scratch) => (rmSync(join(scratch.root, 'name')), scratch.write('name/own', 'mine')),
    'name/own',
  ],
  [
    'in a file that has taken the place of a folder',
    (scratch) => (rmSync(join(scratch.root, 'folder'), { recursive: true }), scratch.write('folder', 'mine')),
    'folder',
  ],
])('a hard reset keeps what was written %s', async (_, write, lost) => {
  const scratch = scratchRepository();
  scratch.commit('base', { name: 'a', 'folder/file': 'b', changed: 'c' });
  scratch.write('.git/info/exclude', 'name/');
  scratch.write('own', 'mine');
  scratch.write('changed', 'mine');
  write(scratch);
  git = await core.gitOpen(scratch.root);

  const { discarded } = await git.gitReset('hard', 'HEAD');
  expect([scratch.read('name'), scratch.read('folder/file'), scratch.read('changed')]).toEqual(['a', 'b', 'c']);
  expect(await git.gitStashApply(discarded!)).toMatchObject({ ok: true });
  expect([scratch.read(lost), scratch.read('changed')]).toEqual(['mine', 'mine']);
});

test('a way back leads from one commit alone, and not over one that is made while git is on it', async () => {
  const scratch = scratchRepository();
  const base = scratch.commit('base', { a: 'base' });
  const from = scratch.commit('mine', { a: 'mine' });
  const git = await core.gitOpen(scratch.root);
  expect(await git.gitReset('keep', base, base)).toMatchObject({ ok: false });
  // Called with 1 once the files are changed, right before the branch is.
  const hook =
    '#!/bin/sh\n[ "$1" = 0 ] || [ -e ../made ] || { touch ../made; git commit -q --allow-empty -m agent; }\n';
  scratch.git('config', 'core.hooksPath', '.git/hooks');
  writeFileSync(join(scratch.root, '.git/hooks/post-index-change'), hook, { mode: 0o755 });
  expect(await git.gitReset('keep', base, from)).toMatchObject({ ok: false });
  expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['agent', 'mine', 'base']);
  expect(scratch.git('status', '--porcelain')).toBe('');
});

test('a plan drops no commit that was made after it', async () => {
  const scratch = scratchRepository();
  const base = scratch.commit('base');
  const planned = ['one', 'two'].map((name) => scratch.commit(name, { [name]: name }));
  const git = await core.gitOpen(scratch.root);
  const plan = `pick ${planned[1]} two\ndrop ${planned[0]} one\n`;
  const agent = scratch.commit('agent', { agent: 'agent' });
  expect(await git.gitRebaseInteractive(base, plan, planned[1])).toEqual({
    ok: false,
    error: 'The branch has moved since the plan was made.',
  });
  expect([scratch.git('rev-parse', 'HEAD'), scratch.git('status', '--porcelain')]).toEqual([agent, '']);
  scratch.git('reset', '--quiet', '--hard', planned[1]!);
  expect(await git.gitRebaseInteractive(base, plan, planned[1])).toMatchObject({ ok: true });
  expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['two', 'base']);
});

test('a hard reset in the middle of a merge keeps what was written, clashing files and others', async () => {
  const scratch = scratchRepository();
  history(scratch);
  expect(() => scratch.git('merge', 'topic')).toThrow();
  scratch.write('a', 'half settled');
  scratch.write('c', 'mine');
  git = await core.gitOpen(scratch.root);
  const { discarded } = await git.gitReset('hard', 'HEAD');
  expect([scratch.read('a'), scratch.read('c')]).toEqual(['main', 'base']);
  expect(await git.gitStashApply(discarded!)).toMatchObject({ ok: true });
  expect([scratch.read('a'), scratch.read('c')]).toEqual(['half settled', 'mine']);
});

test('a hard reset keeps what was written in the instant in which git wrote its index', async () => {
  const scratch = scratchRepository();
  scratch.commit('base', { a: 'base' });
  // Nothing but its text tells the file from the committed one.
  scratch.git('config', 'core.trustCTime', 'false');
  const instant = (name: string) => utimesSync(join(scratch.root, name), 1_700_000_000, 1_700_000_000);
  instant('a');
  scratch.git('update-index', '--refresh');
  scratch.write('a', 'mine');
  instant('a');
  instant('.git/index');
  git = await core.gitOpen(scratch.root);
  const { discarded } = await git.gitReset('hard', 'HEAD');
  expect(await git.gitStashApply(discarded!)).toMatchObject({ ok: true });
  expect(scratch.read('a')).toBe('mine');
});

test('where submodules follow a reset, it throws away nothing in them that no commit holds', async () => {
  const [scratch, library] = [scratchRepository(), scratchRepository()];
  const old = library.commit('old', { a: 'old', b: 'old' });
  scratch.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.root, 'sub');
  const sub = new Scratch(join(scratch.root, 'sub'));
  const before = scratch.commit('with a library');
  const newer = sub.commit('newer', { a: 'newer' });
  const after = scratch.commit('a newer library');
  scratch.git('config', 'submodule.recurse', 'true');
  git = await core.gitOpen(scratch.root);
  const stands = () => sub.git('rev-parse', 'HEAD');

  await git.gitReset('hard', before);
  expect(stands()).toBe(old);
  await git.gitReset('keep', after);
  expect(stands()).toBe(newer);
  sub.write('b', 'mine');
  expect(await git.gitReset('hard', before)).toMatchObject({ ok: true });
  expect([stands(), sub.read('b')]).toEqual([newer, 'mine']);
  expect(await git.gitReset('keep', after)).toMatchObject({ ok: true });
  expect(sub.read('b')).toBe('mine');
});

test('neither a hard reset nor a stash deletes a repository that has taken the place of a file', async () => {
  const scratch = scratchRepository();
  scratch.commit('base', { name: 'a' });
  rmSync(join(scratch.root, 'name'));
  const inner = scratchRepository(join(scratch.root, 'name'));
  const commit = inner.commit('inner', { file: 'mine' });
  git = await core.gitOpen(scratch.root);
  for (const act of [() => git.gitReset('hard', 'HEAD'), () => git.gitStash()])
    expect(await act()).toEqual(refused(/taken the place of/));
  expect(inner.git('rev-parse', 'HEAD')).toBe(commit);
});

test.each<[GitOperation, () => Promise<Outcome>]>([
  ['merge', () => git.gitMerge('topic')],
  ['rebase', () => git.gitRebase('topic')],
])('an aborted %s takes nothing along that was written meanwhile, unless told to', async (operation, act) => {
  const scratch = scratchRepository();
  history(scratch);
  git = await core.gitOpen(scratch.root);
  const before = scratch.everything();
  expect(await act()).toEqual(refused(/CONFLICT/));
  // One side taken whole is no work of anybody.
  for (const side of ['--ours', '--theirs']) {
    scratch.git('checkout', side, 'a');
    scratch.git('add', 'a');
    expect(await git.gitAbortOperation()).toMatchObject({ ok: true });
    expect(scratch.everything()).toEqual(before);
    expect(await act()).toEqual(refused(/CONFLICT/));
  }
  scratch.write('a', 'settled');
  scratch.git('add', 'a');
  expect(await git.gitAbortOperation()).toEqual(refused(/written meanwhile in a\./));
  scratch.write('by an agent', 'new');
  scratch.git('add', 'by an agent');
  expect(await git.gitAbortOperation()).toEqual(refused(/written meanwhile in a and 1 more\./));
  expect([scratch.read('by an agent'), (await git.gitStatus())!.operation]).toEqual(['new', operation]);
  expect(await git.gitAbortOperation(true)).toMatchObject({ ok: true });
  expect(scratch.everything()).toEqual(before);
});

test('an aborted rebase does not take along the conflicts that were settled on the way, unless told to', async () => {
  const scratch = scratchRepository();
  history(scratch);
  scratch.git('switch', '--quiet', 'topic');
  scratch.commit('again', { a: 'again' });
  scratch.commit('new', { b: 'new' });
  git = await core.gitOpen(scratch.root);
  expect(await git.gitRebase('main')).toEqual(refused(/CONFLICT/));
  scratch.write('a', 'settled');
  scratch.git('add', 'a');
  expect(await git.gitContinueOperation()).toMatchObject({ ok: true });
  expect((await git.gitStatus())!.conflicted).toHaveLength(1);
  expect(await git.gitAbortOperation()).toEqual(refused(/written meanwhile in "topic a"\./));
  expect(await git.gitAbortOperation(true)).toMatchObject({ ok: true });
  expect(scratch.git('log', '-1', '--format=%s')).toBe('new');
});

test('neither an abort nor a skip takes along what was written after a rebase stopped without a conflict', async () => {
  const scratch = scratchRepository();
  history(scratch);
  scratch.git('-c', 'sequence.editor=sed -i.old 1s/pick/edit/', 'rebase', '--quiet', '--interactive', 'main~2');
  git = await core.gitOpen(scratch.root);
  scratch.write('b', 'mine');
  for (const act of [() => git.gitAbortOperation(), () => git.gitRebaseSkip()])
    expect(await act()).toEqual(refused(/written meanwhile in b\./));
  expect(scratch.read('b')).toBe('mine');
  scratch.git('restore', 'b');
  expect(await git.gitAbortOperation()).toMatchObject({ ok: true });
});

test('the steps of a rebase are those that git would list, in its order', async () => {
  const scratch = scratchRepository();
  const at = (minute: number) => (process.env['GIT_COMMITTER_DATE'] = `2026-01-01T10:${10 + minute}:00Z`);
  scratch.commit('base');
  scratch.git('branch', 'side');
  for (let minute = 0; minute < 6; minute++) {
    at(minute);
    scratch.git('switch', '--quiet', minute % 2 ? 'side' : 'main');
    scratch.commit(`${minute}`, { [`${minute % 2}`]: `${minute}` });
  }
  scratch.git('switch', '--quiet', 'main');
  scratch.git('merge', '--quiet', '--no-edit', 'side');
  delete process.env['GIT_COMMITTER_DATE'];
  git = await core.gitOpen(scratch.root);
  const { steps } = await git.gitRebaseSteps('main~3');
  const list = join(scratchFolder(), 'list');
  expect(() =>
    scratch.git('-c', `sequence.editor=f() { cp "$1" '${list}'; false; }; f`, 'rebase', '-i', 'main~3'),
  ).toThrow();
  const listed = [...readFileSync(list, 'utf8').matchAll(/^pick \S+ (.*)$/gm)].map(([, subject]) => subject);
  expect(listed).toHaveLength(5);
  expect(steps.map(({ subject }) => subject)).toEqual(listed);
});

test('commits that are squashed stay the work of whoever made the first one on the branch itself', async () => {
  const scratch = scratchRepository();
  const author = () => scratch.git('log', '-1', '--format=%an <%ae> %aI');
  const base = scratch.commit('base', { a: 'base' });
  scratch.git('switch', '--quiet', '--create', 'side');
  scratch.git('commit', '--quiet', '--allow-empty', '--message', 'side', '--date', '2001-01-01T00:00:00Z');
  scratch.git('switch', '--quiet', 'main');
  scratch.write('a', 'theirs');
  const theirs = ['--author', 'Jörg Ø <j@example.test>', '--date', '2019-05-06T07:08:09+02:00'];
  scratch.git('commit', '--quiet', '--all', '--message', 'theirs', ...theirs);
  const first = author();
  scratch.git('merge', '--quiet', '--no-edit', 'side');
  scratch.commit('mine', { b: 'mine' });
  git = await core.gitOpen(scratch.root);
  expect(await git.gitSquash(base, 'both')).toMatchObject({ ok: true });
  expect([author(), scratch.git('log', '--format=%s')]).toEqual([first, 'both\nbase']);
});

test("a remote's branch is that one, though somebody has made a local one of its name", async () => {
  const scratch = new Scratch(join(scratchFolder(), 'project'));
  cpSync(template.root, scratch.root, { recursive: true });
  const remote = 'refs/remotes/origin/main';
  scratch.git('update-ref', remote, hashes.side);
  git = await core.gitOpen(scratch.root);
  const subject = () => scratch.git('log', '-1', '--format=%s');
  expect(await git.gitMerge(remote)).toMatchObject({ ok: true });
  expect(subject()).toBe("Merge remote-tracking branch 'origin/main'");
  scratch.git('reset', '--quiet', '--hard', 'HEAD^');

  scratch.git('branch', 'origin/main', hashes.base);
  expect((await git.gitLogGraph(1, remote))[0]!.refs).toEqual(['refs/remotes/origin/main', 'refs/heads/side']);
  expect(await git.gitCreateBranch('from-there', false, remote)).toMatchObject({ ok: true });
  expect(scratch.git('rev-parse', 'from-there')).toBe(hashes.side);
  expect(await git.gitMerge(remote)).toMatchObject({ ok: true });
  expect(subject()).toBe("Merge remote-tracking branch 'remotes/origin/main'");
  expect(await git.gitCheckout('refs/heads/origin/main')).toMatchObject({ ok: true });
  expect((await git.gitStatus())!.branch).toBe('origin/main');
});

test('the list of steps lies where nobody else writes, for git runs what is added to it', async () => {
  const scratch = scratchRepository();
  history(scratch);
  const privately = join(scratchFolder(), 'private');
  core.keepPrivatelyIn(privately);
  scratch.write('.git/hooks/pre-rebase', '#!/bin/sh\nprintf %s "$TARVIK_REBASE_TODO" > .git/list');
  chmodSync(join(scratch.root, '.git/hooks/pre-rebase'), 0o755);
  const opened = await core.gitOpen(scratch.root);
  const plan = `pick ${scratch.git('rev-parse', 'main')}\n`;
  expect(await opened.gitRebaseInteractive('main~1', plan)).toMatchObject({ ok: true });
  expect(scratch.read('.git/list').startsWith(`${privately}/`)).toBe(true);
  expect(readdirSync(privately)).toEqual([]);
});

test('a full disk of our own keeps nothing from being changed on that of the repository', async () => {
  const scratch = scratchRepository();
  const base = scratch.commit('base', { a: 'base' });
  scratch.commit('main', { a: 'main' });
  scratch.write('a', 'mine');
  git = await core.gitOpen(scratch.root);
  const places = scratchFolder();
  writeFileSync(join(places, 'full'), '');
  core.keepPrivatelyIn(join(places, 'full/private'));
  onTestFinished(() => core.keepPrivatelyIn(places));
  expect(await git.gitStage(['a'])).toMatchObject({ ok: true });
  const { discarded } = await git.gitReset('hard', base);
  expect(await git.gitStashApply(discarded!)).toEqual(refused(/CONFLICT/));
  expect(readdirSync(join(scratch.root, '.git')).filter((name) => name.endsWith('.lock'))).toEqual([]);
});
