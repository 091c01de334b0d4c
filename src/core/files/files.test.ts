import { execFileSync, spawn } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  lchownSync,
  linkSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { core } from '../core.ts';
import { files } from './files.ts';

let base: string;
let root: string;
const at = (path: string) => join(root, path);
const read = (path: string) => readFileSync(at(path), 'utf8');

beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'files-')));
  root = join(base, 'project');
  mkdirSync(at('folder'), { recursive: true });
  writeFileSync(at('notes.txt'), 'notes');
  writeFileSync(join(base, 'outside.txt'), 'outside');
  files.setRoots([root]);
});

test('only what really lies in the open folder is allowed', () => {
  symlinkSync(base, at('out'));
  symlinkSync(join(base, 'not yet'), at('dangling'));
  symlinkSync(at('folder'), join(base, 'in'));
  symlinkSync('loop', at('loop'));
  const cases: Record<string, boolean> = {
    [root]: true,
    [at('not/yet/there')]: true,
    [`${root}/folder/../notes.txt`]: true,
    [`${base}/in/new.txt`]: true,
    [`${root}-2/notes.txt`]: false,
    [at('out/outside.txt')]: false,
    [at('out/new.txt')]: false,
    [at('dangling')]: false,
    [at('loop/x')]: false,
    [`${root}/out/../etc`]: false,
    [`${root}/missing/../../outside.txt`]: false,
    'notes.txt': false,
  };
  for (const [path, allowed] of Object.entries(cases)) expect([path, files.isAllowed(path)]).toEqual([path, allowed]);
  files.setRoots([]);
  expect(files.isAllowed(root)).toBe(false);
});

test('text comes back byte for byte, whatever its encoding; what is no text is never written', async () => {
  const strayed = Buffer.concat([Buffer.from('Jürgen, Zoë, Åse → '), Buffer.of(0xe9, 0xc3)]);
  const big = Buffer.from('\ufeffgrüße\n', 'utf16le').swap16();
  for (const [bytes, text, typed] of [
    [Buffer.from('\ufeffone\r\ntwo\n'), '\ufeffone\r\ntwo\n', '→'],
    [Buffer.from('caf\xe9 \x80\x81', 'latin1'), 'café €\x81', 'ž'],
    [Buffer.from('\ufeffgrüße\n', 'utf16le'), '\ufeffgrüße\n', '→'],
    [big, '\ufeffgrüße\n', '→'],
    [Buffer.from('Jürgen, Zoë \xe9, \xed\xa0\x80', 'latin1'), 'Jürgen, Zoë é, í\xa0€', 'ž'],
    [strayed, 'Jürgen, Zoë, Åse → \udce9\udcc3', 'ø€😀'],
  ] as const) {
    writeFileSync(at('text'), bytes);
    expect((await files.readFile(at('text'))).content).toBe(text);
    expect(await files.saveFile(at('text'), text + typed)).toMatchObject({ ok: true });
    expect((await files.readFile(at('text'))).content).toBe(text + typed);
    expect(await files.saveFile(at('text'), text)).toMatchObject({ ok: true });
    expect(readFileSync(at('text'))).toEqual(bytes);
  }

  // With most of its letters gone, it goes on being UTF-8.
  writeFileSync(at('text'), strayed);
  for (const text of ['\udce9', '\udce9 ø']) expect(await files.saveFile(at('text'), text)).toMatchObject({ ok: true });
  expect(readFileSync(at('text'))).toEqual(Buffer.concat([Buffer.of(0xe9), Buffer.from(' ø')]));

  const latin = Buffer.from('caf\xe9', 'latin1');
  writeFileSync(at('latin.txt'), latin);
  expect(await files.saveFile(at('latin.txt'), 'café →')).toEqual({
    ok: false,
    error: 'latin.txt could not be saved: it is written in Windows-1252, which has no “→”.',
  });
  expect(readFileSync(at('latin.txt'))).toEqual(latin);

  writeFileSync(at('program'), Buffer.of(0x7f, 0x45, 0, 0xff));
  expect(await files.readFile(at('program'))).toMatchObject({ content: '', error: 'program is not a text file.' });
  expect(await files.readFile(at('program'), true)).toMatchObject({ content: '\x7fE\0\ufffd' });
  expect(await files.saveFile(at('program'), 'text')).toMatchObject({ ok: false });
  expect(readFileSync(at('program'))).toHaveLength(4);

  writeFileSync(at('icon.SVG'), '<svg/>');
  expect(await files.readFile(at('icon.SVG'))).toMatchObject({
    content: '',
    media: { kind: 'image', mime: 'image/svg+xml', size: 6 },
  });
  expect(await files.readFile(at('icon.SVG'), true)).toMatchObject({ content: '<svg/>', languageId: 'xml' });
  for (const path of [
    at('missing.txt'),
    at('folder'),
    '/dev/zero',
    '/proc/self/pagemap',
    'relative',
    null as never,
    at('nul\0'),
  ])
    expect(await files.readFile(path)).toMatchObject({ content: '', error: expect.stringMatching(/^.+\.$/) });
});

