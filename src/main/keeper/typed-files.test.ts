import { createHash } from 'node:crypto';
import {
  appendFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { printOf, type Typed } from '../../shared/typed-text.ts';
import { TypedFiles } from './typed-files.ts';

const hashOf = (text: string) => createHash('sha1').update(text).digest('base64');

async function scene(text: string) {
  const root = mkdtempSync(join(tmpdir(), 'typed-'));
  const file = join(root, 'a.txt');
  writeFileSync(file, text);
  const folders = new Map<TypedFiles, string>();
  const folderOf = (files: TypedFiles) => folders.get(files)!;
  /** The next window, after all `before` have ended as they are now. */
  const open = async (...before: TypedFiles[]) => {
    const files = new TypedFiles();
    const mine = join(root, `written-${folders.size}`);
    folders.set(files, mine);
    mkdirSync(mine);
    await files.start(mine);
    for (const left of before.map(folderOf)) {
      const copy = `${left}-as-left-for-${folders.size}`;
      cpSync(left, copy, { recursive: true });
      await files.mendSaves(copy);
      await files.takeIn(copy, () => true);
      expect(readdirSync(copy)).toEqual([]);
    }
    return files;
  };
  const files = await open();
  return { file, folder: folderOf(files), folderOf, files, open, reopen: () => open(files) };
}

const written = async () => ({ ok: true, stamp: { len: 0, modifiedMs: 0, hash: '' } }) as const;

const version = (baseline: string, content: string) => ({
  ...{ baseline, content, undone: false },
  stamp: expect.objectContaining({ len: baseline.length, hash: hashOf(baseline) }),
});

test('what was typed is there at the next start with the text that it belongs to, though others wrote the file since', async () => {
  const { file, folder, folderOf, open, reopen, files } = await scene('one\n');
  expect(await files.begin(file, hashOf('one\n'), [[0, 0, 'z']])).toBe(true);
  expect(await files.add(file, hashOf('one\n'), 1, [[1, 0, 'ero, ']])).toBe(true);
  writeFileSync(file, 'theirs\n');
  const [kept] = readdirSync(folder).filter((name) => name.endsWith('.typed'));
  // Killed in the middle of a line; an earlier version went on behind it.
  appendFileSync(join(folder, kept!), '[[0,0,"half[[0,0,"more"]]\n[[0,0,"behind"]]\n');
  const next = await reopen();
  expect(await next.versions(file)).toEqual([version('one\n', 'zero, one\n')]);

  // Nobody but the page has that text by now.
  expect(await next.begin(file, hashOf('another'), [])).toBe(false);
  expect(await next.begin(file, hashOf('one\n'), [[0, 0, '0']])).toBe(true);
  expect(await (await open(next)).versions(file)).toEqual([version('one\n', '0one\n')]);
  renameSync(file, `${file}2`);
  await next.moved(file, `${file}2`);
  await next.add(`${file}2`, hashOf('one\n'), 1, [[0, 0, '0']]);
  expect(await (await open(next)).versions(`${file}2`)).toEqual([version('one\n', '00one\n')]);
  await next.drop(`${file}2`);
  expect(readdirSync(folderOf(next))).toEqual([]);
});

test('an edit stands only behind those that came before it, on the same text', async () => {
  const { file, files } = await scene('a');
  const add = (hash: string, after: number) => files.add(file, hash, after, [[0, 0, 'b']]);
  expect(await add(hashOf('a'), 0)).toBe(false);
  await files.begin(file, hashOf('a'), [[0, 0, 'x']]);
  expect(await Promise.all([add(hashOf('a'), 0), add(hashOf('b'), 1), add(hashOf('a'), 2)])).toEqual([
    false,
    false,
    false,
  ]);
  expect(await files.versions(file)).toEqual([version('a', 'xa')]);
});

test('a disk that refuses something costs nothing of what was there, and takes the rest once it can', async () => {
  for (const earlier of ['', 'long ago, ']) {
    const { file, folder, files, reopen } = await scene('text');
    const typed: Typed[] = earlier === '' ? [] : [[0, 0, earlier]];
    if (earlier !== '') await files.begin(file, hashOf('text'), [...typed]);
    renameSync(folder, `${folder}.full`);
    const refused = expect.stringContaining('could not be written down');
    const goOn = () =>
      earlier === ''
        ? files.begin(file, hashOf('text'), [[0, 0, 'now ']])
        : files.add(file, hashOf('text'), 1, [[earlier.length, 0, 'now ']]);
    await expect(goOn()).rejects.toMatchObject({ message: refused });
    await expect(files.add(file, hashOf('text'), typed.length + 1, [[0, 0, '']])).rejects.toMatchObject({
      message: refused,
    });
    await expect(files.settle()).rejects.toMatchObject({ message: refused });
    writeFileSync(file, 'theirs');

    renameSync(`${folder}.full`, folder);
    expect(await files.versions(file)).toEqual([version('text', `${earlier}now text`)]);
    // The disk has taken half of it.
    for (const name of readdirSync(folder).filter((name) => name.endsWith('.typed')))
      appendFileSync(join(folder, name), '[[10,0,"no');
    expect(await (await reopen()).versions(file)).toEqual(earlier === '' ? [] : [version('text', `${earlier}text`)]);
    await files.settle();
    expect(await (await reopen()).versions(file)).toEqual([version('text', `${earlier}now text`)]);
    expect(readdirSync(folder)).toHaveLength(2);
  }
});

test('a text that reached its file is gone, and what was typed meanwhile belongs to it', async () => {
  const { file, folder, reopen, files } = await scene('a');
  await files.begin(file, hashOf('a'), [[1, 0, 'b'], 'saving']);
  writeFileSync(file, 'ab');
  expect(await (await reopen()).versions(file)).toEqual([version('ab', 'ab')]);
  await files.add(file, hashOf('a'), 2, [[2, 0, 'c']]);
  await files.save(file, written);
  expect(await (await reopen()).versions(file)).toEqual([version('ab', 'abc')]);
  await files.add(file, hashOf('a'), 3, ['saving']);
  await files.save(file, written);
  expect(readdirSync(folder)).toEqual([]);
});

test('a text is made from what was typed into it only where it is the very same, and saves stay in their order', async () => {
  for (const [before, after] of [
    ['\uFEFFone\r\ntwo\r\n', '\uFEFFone\r\nand\r\ntwo\r\n'],
    ['one\ntwo\n', 'one\nand\ntwo\n'],
  ] as const) {
    const { file, files } = await scene(before);
    const texts: string[] = [];
    const write = async (text: string) => {
      texts.push(text);
      return written();
    };
    const print = (await printOf(after))!;
    const typed = () => files.saveTyped(file, print, write);
    expect(await typed()).toBeNull();
    void files.begin(file, hashOf(before), [[4, 0, 'an'], [6, 0, 'd\n'], 'saving', [0, 0, 'later']]);
    expect(await files.saveTyped(file, (await printOf(after.replace('and', 'dna')))!, write)).toBeNull();
    expect(texts).toEqual([]);
    // The page closes, and sends all that it has in one go.
    await Promise.all([typed(), files.save(file, () => write('whole'))]);
    expect(texts).toEqual([after, 'whole']);
    expect(await files.versions(file)).toMatchObject([{ content: expect.stringContaining('laterone') }]);
  }
});

test('a file that was being saved when all ended is whole again, one that others wrote is theirs', async () => {
  const long = 'Grüße\n'.repeat(3_000);
  const cases = [
    { typed: [0, 0, 'Zoë, '], text: `Zoë, ${long}` },
    { typed: [0, 6_000, ''], text: long.slice(6_000) },
  ] as const;
  for (const { typed, text } of cases) {
    const { file, reopen, files } = await scene(long);
    await files.begin(file, hashOf(long), [[...typed], 'saving']);
    const [before, after] = [Buffer.from(long), Buffer.from(text)];
    const half = Buffer.concat([
      after.subarray(0, 4_096),
      before.subarray(4_096, Math.min(before.length, after.length)),
    ]);
    writeFileSync(file, half);
    // The number of a program comes back, in a container with each start.
    const left = join(dirname(file), `.tarvik-save-${process.pid}-1`);
    const living = join(dirname(file), `.tarvik-save-${process.ppid}-1`);
    for (const path of [left, living]) writeFileSync(path, '');
    await reopen();
    expect([readFileSync(file, 'utf8'), existsSync(left), existsSync(living)]).toEqual([text, false, true]);
    for (const theirs of ['', long.slice(0, 5_000), `${half}more`]) {
      writeFileSync(file, theirs);
      await reopen();
      expect(readFileSync(file, 'utf8')).toBe(theirs);
    }
  }
});

test('two windows that have ended leave both texts', async () => {
  const { file, open, files } = await scene('a');
  const second = await open();
  await files.begin(file, hashOf('a'), [[1, 0, 'b']]);
  await second.begin(file, hashOf('a'), [[1, 0, 'c']]);
  expect(await (await open(files, second)).versions(file)).toEqual([version('a', 'ab'), version('a', 'ac')]);
});
