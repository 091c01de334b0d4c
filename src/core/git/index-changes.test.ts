import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test } from 'vitest';
import type { GitChange } from '../../shared/git.ts';
import { core, type GitCheckout } from '../core.ts';
import { refused, Scratch, scratchFolder, scratchRepository } from './scratch-repository.ts';

let git: GitCheckout;
let scratch: Scratch;
const remove = (path: string) => rmSync(join(scratch.root, path), { recursive: true });
const status = () => scratch.git('status', '--porcelain', '--untracked-files=all').split('\n');

beforeEach(async () => {
  scratch = scratchRepository();
  scratch.commit('first', { a: 'a\n', 'dir/b': 'b\n', gone: 'gone\n', old: 'a long line\n'.repeat(9) });
  git = await core.gitOpen(scratch.root);
});

describe('staging', () => {
  test('takes plain names, deletions and new files, and leaves out what has vanished', async () => {
    const odd = ['*', ':(top)x', '-x', 'line\nbreak', '"quoted"', 'ü'];
    for (const name of odd) scratch.write(name, 'new');
    scratch.write('a', 'changed');
    remove('gone');
    expect(await git.gitStage([...odd, 'gone', 'vanished', join(scratch.root, 'dir/b')])).toMatchObject({ ok: true });
    expect((await git.gitStatus())!.staged.map(({ path }) => path).sort()).toEqual([...odd, 'gone'].sort());
    expect(status()).toContain(' M a');

    expect(await git.gitUnstage(['*'])).toMatchObject({ ok: true });
    expect((await git.gitStatus())!.staged).toHaveLength(odd.length);
  });

  test('takes back names that mean more to git', async () => {
    const odd = [':a', ':(top)a', '*'];
    scratch.commit('odd', Object.fromEntries(odd.map((name) => [name, 'first'])));
    for (const name of odd) scratch.write(name, 'changed');
    const changed = odd.map((name) => ` M ${name}`).sort();
    await git.gitStage(odd);
    expect(await git.gitUnstage(odd)).toMatchObject({ ok: true });
    expect(status().sort()).toEqual(changed);
    expect(await git.gitRollback(odd.map((name) => join(scratch.root, name)))).toMatchObject({ ok: true });
    expect(status()).toEqual(['']);
  });

  test('takes names that are no text, and tells them apart', async () => {
    const name = (...bytes: number[]) => Buffer.from([...Buffer.from(`${scratch.root}/f`), ...bytes]);
    for (const byte of [0xfc, 0xfd]) writeFileSync(name(byte, 0x72), 'first');
    scratch.git('add', '--all');
    scratch.git('commit', '--quiet', '--message', 'latin');
    for (const byte of [0xfc, 0xfd]) writeFileSync(name(byte, 0x72), 'changed');
    const [first] = (await git.gitStatus())!.unstaged;
    // As it comes back from a page.
    const { path, absolutePath } = JSON.parse(JSON.stringify(first)) as GitChange;
    await git.gitStage([path]);
    expect(status()).toEqual(['M  "f\\374r"', ' M "f\\375r"']);
    await git.gitUnstage([path]);
    expect(status()).toEqual([' M "f\\374r"', ' M "f\\375r"']);
    expect(await git.gitRollback([absolutePath])).toMatchObject({ ok: true });
    expect(status()).toEqual([' M "f\\375r"']);
    writeFileSync(name(0xfc, 0x72), 'changed');
    expect(await git.gitDiscard([path])).toMatchObject({ ok: true });
    expect(readFileSync(name(0xfc, 0x72), 'utf8')).toBe('first');
  });

  test('refuses what lies outside, and an empty list is not everything', async () => {
    scratch.write('a', 'changed');
    await git.gitStage(['a']);
    const before = status();
    for (const paths of [['../a'], ['/etc/passwd'], ['dir/../..'], ['.'], [''], [], ['a\0b'], 'a', [1]])
      for (const operation of [git.gitStage, git.gitUnstage, git.gitDiscard, git.gitRollback])
        expect(await operation(paths as string[]), JSON.stringify(paths)).toMatchObject({ ok: false });
    expect(status()).toEqual(before);
  });

  test('many files at once, two requests at once, and a lock of somebody else', async () => {
    const names = Array.from({ length: 30_000 }, (_, index) => `many/with-a-rather-long-name-${index}`);
    mkdirSync(join(scratch.root, 'many'));
    for (const name of names) writeFileSync(join(scratch.root, name), '');
    expect(await git.gitStage(names)).toMatchObject({ ok: true });
    const halves = [names.slice(0, 15_000), names.slice(15_000)];
    expect(await Promise.all(halves.map((half) => git.gitUnstage(half)))).toMatchObject([{ ok: true }, { ok: true }]);
    expect((await git.gitStatus())!.staged).toEqual([]);

    scratch.write('.git/index.lock', '');
    scratch.write('a', 'changed');
    expect(await git.gitStage(['a'])).toEqual(refused(/index\.lock': File exists/));
    expect(await git.gitStageContent('a', 'x', 'a\n')).toEqual(refused(/index\.lock': File exists/));
    expect(existsSync(join(scratch.root, '.git/index.lock'))).toBe(true);
    expect(await git.gitStatus()).toMatchObject({ staged: [] });

    // Most hold it for a moment only.
    for (const stage of [() => git.gitStage(['a']), () => git.gitStageContent('a', 'x', 'changed')]) {
      scratch.write('.git/index.lock', '');
      const staged = stage();
      setTimeout(() => rmSync(join(scratch.root, '.git/index.lock')), 100);
      expect(await staged).toMatchObject({ ok: true });
    }
  });

  test('works before the first commit', async () => {
    scratch = scratchRepository();
    scratch.write('a', 'new');
    git = await core.gitOpen(scratch.root);
    await git.gitStage(['a']);
    expect(status()).toEqual(['A  a']);
    await git.gitUnstage(['a']);
    expect(status()).toEqual(['?? a']);
    expect(await git.gitStageContent('a', 'half', null)).toEqual({ ok: true, output: '' });
    expect(await git.gitRollback([join(scratch.root, 'a')])).toMatchObject({ ok: true });
    expect(status()).toEqual(['?? a']);
  });
});

test('a rename is taken back whole when only its new name is given', async () => {
  scratch.git('mv', 'old', 'new');
  await git.gitUnstage(['new']);
  expect(status()).toEqual([' D old', '?? new']);
  scratch.git('add', '--all');
  await git.gitRollback([join(scratch.root, 'new')]);
  expect(status()).toEqual(['?? new']);
});

describe('rolling back', () => {
  test('brings back the commit and keeps what no commit holds', async () => {
    scratch.write('a', 'staged');
    scratch.write('added', 'mine');
    remove('gone');
    scratch.git('add', '--all');
    scratch.write('a', 'changed again');
    const paths = ['a', 'added', 'gone'].map((name) => join(scratch.root, name));
    expect(await git.gitRollback(paths)).toMatchObject({ ok: true });
    expect(status()).toEqual(['?? added']);
    expect([scratch.read('a'), scratch.read('added'), scratch.read('gone')]).toEqual(['a\n', 'mine', 'gone\n']);
  });

  test('is taken back to the byte, unless somebody wrote into one of the files since', async () => {
    const picture = Buffer.from([0x89, 0, 10, 13, 0xff]);
    const name = 'a "strange"\nname';
    scratch.commit('more', { [name]: 'x', link: 'x' });
    scratch.write('a', picture);
    scratch.write(name, 'mine');
    chmodSync(join(scratch.root, name), 0o755);
    for (const gone of ['gone', 'link']) remove(gone);
    symlinkSync('a', join(scratch.root, 'link'));
    const before = status();
    const paths = ['a', name, 'gone', 'link'].map((one) => join(scratch.root, one));
    const outcome = await git.gitRollback(paths);
    if (!outcome.ok) throw new Error(outcome.error);
    expect(status()).toEqual(['']);
    scratch.write('a', 'by an agent');
    expect(await git.gitPutBack(outcome.replaced)).toEqual(refused(/^a was changed since\. Nothing was written\./));
    expect(existsSync(join(scratch.root, 'gone'))).toBe(true);
    // A commit of other files changes nothing about it.
    scratch.write('a', 'a\n');
    scratch.commit('by an agent', { other: 'x' });
    expect(await git.gitPutBack(outcome.replaced)).toEqual({ ok: true });
    expect(status()).toEqual(before);
    expect(readFileSync(join(scratch.root, 'a'))).toEqual(picture);
  });

  test('is not taken back through a link that somebody has put in the place of a folder', async () => {
    scratch.commit('more', { 'folder/hook': 'x' });
    scratch.write('folder/hook', 'mine');
    const outcome = await git.gitRollback([join(scratch.root, 'folder/hook')]);
    if (!outcome.ok) throw new Error(outcome.error);
    remove('folder');
    scratch.write('.git/hooks/hook', 'x');
    symlinkSync('.git/hooks', join(scratch.root, 'folder'));
    expect(await git.gitPutBack(outcome.replaced)).toEqual(refused(/Nothing was written\./));
    expect(scratch.read('.git/hooks/hook')).toBe('x');
  });

  test.each([
    ['a folder took the name of the file', 'a', 'a/mine'],
    ['a file took the name of the folder', 'dir/b', 'dir'],
  ])('refuses when %s', async (_, lost, mine) => {
    remove(lost.split('/')[0]!);
    scratch.write(mine, 'mine');
    expect(await git.gitRollback([join(scratch.root, lost)])).toEqual(refused(/taken the place/));
    expect(await git.gitDiscard([lost])).toMatchObject({ ok: false });
    expect(scratch.read(mine)).toBe('mine');
  });

  test('refuses when a link took the name of the folder', async () => {
    remove('dir');
    symlinkSync('/elsewhere', join(scratch.root, 'dir'));
    expect(await git.gitRollback([join(scratch.root, 'dir/b')])).toEqual(refused(/taken the place of dir\./));
    expect(readlinkSync(join(scratch.root, 'dir'))).toBe('/elsewhere');
  });
});

describe('staging one change', () => {
  test('writes exactly the text, keeps the mode, and can be taken back', async () => {
    scratch.git('config', 'core.autocrlf', 'true');
    chmodSync(join(scratch.root, 'a'), 0o755);
    scratch.git('add', 'a');
    expect(await git.gitStageContent('a', 'one\r\ntwo', 'a\n')).toMatchObject({ ok: true });
    expect(await git.gitShowFile('a', '')).toEqual({ text: 'one\r\ntwo' });
    expect(scratch.git('ls-files', '--stage', 'a')).toMatch(/^100755/);
    expect(await git.gitStageContent('a', 'a\n', 'one\r\ntwo')).toMatchObject({ ok: true });
    expect(scratch.read('a')).toBe('a\n');
  });

  test('writes a text as the file is written', async () => {
    const versions = ['Gruß\n', 'Gruß\nfür\n', 'für\n', 'plain\n', 'Gruß\n'];
    const written = (text: string, encoding: BufferEncoding) => Buffer.from(text, encoding);
    for (const encoding of ['latin1', 'utf16le'] as const) {
      const mark = encoding === 'latin1' ? '' : '\ufeff';
      scratch.commit(encoding, { letter: written(mark + versions[0]!, encoding) });
      for (const [at, text] of versions.slice(1).entries()) {
        scratch.write('letter', written(mark + text, encoding));
        const shown = await git.gitShowFile('letter', '');
        expect(shown).toEqual({ text: mark + versions[at]! });
        expect(await git.gitStageContent('letter', mark + text, shown!.text)).toMatchObject({ ok: true });
        expect(status(), `${encoding} ${text}`).toEqual(text === versions[0] ? [''] : ['M  letter']);
      }
    }
    scratch.commit('latin', { letter: written('Gruß\n', 'latin1') });
    expect(await git.gitStageContent('letter', 'Gruß 🙂\n', 'Gruß\n')).toEqual(
      refused(/has no “🙂”. Nothing was staged/),
    );
  });

  test('refuses when the index holds anything else, and changes nothing', async () => {
    scratch.write('picture', Buffer.from([0x66, 0, 0xfc, 0x72]));
    symlinkSync('a', join(scratch.root, 'link'));
    scratch.git('add', 'picture', 'link');
    const shown = async (path: string) => (await git.gitShowFile(path, ''))!.text;
    const before = scratch.git('ls-files', '--stage');
    for (const [path, expected] of [
      ['a', 'an older text'],
      ['a', null],
      ['new', ''],
      ['picture', await shown('picture')],
      ['link', await shown('link')],
    ] as const)
      expect(await git.gitStageContent(path, 'x', expected), path).toEqual(refused(/Nothing was staged/));
    expect(scratch.git('ls-files', '--stage')).toBe(before);
    expect(existsSync(join(scratch.root, '.git/index.lock'))).toBe(false);
  });
});

test('a lock that says that its owner has ended goes when the repository is opened, and no other', async () => {
  let mine = () => 'living';
  onTestFinished(() => void (mine = () => 'living'));
  core.gitNameLocks({ mine: () => mine(), hasEnded: (name) => name === 'ended' });
  for (const [text, stays] of [
    ['Tarvik ended\n', false],
    ['Tarvik living\n', true],
    ['Tarvik end', true],
    ['ended\n', true],
    ['', true],
  ] as const) {
    scratch = scratchRepository();
    scratch.write('.git/index.lock', text);
    await core.gitOpen(scratch.root);
    expect(existsSync(join(scratch.root, '.git/index.lock')), text).toBe(stays);
  }
  // A full disk takes no name.
  rmSync(join(scratch.root, '.git/index.lock'));
  mine = () => {
    throw new Error('ENOSPC: no space left on device, write');
  };
  git = await core.gitOpen(scratch.root);
  expect(await git.gitStageContent('a', 'x', null)).toEqual(refused(/no space left/));
  expect(existsSync(join(scratch.root, '.git/index.lock'))).toBe(false);
});

test('a stash takes new files along, comes back as it was, and never answers for an older one', async () => {
  scratch.write('a', 'mine');
  scratch.write('new', 'mine');
  scratch.write('dir/b', 'staged');
  scratch.git('add', 'dir/b');
  expect(await git.gitStash('before lunch')).toMatchObject({ ok: true });
  expect(status()).toEqual(['']);
  expect((await git.gitStashList()).map(({ message }) => message)).toEqual([expect.stringContaining('before lunch')]);
  expect(await git.gitStash()).toEqual({ ok: false, error: 'No local changes to save' });

  scratch.write('a', 'in the way');
  expect(await git.gitStashPop()).toEqual(refused(/would be overwritten/));
  expect(await git.gitStashList()).toHaveLength(1);
  scratch.git('checkout', 'a');
  remove('new');
  expect(await git.gitStashPop()).toMatchObject({ ok: true });
  expect([scratch.read('a'), scratch.read('new')]).toEqual(['mine', 'mine']);
  expect(status()).toEqual([' M a', 'M  dir/b', '?? new']);
  expect(await git.gitStashList()).toEqual([]);

  // The index has moved on: what was staged comes back, but no longer staged.
  await git.gitStash();
  scratch.commit('meanwhile', { 'dir/b': 'b\nand more\n' });
  scratch.git('reset', '--quiet', '--soft', 'HEAD^');
  expect(await git.gitStashPop()).toMatchObject({ ok: false });
  expect(await git.gitStashList()).toHaveLength(1);
});

test('the index comes back as it was, chosen lines, renames and conflicts with it, unless somebody changed it since', async () => {
  scratch.write('a', 'a\nstaged\nnot staged\n');
  await git.gitStageContent('a', 'a\nstaged\n', 'a\n');
  scratch.git('mv', 'old', 'new');
  const chosen = scratch.git('ls-files', '--stage');

  const back = async (change: () => Promise<unknown>, paths: string[]) => {
    const before = await git.gitIndexEntries(paths);
    await change();
    const after = await git.gitIndexEntries(before.map(({ path }) => path));
    expect(scratch.git('ls-files', '--stage')).not.toBe(chosen);
    return () => git.gitRestoreEntries(after, before);
  };
  for (const change of [() => git.gitStage(['a']), () => git.gitUnstage(['a', 'new'])])
    // A status that was just read knows the index already, until somebody changes it.
    for (const status of [async () => {}, git.gitStatus]) {
      await status();
      const undo = await back(change, ['a', 'new']);
      expect(await undo()).toMatchObject({ ok: true });
      expect(scratch.git('ls-files', '--stage')).toBe(chosen);
    }
  const late = await back(() => git.gitUnstage(['a']), ['a']);
  scratch.git('add', 'a');
  expect(await late()).toEqual(refused(/a has changed in the index meanwhile/));

  scratch.git('reset', '--hard', '--quiet');
  scratch.git('checkout', '--quiet', '-b', 'side');
  scratch.commit('theirs', { a: 'theirs\n' });
  scratch.git('checkout', '--quiet', 'main');
  scratch.commit('ours', { a: 'ours\n' });
  await git.gitMerge('side');
  const clash = scratch.git('ls-files', '--stage', 'a');
  const undo = await back(() => git.gitStage(['a']), ['a']);
  expect(await undo()).toMatchObject({ ok: true });
  expect(scratch.git('ls-files', '--stage', 'a')).toBe(clash);
});

test('what passes through a filter is compared as it lies on disk, and one change of it stays masked in the index', async () => {
  const own = join(scratchFolder(), 'gitconfig');
  writeFileSync(own, '[filter "mask"]\n\tclean = sed s/hunter2/MASKED/\n\tsmudge = sed s/MASKED/hunter2/\n');
  process.env['GIT_CONFIG_GLOBAL'] = own;
  onTestFinished(() => void (process.env['GIT_CONFIG_GLOBAL'] = '/dev/null'));
  scratch.commit('secret', { '.gitattributes': 'secret filter=mask\n', secret: 'password hunter2\none\ntwo\n' });
  const held = () => scratch.git('show', ':secret');
  expect(held()).toBe('password MASKED\none\ntwo');
  scratch.write('secret', 'password hunter2\nONE\nTWO\n');
  const before = { text: 'password hunter2\none\ntwo\n' };
  expect([await git.gitShowFile('secret', ''), await git.gitShowFile('secret', 'HEAD')]).toEqual([before, before]);
  const bytes = await git.gitStoredFile(join(scratch.root, 'secret'), 'HEAD');
  expect(Buffer.from(bytes!).toString()).toBe(before.text);
  expect(await git.gitStageContent('secret', 'password hunter2\nONE\ntwo\n', before.text)).toMatchObject({ ok: true });
  expect(held()).toBe('password MASKED\nONE\ntwo');

  // Named by the repository alone, it waits for somebody's consent: nothing goes past it.
  process.env['GIT_CONFIG_GLOBAL'] = '/dev/null';
  scratch.git('config', 'filter.mask.clean', 'sed s/hunter2/MASKED/');
  expect(await git.gitShowFile('secret', '')).toEqual({ text: 'password MASKED\nONE\ntwo\n', whole: true });
  expect(await git.gitStageContent('secret', 'password hunter2\n', 'x')).toEqual(refused(/not allowed to run/));
});

test('the name that git writes into a file is no change of it', async () => {
  scratch.commit('first', { '.gitattributes': 'a ident\n', a: '$Id$\none\ntwo\n' });
  remove('a');
  scratch.git('checkout', 'a');
  const [id] = scratch.read('a').split('\n');
  expect(id).toMatch(/^\$Id: \w+/);
  // The name stays that of the first version until the file is checked out again.
  scratch.commit('second', { a: `${id}\nONE\ntwo\n` });
  scratch.write('a', `${id}\nONE\nTWO\n`);
  const before = { text: `${id}\nONE\ntwo\n` };
  expect([await git.gitShowFile('a', ''), await git.gitShowFile('a', 'HEAD')]).toEqual([before, before]);
  expect(await git.gitStageContent('a', `${id}\nONE\nTWO\n`, before.text)).toMatchObject({ ok: true });
  expect([status(), scratch.git('show', ':a')]).toEqual([['M  a'], '$Id$\nONE\nTWO']);
});

test('a new file is staged, unstaged and taken back where the names of objects are longer', async () => {
  const long = new Scratch(scratchFolder());
  long.git('init', '--quiet', '--object-format=sha256');
  const other = await core.gitOpen(long.root);
  long.commit('first', { a: 'a' });
  long.write('new', 'new');
  const before = await other.gitIndexEntries(['new']);
  expect(await other.gitStage(['new'])).toMatchObject({ ok: true });
  const after = await other.gitIndexEntries(['new']);
  expect(await other.gitRestoreEntries(after, before)).toMatchObject({ ok: true });
  await other.gitStage(['new']);
  expect(await other.gitUnstage(['new'])).toMatchObject({ ok: true });
  expect(long.git('status', '--short')).toBe('?? new');
});
