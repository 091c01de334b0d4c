import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { core, type GitCheckout } from '../../core/core.ts';
import { refused, Scratch, scratchRepository } from '../../core/git/scratch-repository.ts';
import { MediaAddresses } from '../media/media-addresses.ts';
import { createTasks } from '../tasks/tasks.ts';
import { commit } from './commit.ts';
import { GitDocuments } from './documents.ts';
import { mediaDiff } from './media-diff.ts';

const done = expect.objectContaining({ ok: true });
let git: GitCheckout;
let documents: GitDocuments;
let scratch: Scratch;
let thrownAway: string[];
const addresses = new MediaAddresses(() => 'http://media');
const tasks = createTasks(() => core, { push: () => {} });
beforeAll(() => tasks.stream.pump());
afterAll(() => tasks.stream.stop());

beforeEach(async () => {
  scratch = scratchRepository();
  scratch.commit('first', { 'a.ts': 'one\n' });
  git = await core.gitOpen(scratch.root);
  thrownAway = [];
  documents = new GitDocuments(core, git, addresses, async (path) => {
    thrownAway.push(readFileSync(path, 'utf8'));
    rmSync(path);
  });
});

test('a diff has the right two sides, and none for a file outside', async () => {
  scratch.write('a.ts', 'two\n');
  scratch.git('add', 'a.ts');
  scratch.write('a.ts', 'three\n');
  scratch.write('new.ts', 'new\n');
  const sides = async (path: string, staged: boolean) => {
    const diff = await documents.diff(path, staged);
    return diff && [diff.original, diff.modified, diff.originalLabel, diff.modifiedLabel];
  };
  expect(await sides('a.ts', false)).toEqual(['two\n', 'three\n', 'Staged', 'Working tree']);
  expect(await sides('a.ts', true)).toEqual(['one\n', 'two\n', 'HEAD', 'Staged']);
  expect(await sides('new.ts', false)).toEqual(['', 'new\n', 'Untracked', 'Working tree']);
  scratch.git('rm', '--quiet', '--cached', '--force', 'a.ts');
  expect(await sides('a.ts', true)).toEqual(['one\n', '', 'HEAD', 'Staged']);

  writeFileSync(join(scratch.root, '../secret'), 'secret');
  symlinkSync('..', join(scratch.root, 'up'));
  symlinkSync('../secret', join(scratch.root, 'link'));
  for (const path of ['../secret', 'up/secret', join(scratch.root, '../secret')]) {
    expect(await documents.diff(path, false), path).toBeNull();
    expect(await documents.resolve(path, 'x'), path).toEqual(refused(/no file of this repository/));
  }
  expect(await sides('link', false)).toEqual(['', '../secret', 'Untracked', 'Working tree']);
  expect(readFileSync(join(scratch.root, '../secret'), 'utf8')).toBe('secret');

  // A name from before UTF-8 is one that no editor can write to.
  const old = (text: string) => writeFileSync(Buffer.from(`${scratch.root}/caf\xe9`, 'latin1'), text);
  old('one\n');
  expect(await sides('caf\udce9', false)).toEqual(['', 'one\n', 'Untracked', 'Working tree']);
  expect(await documents.diff('caf\udce9', false)).toMatchObject({ whole: true });
  const hash = scratch.commit('second', { 'a.ts': 'four\n' });
  old('two\n');
  scratch.git('add', '--all');
  expect(await sides('caf\udce9', true)).toEqual(['one\n', 'two\n', 'HEAD', 'Staged']);
  expect(await documents.commitFileDiff(hash, 'a.ts')).toMatchObject({
    original: 'one\n',
    modified: 'four\n',
    originalLabel: `${hash.slice(0, 7)}^`,
    modifiedLabel: hash.slice(0, 7),
  });
});

test('a submodule is shown as the commits it stands on', async () => {
  const library = scratchRepository();
  const first = library.commit('first');
  scratch.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.root, 'sub');
  scratch.commit('with a library');
  const second = new Scratch(join(scratch.root, 'sub')).commit('second');
  const sides = { original: `Subproject commit ${first}\n`, modified: `Subproject commit ${second}\n` };
  expect(await documents.diff('sub', false)).toMatchObject(sides);
  expect(await git.gitRollback([join(scratch.root, 'sub')])).toEqual(refused(/sub is a repository of its own/));
  const moved = scratch.commit('moved');
  expect(await documents.commitFileDiff(moved, 'sub')).toMatchObject(sides);
  scratch.write('sub/a', 'changed');
  expect(await git.gitRollback([join(scratch.root, 'sub')])).toEqual(refused(/what has changed inside it there/));
});