test('a save keeps what the file is: its mode, its links, its place', async () => {
  chmodSync(at('notes.txt'), 0o750);
  symlinkSync('notes.txt', at('link.txt'));
  execFileSync('setfattr', ['-n', 'user.note', '-v', 'kept', at('notes.txt')]);
  expect(await files.saveFile(at('link.txt'), 'new')).toMatchObject({ ok: true });
  expect(lstatSync(at('link.txt')).isSymbolicLink()).toBe(true);
  expect([read('notes.txt'), statSync(at('notes.txt')).mode & 0o777]).toEqual(['new', 0o750]);
  expect(execFileSync('getfattr', ['-n', 'user.note', '--only-values', 'notes.txt'], { cwd: root }).toString()).toBe(
    'kept',
  );

  linkSync(at('notes.txt'), at('twin.txt'));
  await files.saveFile(at('notes.txt'), 'newer, and longer');
  await files.saveFile(at('notes.txt'), 'short');
  expect(read('twin.txt')).toBe('short');

  expect(await files.saveFile(at('created.txt'), 'text')).toMatchObject({ ok: true });
  expect(await files.saveFile(at('gone/deep/created.txt'), 'text')).toMatchObject({ ok: true });
  expect(await files.saveFile(at('notes.txt/created.txt'), 'text')).toMatchObject({ ok: false });
  expect(await files.saveFile(at('folder'), 'text')).toMatchObject({ ok: false });
  expect(readdirSync(root).sort()).toEqual(['created.txt', 'folder', 'gone', 'link.txt', 'notes.txt', 'twin.txt']);
});

/** As containers do it with single files. Only the machine's own user may. */
test.skipIf(process.getuid!() !== 0)('a file that is mounted by itself is saved in its place', async () => {
  execFileSync('mount', ['--bind', join(base, 'outside.txt'), at('notes.txt')]);
  onTestFinished(() => void execFileSync('umount', [at('notes.txt')]));
  expect(await files.saveFile(at('notes.txt'), 'mounted')).toMatchObject({ ok: true });
  expect([readFileSync(join(base, 'outside.txt'), 'utf8'), readdirSync(root).length]).toEqual(['mounted', 2]);
});

test.skipIf(process.getuid!() !== 0)('what lay on a disk that is away is not written below its place', async () => {
  const mount = () => execFileSync('mount', ['-t', 'tmpfs', 'none', at('folder')]);
  const unmount = () => void execFileSync('umount', [at('folder')]);
  mount();
  mkdirSync(at('folder/deep'));
  writeFileSync(at('folder/deep/a.txt'), 'a');
  await files.readFile(at('folder/deep/a.txt'));
  unmount();
  expect(await files.saveFile(at('folder/deep/a.txt'), 'b')).toEqual({
    ok: false,
    error: 'a.txt could not be saved: its disk is not there.',
  });
  expect(readdirSync(at('folder'))).toEqual([]);
  const gone = await files.fileStamps([at('folder/deep/a.txt'), at('folder.txt')]);
  expect(gone.map(({ exists, isAway }) => [exists, isAway])).toEqual([
    [false, true],
    [false, undefined],
  ]);
  mount();
  onTestFinished(unmount);
  expect(await files.saveFile(at('folder/deep/a.txt'), 'b')).toMatchObject({ ok: true });
});

