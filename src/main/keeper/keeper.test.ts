import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Keeper } from './keeper.ts';

const profile = () => mkdtempSync(join(tmpdir(), 'keeper-'));

async function open(folder: string) {
  const keeper = new Keeper(folder);
  await keeper.start();
  return keeper;
}

/** As the end of its program lets go of a folder, however it came. */
const die = (folder: string, name: string) => rmSync(join(folder, name, 'owner'));

test('what a window left is there at the next start, and what a living one writes is nobody else’s', async () => {
  const folder = profile();
  const [one, other] = [await open(folder), await open(folder)];
  await one.keep('tarvik.chats.draft.a', 'from one');
  await one.keep('tarvik.chats.draft.b', 'given up');
  await one.drop('tarvik.chats.draft.b');
  await other.keep('tarvik.chats.draft.a', 'from the other');
  expect((await open(folder)).texts).toEqual({});
  const files = readdirSync(join(folder, 'written')).filter((name) => name.endsWith('.json'));
  expect(files.map((name) => statSync(join(folder, 'written', name)).mode & 0o777)).toEqual([0o600]);

  die(folder, 'written-2');
  die(folder, 'written');
  const texts = { 'tarvik.chats.draft.a': 'from the other\nfrom one' };
  expect((await open(folder)).texts).toEqual(texts);
  die(folder, 'written');
  expect((await open(folder)).texts).toEqual(texts);
});

test('a start that was broken off while it took texts in takes none of them twice', async () => {
  const folder = profile();
  const [one, other] = [await open(folder), await open(folder)];
  const place = 'tarvik.commit.draft./r';
  const draft = (message: string, amended: string | null = null) => JSON.stringify({ message, lent: '', amended });
  await one.keep(place, draft('Mend it', 'abc'));
  await other.keep(place, draft('Mend it\n\nThe other half'));
  die(folder, 'written');
  die(folder, 'written-2');
  const joined = (await open(folder)).texts;
  // As if the second text had not been deleted yet.
  await other.keep(place, draft('Again'));
  await other.keep(place, draft('The other half'));
  die(folder, 'written');
  expect((await open(folder)).texts).toEqual(joined);
  expect(JSON.parse(joined[place]!)).toEqual({ message: 'Mend it\n\nThe other half', lent: '', amended: 'abc' });
});

test('what the disk refuses is written once there is room', async () => {
  const folder = profile();
  const keeper = await open(folder);
  rmSync(join(folder, 'written'), { recursive: true });
  writeFileSync(join(folder, 'written'), '');
  await expect(keeper.keep('tarvik.chats.draft.a', 'words')).rejects.toThrow(/^it could not be written down/);
  rmSync(join(folder, 'written'));
  mkdirSync(join(folder, 'written'));
  expect(await keeper.refusal()).toBeNull();
  expect((await open(folder)).texts).toEqual({ 'tarvik.chats.draft.a': 'words' });
});