test('a conflict is shown whole, and settled only with text that loses nothing', async () => {
  const latin = (text: string) => Buffer.from(text, 'latin1');
  scratch.commit('base', { 'dir/gone': 'base\n', latin: latin('für\n') });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.commit('topic', { 'a.ts': 'topic\n', 'dir/gone': 'topic\n', latin: latin('führen\n') });
  scratch.git('switch', '--quiet', 'main');
  scratch.git('rm', '--quiet', 'dir/gone');
  scratch.commit('main', { 'a.ts': 'main\n', latin: latin('fühlen\n') });
  await git.gitMerge('topic');

  // Its changes cannot be taken one by one: in the index, the first would settle the file.
  const change = { original: 'main\n', modified: expect.stringContaining('<<<<<<<'), conflicted: true };
  for (const staged of [true, false]) expect(await documents.diff('a.ts', staged)).toMatchObject(change);
  expect(await documents.conflict('a.ts')).toMatchObject({
    base: 'one\n',
    ours: 'main\n',
    theirs: 'topic\n',
    merged: expect.stringContaining('<<<<<<<'),
    conflictKind: 'both modified',
  });
  expect(await documents.resolve('a.ts', 'both\n')).toMatchObject({ ok: true });
  rmSync(join(scratch.root, 'dir'), { recursive: true });
  expect(await documents.resolve('dir/gone', 'kept\n')).toMatchObject({ ok: true });
  expect([scratch.git('show', ':a.ts'), scratch.git('show', ':dir/gone')]).toEqual(['both', 'kept']);

  const { ours, merged } = (await documents.conflict('latin'))!;
  expect([ours, merged]).toEqual(['fühlen\n', expect.stringContaining('führen\n')]);
  expect(await documents.resolve('latin', 'Gefühl 🙂\n')).toEqual(refused(/has no “🙂”/));
  expect(await documents.resolve('latin', 'Gefühl\n')).toMatchObject({ ok: true });
  expect(readFileSync(join(scratch.root, 'latin'))).toEqual(latin('Gefühl\n'));
  expect((await git.gitStatus())!.conflicted).toEqual([]);
});

test('where one side deleted the file, an empty result is the deletion', async () => {
  scratch.commit('base', { emptied: 'x\n', removed: 'x\n', kept: 'x\n' });
  scratch.git('switch', '--quiet', '--create', 'topic');
  scratch.git('rm', '--quiet', 'emptied', 'removed', 'kept');
  scratch.commit('topic');
  scratch.git('switch', '--quiet', 'main');
  scratch.commit('main', { emptied: 'y\n', removed: 'y\n', kept: '' });
  await git.gitMerge('topic');
  rmSync(join(scratch.root, 'removed'));
  for (const path of ['emptied', 'removed', 'kept'])
    expect(await documents.resolve(path, '')).toMatchObject({ ok: true });
  expect(scratch.git('status', '--porcelain').split('\n')).toEqual(['D  emptied', 'D  removed']);
});