test('only the text that was read is written over', async () => {
  const { stamp } = await files.readFile(at('notes.txt'));
  const saved = await files.saveFile(at('notes.txt'), 'mine', stamp!.hash);
  expect(saved).toMatchObject({ ok: true, stamp: { len: 4 } });
  expect(await files.fileStamps([at('notes.txt')])).toMatchObject([{ modifiedMs: saved.stamp!.modifiedMs }]);
  // A page that closes sends what was typed last without waiting for the answer to the save before.
  await files.saveFile(at('notes.txt'), 'mine, and more', stamp!.hash);
  expect(read('notes.txt')).toBe('mine, and more');
  writeFileSync(at('notes.txt'), 'theirs');
  expect(await files.saveFile(at('notes.txt'), 'late', stamp!.hash)).toMatchObject({ ok: false, changed: true });
  expect(read('notes.txt')).toBe('theirs');
  rmSync(at('notes.txt'));
  expect(await files.saveFile(at('notes.txt'), 'again', saved.stamp!.hash)).toMatchObject({ ok: false, changed: true });
  expect(existsSync(at('notes.txt'))).toBe(false);
});

test('who watches a file goes on seeing it, also where a formatter writes after each save', async () => {
  const first = statSync(at('notes.txt')).ino;
  for (const text of ['longer than before', 'short', 'ü']) {
    expect(await files.saveFile(at('notes.txt'), text)).toMatchObject({ ok: true });
    expect([read('notes.txt'), statSync(at('notes.txt')).ino]).toEqual([text, first]);
    writeFileSync(at('notes.txt'), `${text};`);
  }
});

// Each reads so many letters at a time.
test.each(['bash', 'dash'])('what %s runs goes on as it began, whatever is saved meanwhile', async (shell) => {
  const text = `# A note\n: > begun\nwhile [ ! -e go ]; do sleep 0.01; done\n${':\n'.repeat(6_000)}# rm notes.txt\n`;
  writeFileSync(at('run'), text);
  utimesSync(at('run'), 1, 1);
  const inode = () => statSync(at('run')).ino;
  const first = inode();
  const running = spawn(shell, ['run'], { cwd: root, stdio: 'inherit' });
  const ended = new Promise((resolve) => running.on('exit', resolve));
  onTestFinished(() => void running.kill());
  await expect.poll(() => existsSync(at('begun'))).toBe(true);
  expect(await files.saveFile(at('run'), text.slice(2))).toMatchObject({ ok: true });
  expect([read('run'), inode() === first]).toEqual([text.slice(2), false]);
  writeFileSync(at('go'), '');
  await ended;
  expect(readdirSync(root).sort()).toEqual(['begun', 'folder', 'go', 'notes.txt', 'run']);
  const second = inode();
  await files.saveFile(at('run'), text);
  expect(inode()).toBe(second);
});

