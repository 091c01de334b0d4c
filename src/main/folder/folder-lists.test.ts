import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { FolderLists } from './folder-lists.ts';

let base: string;
let folders: string[];
let lists: FolderLists;
const file = () => join(base, 'profile/recent-folders.json');

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'lists-'));
  mkdirSync(join(base, 'profile'));
  folders = Array.from({ length: 12 }, (_, at) => join(base, `folder ${at}`));
  for (const folder of folders) mkdirSync(folder);
  lists = new FolderLists(join(base, 'profile'));
});

test('the last ten folders, without those that are gone', async () => {
  await Promise.all(folders.map((folder) => lists.remember(folder)));
  await lists.remember(folders[5]!);
  expect(await lists.recent()).toEqual([5, 11, 10, 9, 8, 7, 6, 4, 3, 2].map((at) => folders[at]));

  rmSync(folders[11]!, { recursive: true });
  expect(await lists.recent()).not.toContain(folders[11]);
  expect(readFileSync(file(), 'utf8')).toBe(JSON.stringify(await lists.recent(), null, 2));
});

test('stars', async () => {
  await lists.remember(folders[0]!);
  await lists.setFavourite(folders[0]!, true);
  await lists.setFavourite(folders[1]!, true);
  expect(await lists.setFavourite(folders[0]!, true)).toEqual([folders[0], folders[1]]);
  expect(await lists.forget(folders[0]!)).toEqual([]);
  expect(await lists.favourites()).toEqual([folders[1]]);
});

test('a list that is damaged or cannot be written', async () => {
  const cases: [string, number[]][] = [
    ['{"a":1}', []],
    ['["', []],
    [`[7, ${JSON.stringify(folders[0])}]`, [0]],
  ];
  for (const [text, expected] of cases) {
    writeFileSync(file(), text);
    expect(await lists.recent()).toEqual(expected.map((at) => folders[at]));
    expect(readFileSync(file(), 'utf8')).toBe(text);
  }
  rmSync(join(base, 'profile'), { recursive: true });
  writeFileSync(join(base, 'profile'), 'a file where the folder should be');
  expect(await lists.remember(folders[2]!)).toEqual([folders[2]]);
});

test('whoever reads a list while it changes finds a whole one', async () => {
  await lists.remember(folders[0]!);
  let changing = true;
  const changes = Promise.all(folders.flatMap((folder) => [lists.remember(folder), lists.remember(folder)]));
  void changes.then(() => (changing = false));
  while (changing) {
    expect(JSON.parse(readFileSync(file(), 'utf8')).length).toBeGreaterThan(0);
    await new Promise(setImmediate);
  }
  expect(readdirSync(join(base, 'profile'))).toEqual(['recent-folders.json']);
});