test('links, pictures and submodules in conflict are settled as a whole, and nothing behind a link is touched', async () => {
  const png = (name: string) => Buffer.from(`\x89PNG\0${name}`, 'latin1');
  const library = scratchRepository();
  const commits = ['base', 'ours', 'theirs'].map((name) => {
    // Neither side has the other's: of two in a row git would take the newer by itself.
    if (name === 'theirs') library.git('reset', '--quiet', '--hard', 'HEAD~1');
    const commit = library.commit(name);
    library.git('branch', name);
    return commit;
  });
  const sub = new Scratch(join(scratch.root, 'sub'));
  const version = (name: string, at: number) => {
    sub.git('checkout', '--quiet', commits[at]!);
    for (const link of ['link', 'other-link']) {
      rmSync(join(scratch.root, link), { force: true });
      symlinkSync(`../${name}`, join(scratch.root, link));
    }
    scratch.commit(name, { 'a.png': png(name), 'b.png': png(name), 'drawn.png': png(name), 'data.bin': png(name) });
  };
  scratch.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library.root, 'sub');
  version('base', 0);
  scratch.git('switch', '--quiet', '--create', 'topic');
  version('theirs', 2);
  scratch.git('switch', '--quiet', 'main');
  version('ours', 1);
  const outside = join(scratch.root, '../ours');
  writeFileSync(outside, 'not committed anywhere');
  await git.gitMerge('topic');
  scratch.write('drawn.png', png('both'));

  const shown = async (path: string) => (await documents.conflict(path))!.whole!;
  const take = async (path: string, side: 'ours' | 'theirs') => documents.takeSide(path, side, await shown(path));
  expect(await shown('link')).toMatchObject({ ours: { text: '../ours' }, theirs: { text: '../theirs' } });
  expect(await shown('sub')).toMatchObject({ ours: { text: commits[1] }, theirs: { text: commits[2] } });
  expect(await shown('data.bin')).toMatchObject({ theirs: { text: expect.stringMatching(/^Binary file, /) } });
  const { ours, theirs } = await shown('a.png');
  const address = (stage: number) => ({ kind: 'image', url: expect.stringContaining(`/a.png?rev=%3A${stage}&v=`) });
  expect([ours, theirs]).toEqual([address(2), address(3)]);
  expect(Buffer.from((await git.gitStoredFile(join(scratch.root, 'a.png'), ':3'))!)).toEqual(png('theirs'));

  expect(await documents.resolve('link', 'text')).toEqual(refused(/is no text/));
  const before = await shown('a.png');
  scratch.write('a.png', png('by an agent'));
  expect(await documents.takeSide('a.png', 'theirs', before)).toEqual(refused(/has changed meanwhile/));
  for (const path of ['link', 'a.png', 'sub', 'data.bin']) expect(await take(path, 'theirs'), path).toEqual(done);
  for (const path of ['other-link', 'b.png', 'drawn.png']) expect(await take(path, 'ours'), path).toEqual(done);
  expect(readFileSync(outside, 'utf8')).toBe('not committed anywhere');
  expect(thrownAway).toEqual([expect.stringContaining('by an agent')]);
  expect(scratch.git('diff')).toBe('');
  expect(scratch.git('diff', '--name-only', 'topic').split('\n')).toEqual(['b.png', 'drawn.png', 'other-link']);
  expect(scratch.git('diff', '--cached', '--name-only').split('\n')).not.toContain('other-link');
  expect(readFileSync(join(scratch.root, 'drawn.png'))).toEqual(png('both'));
});

test('what is no text is taken as a whole', async () => {
  const bytes = (last: number) => Buffer.from([0x89, 0, 10, 0xff, last]);
  scratch.commit('data', { data: bytes(1) });
  scratch.write('data', bytes(2));
  const diff = (await documents.diff('data', false))!;
  expect(diff).toMatchObject({ whole: true, original: expect.stringMatching(/^Binary file, 5 bytes, /) });
  expect(diff.modified).not.toBe(diff.original);
  expect((await documents.diff('a.ts', false))!.whole).toBeUndefined();

  // Also where git holds both sides of it.
  symlinkSync('a.ts', join(scratch.root, 'link'));
  scratch.commit('with a link');
  rmSync(join(scratch.root, 'link'));
  symlinkSync('elsewhere', join(scratch.root, 'link'));
  scratch.git('add', 'link');
  expect(await documents.diff('link', true)).toMatchObject({ whole: true, original: 'a.ts', modified: 'elsewhere' });
});

test('a commit runs in its console, one at a time, and answers what its hooks said', async () => {
  const run = (message: string, amend = false) => commit(core, git, tasks.stream, message, { amend });
  const hook = join(scratch.root, '.git/hooks/pre-commit');
  mkdirSync(join(scratch.root, '.git/hooks'), { recursive: true });
  expect(await run('nothing')).toEqual(refused(/nothing to commit/));
  scratch.write('a.ts', 'two\n');
  scratch.git('add', 'a.ts');

  writeFileSync(hook, `#!/bin/sh\nprintf '\\033[31mno\\033[0m\\rnot yet\\n' >&2\nexit 1\n`);
  chmodSync(hook, 0o755);
  expect(await run('refused')).toEqual({ ok: false, error: 'no\nnot yet' });
  writeFileSync(hook, '#!/bin/sh\necho checking\nwhile [ ! -e go ]; do sleep 0.02; done\n');
  const hookRuns = (after: number) =>
    tasks.logs.waitForLine('tarvik:run', { count: 1, filter: 'checking', after }, 60_000);
  const first = run('-m "quotes" $(and more)');
  expect(await run('second')).toEqual({ ok: false, error: 'A commit is already running.' });
  await hookRuns(0);
  scratch.write('go', '');
  expect(await first).toMatchObject({ ok: true, output: expect.stringMatching(/^checking\n[^]*1 file changed/) });
  // Somebody commits in the very instant after.
  const after = join(scratch.root, '.git/hooks/post-commit');
  const quick = 'git commit-tree -p HEAD -m "by an agent" HEAD^{tree}';
  writeFileSync(after, `#!/bin/sh\necho "[lint abcdef0] done"\ngit update-ref HEAD $(${quick})\n`);
  chmodSync(after, 0o755);
  const [mine, start] = ['main@{1}', 'main@{2}'];
  const hash = (ref: string) => scratch.git('rev-parse', ref);
  expect(await run('amended', true)).toMatchObject({ made: hash(mine), before: hash(start) });
  rmSync(after);
  scratch.git('reset', '--quiet', '--soft', mine);
  expect(scratch.git('log', '--format=%s').split('\n')).toEqual(['amended', 'first']);

  rmSync(join(scratch.root, 'go'));
  const { last } = tasks.logs.tail('tarvik:run', { count: 0 });
  const stopped = run('stopped', true);
  await hookRuns(last);
  tasks.stream.cancel('tarvik:commit');
  expect(await stopped).toEqual(refused(/^The commit was stopped\./));
  expect(scratch.git('log', '-1', '--format=%s')).toBe('amended');
});