test('a new link leads nobody out of the place of a file that was open, and links that were there before lead on', async () => {
  const repository = (folder: string) => execFileSync('git', ['init', '-q', folder]);
  const move = (path: string) => renameSync(path, `${path}.old`);
  const relink = (target: string) => (rmSync(at('link.txt')), symlinkSync(target, at('link.txt')));
  const secret = join(base, 'outside.txt');
  mkdirSync(join(base, 'other'));
  writeFileSync(join(base, 'other/a.txt'), 'secret');
  /** What becomes of a file that is open, and whether it is read and written afterwards. */
  const cases: [path: string, prepare: () => void, change: () => void, isFollowed: boolean][] = [
    ['a.txt', () => {}, () => (rmSync(at('a.txt')), symlinkSync(secret, at('a.txt'))), false],
    ['a.txt', () => {}, () => (rmSync(at('a.txt')), symlinkSync(join(base, 'new.txt'), at('a.txt'))), false],
    ['sub/a.txt', () => {}, () => (move(at('sub')), symlinkSync(join(base, 'other'), at('sub'))), false],
    ['sub/a.txt', () => {}, () => (rmSync(at('sub/a.txt')), symlinkSync('../a.txt', at('sub/a.txt'))), false],
    [
      'a.txt',
      () => mkdirSync(at('.hidden')),
      () => (renameSync(at('a.txt'), at('.hidden/a.txt')), symlinkSync('.hidden/a.txt', at('a.txt'))),
      false,
    ],
    // An agent is kept from the folder that a ".git" file names, whatever that is called.
    [
      'a.txt',
      () => execFileSync('git', ['init', '-q', `--separate-git-dir=${at('store')}`, root]),
      () => (renameSync(at('a.txt'), at('store/hooks/a.txt')), symlinkSync('store/hooks/a.txt', at('a.txt'))),
      false,
    ],
    // The second link may be put there by somebody who can write in "sub" alone.
    [
      'a.txt',
      () => symlinkSync('../b.txt', at('sub/b.txt')),
      () => (renameSync(at('a.txt'), at('b.txt')), symlinkSync('sub/b.txt', at('a.txt'))),
      false,
    ],
    // Whoever puts these there can write to where they lead.
    ['a.txt', () => {}, () => (rmSync(at('a.txt')), symlinkSync('sub/a.txt', at('a.txt'))), true],
    ['sub/a.txt', () => {}, () => (move(at('sub')), symlinkSync('sub.old', at('sub'))), true],
    ['link.txt', () => symlinkSync('a.txt', at('link.txt')), () => {}, true],
    // As where a branch has another version of what it leads to.
    ['link.txt', () => symlinkSync('a.txt', at('link.txt')), () => relink('sub/a.txt'), true],
    ['link.txt', () => symlinkSync('a.txt', at('link.txt')), () => relink(secret), false],
    ['link.txt', () => symlinkSync(secret, at('link.txt')), () => relink(join(base, 'other/a.txt')), false],
    [
      'link.txt',
      () => symlinkSync('a.txt', at('link.txt')),
      () => (rmSync(at('link.txt')), writeFileSync(at('link.txt'), 'text')),
      true,
    ],
    // Who opened the folder says where it is, unless it lies in somebody's reach.
    ['a.txt', () => {}, () => (move(root), symlinkSync(`${root}.old`, root)), true],
    ['sub/a.txt', () => repository(at('sub')), () => (move(root), symlinkSync(`${root}.old`, root)), true],
    [
      'sub/a.txt',
      () => (repository(root), repository(at('sub')), files.setRoots([at('sub')])),
      () => (rmSync(at('.git'), { recursive: true }), move(at('sub')), symlinkSync(join(base, 'other'), at('sub'))),
      false,
    ],
  ];
  const putByAnother = () => {
    rmSync(at('a.txt'));
    symlinkSync('sub/a.txt', at('a.txt'));
    lchownSync(at('a.txt'), 65_534, 65_534);
  };
  // Only root can play another user, who may write in the folder and in none below it.
  if (process.getuid!() === 0) cases.push(['a.txt', () => {}, putByAnother, false]);
  for (const [index, [path, prepare, change, isFollowed]] of cases.entries()) {
    for (const left of [root, `${root}.old`]) rmSync(left, { recursive: true, force: true });
    mkdirSync(at('sub'), { recursive: true });
    for (const name of ['a.txt', 'sub/a.txt']) writeFileSync(at(name), 'text');
    files.setRoots([root]);
    prepare();
    const { place } = await files.readFile(at(path));
    change();
    const read = await files.readFile(at(path), false, place);
    const saved = await files.saveFile(at(path), 'typed', undefined, place);
    const seen = [index, read.content, read.isElsewhere ?? false, saved.ok, saved.place !== undefined];
    expect(seen).toEqual([index, isFollowed ? 'text' : '', !isFollowed, isFollowed, !isFollowed]);
    expect([readFileSync(secret, 'utf8'), readFileSync(join(base, 'other/a.txt'), 'utf8')]).toEqual([
      'outside',
      'secret',
    ]);
    expect(existsSync(join(base, 'new.txt'))).toBe(false);
  }
});

/** Has a folder be now itself and now a link, until the test ends. */
async function keepSwapping(folder: string, elsewhere: string): Promise<void> {
  const swap = `
    const { renameSync, symlinkSync } = require('node:fs');
    const [folder, elsewhere] = process.argv.slice(1);
    const move = (from, to) => {
      // Whoever misses the folder may have made it.
      try { renameSync(from, to); } catch {}
    };
    symlinkSync(elsewhere, folder + '.link');
    for (;;) {
      move(folder, folder + '.own'), move(folder + '.link', folder);
      move(folder, folder + '.link'), move(folder + '.own', folder);
    }`;
  const swapping = spawn(process.execPath, ['-e', swap, folder, elsewhere], { stdio: 'ignore' });
  onTestFinished(() => void swapping.kill());
  await expect.poll(() => existsSync(`${folder}.own`)).toBe(true);
}

test('a folder that is now a link and now none leads no text out, and none in', async () => {
  // Some disks take these for one, and this is none of them.
  const [folder, other] = [at('.OWN'), at('.own')];
  for (const one of [folder, other]) (mkdirSync(one), writeFileSync(join(one, 'a.sh'), 'text'));
  const path = join(folder, 'a.sh');
  const { place } = await files.readFile(path);
  await keepSwapping(folder, other);
  let last = 'text';
  let saves = 0;
  for (let round = 0; round < 200 || saves === 0; round++) {
    const text = `typed ${round}`;
    const saved = await files.saveFile(path, text, undefined, place);
    if (saved.ok) [last, saves] = [text, saves + 1];
    const read = await files.readFile(path, true, place);
    if (read.stamp) expect(read.content).toBe(last);
  }
  expect(readdirSync(other)).toEqual(['a.sh']);
  expect(readFileSync(join(other, 'a.sh'), 'utf8')).toBe('text');
});

test('nor does what is taken back come to where such a link leads', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: root });
  for (const name of ['own', '.hidden', 'new']) mkdirSync(at(name));
  const names = Array.from({ length: 25 }, (_, at) => `${at}`);
  const changed = names.slice(0, 5).map((name) => at(`own/changed ${name}`));
  for (const path of changed) writeFileSync(path, 'committed');
  git('init', '-q'), git('add', '.'), git('commit', '-qm', 'All');
  for (const path of changed) writeFileSync(path, 'text');
  const checkout = await core.gitOpen(root);
  const rollbacks = [];
  for (const path of changed) rollbacks.push(await checkout.gitRollback([path]));
  for (const name of names) {
    for (const what of ['deleted', 'moved']) writeFileSync(at(`own/${what} ${name}`), 'text');
    await files.keepDeleted(at(`own/deleted ${name}`));
    rmSync(at(`own/deleted ${name}`));
    await files.paste([at(`own/moved ${name}`)], at('new'), true);
  }
  await keepSwapping(at('own'), '.hidden');
  for (const name of names) {
    while (!(await files.restoreDeleted(at(`own/deleted ${name}`))).ok);
    while (!(await files.rename(at(`new/moved ${name}`), at(`own/moved ${name}`))).ok);
  }
  // In a moment without the folder this makes one, and then nobody has the others any more.
  for (const done of rollbacks)
    for (let tries = 0; tries < 10; tries++)
      if (done.ok && (await checkout.gitPutBack(done.replaced).catch(() => null))?.ok) break;
  expect(readdirSync(at('.hidden'))).toEqual([]);
});

test('nothing that another program writes at the same time is lost', async () => {
  const program = `
    const { readFileSync, renameSync, writeFileSync } = require('node:fs');
    const file = process.argv[1];
    let text = '';
    // On a busy machine a save may take longer than all of its pauses: it goes on, ever more slowly, until one was made.
    for (let n = 0; n < 100 || !text.includes('ours'); n++) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, Math.max(60, n) * Math.random());
      text = readFileSync(file, 'utf8') + 'line ' + n + '\\n';
      if (n % 3 > 0) writeFileSync(file, text);
      else writeFileSync(file + '.new', text), renameSync(file + '.new', file);
    }`;
  writeFileSync(at('shared.txt'), '');
  const other = spawn(process.execPath, ['-e', program, at('shared.txt')], { stdio: 'inherit' });
  const ended = new Promise((resolve) => other.on('exit', resolve));
  let late = '';
  while (other.exitCode === null) {
    const { content, stamp } = await files.readFile(at('shared.txt'));
    const saved = await files.saveFile(at('shared.txt'), `${content}ours\n`, stamp!.hash);
    late += saved.late ?? '';
  }
  await ended;
  const lines = new Set((read('shared.txt') + late).split('\n'));
  const lost = Array.from({ length: 100 }, (_, n) => n).filter((n) => !lines.has(`line ${n}`));
  // No system call moves a file only over the one that was looked at: about one move in a thousand comes in between.
  expect(lost.filter((n) => n % 3 > 0 || n !== lost[0])).toEqual([]);
});