test('a commit is amended only while it is the newest', async () => {
  const amend = (seen: string) => commit(core, git, tasks.stream, 'mine', { amend: true, amended: seen });
  const seen = scratch.git('rev-parse', 'HEAD');
  const agent = scratch.commit('by an agent', { 'b.ts': 'b' });
  expect(await amend(seen)).toEqual(refused(/^Somebody has committed since/));
  expect(scratch.git('rev-parse', 'HEAD')).toBe(agent);
  expect(await amend(agent)).toMatchObject({ ok: true });
});

test('a commit goes to the branch that was shown, with no more than was shown', async () => {
  const run = (branch: string, staged: string[]) => commit(core, git, tasks.stream, 'mine', { branch, staged });
  scratch.git('mv', 'a.ts', 'moved.ts');
  scratch.git('switch', '--quiet', '--create', 'prod');
  const [main] = scratch.git('branch', '--format=%(refname:short)').split('\n');
  const head = scratch.git('rev-parse', 'HEAD');
  expect(await run(main!, ['moved.ts', 'a.ts'])).toEqual(refused(/^By now prod is checked out, and not main/));
  scratch.write('theirs.ts', 'theirs');
  scratch.git('add', 'theirs.ts');
  expect(await run('prod', ['moved.ts', 'a.ts'])).toEqual(refused(/^theirs\.ts has been staged meanwhile/));
  expect(scratch.git('rev-parse', 'HEAD')).toBe(head);
  scratch.git('reset', '--quiet', 'theirs.ts');
  expect(await run('prod', ['moved.ts', 'a.ts'])).not.toHaveProperty('elsewhere');
  // An agent switches while a hook runs.
  scratch.write('.git/hooks/pre-commit', '#!/bin/sh\ngit switch --quiet --create theirs\n');
  chmodSync(join(scratch.root, '.git/hooks/pre-commit'), 0o755);
  scratch.git('add', 'theirs.ts');
  expect(await run('prod', ['theirs.ts'])).toMatchObject({ ok: true, elsewhere: 'theirs' });
  // A hook puts a stamp into each commit.
  rmSync(join(scratch.root, '.git/hooks/pre-commit'));
  const amend = 'STAMPED=1 git commit --quiet --amend --allow-empty --message stamped';
  scratch.write('.git/hooks/post-commit', `#!/bin/sh\n[ "$STAMPED" ] || ${amend}\n`);
  chmodSync(join(scratch.root, '.git/hooks/post-commit'), 0o755);
  scratch.write('a.ts', 'stamped');
  scratch.git('add', 'a.ts');
  const stamped = await run('theirs', ['a.ts']);
  expect(stamped).not.toHaveProperty('elsewhere');
  expect(scratch.git('log', '-1', '--format=%s %H %P')).toBe(
    `stamped ${stamped.ok && stamped.made} ${stamped.ok && stamped.before}`,
  );
});