test('of a file that others only add to, the new part is read alone, in whole letters', async () => {
  const log = at('log.txt');
  writeFileSync(log, 'Grüße\n');
  let { stamp } = await files.readFile(log);
  const added = async (bytes: Buffer | string) => {
    appendFileSync(log, bytes);
    const more = await files.readAdded(log, stamp!);
    if (more) ({ stamp } = more);
    return more?.text ?? null;
  };
  const letter = Buffer.from('€');
  expect(await added('one\n')).toBe('one\n');
  expect(await added(letter.subarray(0, 2))).toBe('');
  expect(await added(letter.subarray(2))).toBe('€');
  // The stamp is that of the whole, and a save goes by it.
  expect((await files.readFile(log)).stamp).toEqual(stamp);
  expect(await files.saveFile(log, 'mine', stamp!.hash)).toMatchObject({ ok: true });

  // Whatever else happened to it, it is to be read whole.
  ({ stamp } = await files.readFile(log));
  const changes = [() => writeFileSync(log, 'MINE and more'), () => writeFileSync(log, 'm'), () => rmSync(log)];
  for (const change of changes) {
    change();
    expect(await files.readAdded(log, stamp!)).toBe(null);
  }
  writeFileSync(log, 'mine');
  expect(await added(Buffer.from([0xff, 0]))).toBe(null);
});

test('whoever reads a file hears of its changes, wherever it lies', async () => {
  symlinkSync(join(base, 'outside.txt'), at('link.txt'));
  const watch = await files.watchStart(root);
  onTestFinished(() => files.watchStop(watch));
  await files.readFile(at('link.txt'));
  writeFileSync(join(base, 'unread.txt'), '');
  for (const write of [() => writeFileSync(join(base, 'outside.txt'), 'new'), () => replaceFile('outside.txt')]) {
    write();
    const heard = new Set<string>();
    await expect
      .poll(async () => {
        for (const path of (await files.watchNext(watch, 100))?.paths ?? []) heard.add(path);
        // Of the files of an earlier test one may hear late.
        return [...heard].filter((path) => path.startsWith(base));
      })
      .toContain(join(base, 'outside.txt'));
    expect(heard).not.toContain(join(base, 'unread.txt'));
  }
});

/** As many programs save. */
function replaceFile(name: string) {
  writeFileSync(join(base, 'new'), 'replaced');
  renameSync(join(base, 'new'), join(base, name));
}

test('stamps line up with the paths asked for and tell two quick writes apart', async () => {
  const [first] = await files.fileStamps([at('notes.txt')]);
  writeFileSync(at('notes.txt'), 'other');
  const stamps = await files.fileStamps([at('folder'), at('missing'), null as never, at('notes.txt')]);
  expect(stamps.map((stamp) => stamp.exists)).toEqual([true, false, false, true]);
  expect(stamps[1]).toEqual({ path: at('missing'), exists: false, len: 0 });
  expect(stamps[3]!.modifiedMs).not.toBe(first!.modifiedMs);
});

test('a listing in reading order, with what git ignores marked', async () => {
  for (const name of ['part 10.txt', 'part 2.txt', '.env', ':odd', 'line\nbreak']) writeFileSync(at(name), '');
  mkdirSync(at('build'));
  symlinkSync('folder', at('zlink'));
  const listed = async () =>
    (await files.listDirectory(root)).map(
      ({ name, isDirectory, isHidden }) => name + (isDirectory ? '/' : '') + (isHidden ? ' hidden' : ''),
    );
  const names = [
    'build/',
    'folder/',
    'zlink/',
    ':odd',
    '.env hidden',
    'line\nbreak',
    'notes.txt',
    'part 2.txt',
    'part 10.txt',
  ];
  expect(await listed()).toEqual(names);

  execFileSync('git', ['init', '-q'], { cwd: root });
  writeFileSync(at('.git/info/exclude'), 'build/\n:odd\nline*\nnotes.txt\n');
  execFileSync('git', ['add', '--force', 'notes.txt'], { cwd: root });
  expect((await listed()).filter((name) => name.endsWith('hidden'))).toEqual([
    'build/ hidden',
    ':odd hidden',
    'line\nbreak hidden',
  ]);

  expect(await files.listDirectory(at('missing'))).toEqual([]);
  await expect(files.listDirectory(base)).rejects.toThrow('That path is outside the open workspace.');
});

test('a cloned folder that poses as a repository runs nothing when it is listed', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: at('folder'), env: { ...process.env, GIT_DIR: '.', GIT_WORK_TREE: '.' } });
  execFileSync('git', ['init', '-q'], { cwd: root });
  execFileSync('git', ['init', '-q', '--bare', at('folder')]);
  // Rules that git does not have yet are fetched from where the folder says, by the program that it names.
  git('update-index', '--add', '--cacheinfo', `100644,${'1'.repeat(40)},.gitignore`);
  git('update-index', '--skip-worktree', '.gitignore');
  writeFileSync(at('folder/info/exclude'), '*');
  writeFileSync(
    at('folder/config'),
    `[core]\nrepositoryformatversion = 1\nbare = false\nworktree = .\n[extensions]\npartialClone = origin
    [remote "origin"]\nurl = .\npromisor = true\nuploadpack = "touch '${base}/ran'; false"`,
  );
  expect(await files.listDirectory(at('folder'))).toContainEqual(expect.objectContaining({ name: 'HEAD' }));
  expect(existsSync(join(base, 'ran'))).toBe(false);
});

test('a pipe in the place of a repository holds up nobody', async () => {
  execFileSync('mkfifo', [at('folder/.git')]);
  const watch = await files.watchStart(root);
  expect(await files.listDirectory(at('folder'))).toMatchObject([]);
  await files.watchStop(watch);
});

test('new files, folders and names never take the place of others', async () => {
  writeFileSync(at('taken.txt'), 'taken');
  expect(await files.createFile(at('new.txt'))).toEqual({ ok: true });
  expect(await files.createDirectory(at('new'))).toEqual({ ok: true });
  expect(await files.rename(at('new.txt'), at('new/name.txt'))).toEqual({ ok: true });
  const refused = [
    files.createFile(at('taken.txt')),
    files.createFile(at('missing/new.txt')),
    files.createFile(join(base, 'new.txt')),
    files.createDirectory(at('folder')),
    files.createDirectory(`${root}/../folder`),
    files.rename(at('notes.txt'), at('taken.txt')),
    files.rename(at('notes.txt'), join(base, 'notes.txt')),
    files.rename(at('missing'), at('found')),
    files.rename(at('folder'), at('folder/inside')),
  ];
  for (const outcome of await Promise.all(refused))
    expect(outcome).toEqual({ ok: false, error: expect.stringMatching(/^[A-Z\w].+\.$/) });
  expect([read('taken.txt'), read('notes.txt'), existsSync(at('folder'))]).toEqual(['taken', 'notes', true]);
});

test('what was made here tells whether anybody has written there since', async () => {
  await files.createDirectory(at('new'));
  await files.createFile(at('new/a.txt'));
  expect(await files.usedSince([at('new'), at('new/a.txt')])).toBe(null);
  const { created } = await files.paste([at('notes.txt')], root, false);
  expect(await files.usedSince(created)).toBe(null);
  // The disk's clock goes in steps.
  const write = () => (writeFileSync(at('new/a.txt'), 'used'), files.usedSince([at('new')]));
  await expect.poll(write).toBe('new has been written to since it was made, so it stays.');
  expect(await files.usedSince(created)).toBe(null);
  rmSync(created[0]!);
  expect(await files.usedSince(created)).toBe('notes copy.txt is no longer there.');

  // The clock is set back: what is written from then on seems older than the file.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await files.createFile(at('b.txt'));
  vi.useRealTimers();
  expect(await files.usedSince([at('b.txt')])).toBe(null);
  writeFileSync(at('b.txt'), 'used');
  expect(await files.usedSince([at('b.txt')])).toBe('b.txt has been written to since it was made, so it stays.');
});

test('a deleted text file comes back as it was, and over nothing else', async () => {
  const latin = Buffer.from('caf\xe9', 'latin1');
  writeFileSync(at('run.sh'), latin);
  chmodSync(at('run.sh'), 0o755);
  await files.keepDeleted(at('run.sh'));
  expect(await files.restoreDeleted(at('run.sh'))).toMatchObject({ ok: false });
  rmSync(at('run.sh'));
  expect(await files.restoreDeleted(at('run.sh'))).toEqual({ ok: true });
  expect([readFileSync(at('run.sh')), statSync(at('run.sh')).mode & 0o777]).toEqual([latin, 0o755]);
  expect(await files.restoreDeleted(at('notes.txt'))).toMatchObject({ ok: false });
});