test('a commit tells what others have staged and unstaged while its hooks ran', async () => {
  const run = (staged: string[], amend = false) => commit(core, git, tasks.stream, 'mine', { amend, staged });
  const meanwhile = (script: string) => {
    scratch.write('.git/hooks/pre-commit', `#!/bin/sh\n${script}\n`);
    chmodSync(join(scratch.root, '.git/hooks/pre-commit'), 0o755);
  };
  const stageMine = (text: string) => {
    scratch.write('a.ts', text);
    scratch.git('add', 'a.ts');
  };
  meanwhile('git add a.ts');
  stageMine('mine');
  const plain = await run(['a.ts']);
  expect([plain.ok, 'lacks' in plain, 'along' in plain]).toEqual([true, false, false]);
  // A formatter lays a file out as it was before.
  meanwhile('echo mine | tr -d "\\n" > a.ts; git add a.ts');
  stageMine('mine ');
  scratch.write('b.ts', 'b');
  scratch.git('add', 'b.ts');
  expect(await run(['a.ts', 'b.ts'])).not.toHaveProperty('lacks');
  meanwhile('git reset --quiet a.ts');
  stageMine('late');
  scratch.write('b.ts', 'b2');
  scratch.git('add', 'b.ts');
  expect(await run(['a.ts', 'b.ts'])).toMatchObject({ ok: true, lacks: ['a.ts'] });
  meanwhile('echo theirs > theirs.ts; git add theirs.ts');
  stageMine('more');
  const byHook = await run(['a.ts'], true);
  expect(byHook).toMatchObject({ ok: true, along: ['theirs.ts'] });
  expect(byHook).not.toHaveProperty('uncalled');
  // Tests in a hook take their time, and an agent goes on. A formatter stages what it has changed, and no more.
  const format = 'echo formatted > a.ts; git -c submodule.recurse=false add -- "$PWD/a.ts"';
  meanwhile(`git status; ${format}; touch .git/waits; while [ ! -e .git/go ]; do sleep 0.05; done`);
  stageMine('slow');
  const slow = run(['a.ts']);
  await expect.poll(() => existsSync(join(scratch.root, '.git/waits'))).toBe(true);
  scratch.write('agent.ts', 'theirs');
  scratch.git('add', 'agent.ts');
  scratch.write('.git/go', '');
  expect(await slow).toMatchObject({ ok: true, along: ['agent.ts'], uncalled: true });
  meanwhile('git reset --quiet');
  stageMine('most');
  // The page names each file twice, for it may have been moved.
  expect(await run(['a.ts', 'a.ts'])).toMatchObject({ ok: true, lacks: ['a.ts'] });
});

test('a commit that ends a merge overlooks nothing unasked', async () => {
  scratch.git('branch', 'topic');
  scratch.commit('ours', { 'a.ts': 'ours' });
  scratch.git('switch', '--quiet', 'topic');
  scratch.commit('theirs', { 'a.ts': 'theirs' });
  expect(await git.gitMerge('main')).toMatchObject({ ok: false });
  scratch.git('add', 'a.ts');
  const first = (await commit(core, git, tasks.stream, 'merged')) as { error: string };
  expect(first).toEqual(refused(/^this would commit conflict markers in a\.ts/));
  expect(await commit(core, git, tasks.stream, 'merged', { accepted: first.error })).toMatchObject({ ok: true });
});

test('a changed picture has the addresses of both its versions', async () => {
  const diff = async (path: string, source: string) => {
    const change = await mediaDiff(core, git, addresses, path, source);
    return (
      change && [change.before, change.after].map((side) => side && [side.label, side.url.replace(/v=[\da-f.]+$/, 'v')])
    );
  };
  const file = addresses.of(join(scratch.root, 'a.png'));
  const commit = scratch.commit('picture', { 'a.png': 'one' });
  scratch.write('a.png', 'two');
  expect(await diff('a.png', 'work')).toEqual([
    ['Staged', `${file}?rev=&v`],
    ['Working tree', `${file}?v`],
  ]);
  const short = commit.slice(0, 7);
  expect(await diff('a.png', commit)).toEqual([null, [short, `${file}?rev=${commit}&v`]]);
  expect(await diff('a.png', 'HEAD')).toEqual([null, ['HEAD', `${file}?rev=HEAD&v`]]);
  rmSync(join(scratch.root, 'a.png'));
  expect(await diff('a.png', 'work')).toEqual([['Staged', `${file}?rev=&v`], null]);
  for (const [path, source] of [
    ['a.png', 'HEAD^'],
    ['a.png', 'main'],
    ['a.png', '012345'],
    ['../a.png', 'work'],
    ['a.ts', 'work'],
  ] as const)
    expect(await diff(path, source), `${path} ${source}`).toBeNull();
});