test('what was deleted or moved comes back through no link that somebody has put in the place of its folder', async () => {
  mkdirSync(at('.hidden'));
  for (const name of ['deleted', 'moved']) writeFileSync(at(`folder/${name}`), 'text');
  await files.keepDeleted(at('folder/deleted'));
  rmSync(at('folder/deleted'));
  await files.paste([at('folder/moved')], root, true);
  const bringBack = () =>
    Promise.all([files.restoreDeleted(at('folder/deleted')), files.rename(at('moved'), at('folder/moved'))]);
  renameSync(at('folder'), at('own'));
  symlinkSync('.hidden', at('folder'));
  const refused = { ok: false, error: expect.stringMatching(/ would come to .*\.hidden.* now\.$/) };
  expect(await bringBack()).toEqual([refused, refused]);
  expect(readdirSync(at('.hidden'))).toEqual([]);
  rmSync(at('folder'));
  renameSync(at('own'), at('folder'));
  expect(await bringBack()).toEqual([{ ok: true }, { ok: true }]);
});

test('a link that leads out of the folder is changed itself, never what it leads to', async () => {
  symlinkSync(base, at('out'));
  expect(await files.rename(at('out'), at('away'))).toEqual({ ok: true });
  expect([files.holdsEntry(at('away')), files.isAllowed(at('away'))]).toEqual([true, false]);
  for (const beyond of ['away/outside.txt', 'away/..', '..', 'folder/../..'])
    expect([beyond, files.holdsEntry(`${root}/${beyond}`)]).toEqual([beyond, false]);
  expect(await files.paste([at('notes.txt')], at('away'), false)).toMatchObject({ ok: false });
  await files.keepDeleted(at('away'));
  rmSync(at('away'));
  expect(await files.restoreDeleted(at('away'))).toEqual({ ok: true });
  expect(realpathSync(at('away'))).toBe(base);
});

test('of two that take one name at the same moment, neither is lost', async () => {
  const texts = ['one', 'two', 'three'];
  for (const [place, text] of texts.entries()) {
    mkdirSync(at(`from ${place}`));
    writeFileSync(at(`from ${place}/same.txt`), text);
  }
  const sources = texts.map((_, place) => at(`from ${place}/same.txt`));
  for (const [into, move] of Object.entries({ copied: false, moved: true })) {
    mkdirSync(at(into));
    const pasted = await Promise.all(sources.map((source) => files.paste([source], at(into), move)));
    expect(pasted.map(({ created }) => readFileSync(created[0]!, 'utf8'))).toEqual(texts);
  }
  const moved = readdirSync(at('moved')).map((name) => at(`moved/${name}`));
  const renamed = await Promise.all(moved.map((path) => files.rename(path, at('moved/new'))));
  expect(renamed.filter(({ ok }) => ok)).toHaveLength(1);
  expect(readdirSync(at('moved'))).toHaveLength(3);
});

test('pasting copies or moves, names copies, and stops at what fails', async () => {
  mkdirSync(at('folder/deep'));
  writeFileSync(at('folder/deep/file.txt'), 'deep');
  writeFileSync(at('.env'), 'env');
  const paste = async (sources: string[], destination: string, move = false) => {
    const { ok, created } = await files.paste(
      sources.map((path) => join(root, path)),
      join(root, destination),
      move,
    );
    return [ok, ...created.map((path) => path.slice(root.length + 1))];
  };
  expect(await paste(['notes.txt', 'notes.txt', 'folder', '.env'], '')).toEqual([
    true,
    'notes copy.txt',
    'notes copy 2.txt',
    'folder copy',
    '.env copy',
  ]);
  expect(read('folder copy/deep/file.txt')).toBe('deep');
  expect(await paste(['../outside.txt', 'missing.txt', 'notes.txt'], 'folder')).toEqual([false, 'folder/outside.txt']);
  expect(await paste(['folder'], 'folder/deep')).toEqual([false]);
  expect(await paste(['folder'], 'folder/deep', true)).toEqual([false]);
  expect(await paste(['notes.txt'], '..')).toEqual([false]);

  expect(await paste(['notes.txt'], '', true)).toEqual([true, 'notes.txt']);
  writeFileSync(at('folder/notes.txt'), 'other notes');
  expect(await paste(['notes.txt', 'folder copy'], 'folder', true)).toEqual([
    true,
    'folder/notes copy.txt',
    'folder/folder copy',
  ]);
  expect([existsSync(at('notes.txt')), read('folder/notes.txt'), read('folder/notes copy.txt')]).toEqual([
    false,
    'other notes',
    'notes',
  ]);
});
