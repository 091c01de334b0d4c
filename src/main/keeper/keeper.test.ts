import { cpSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchRepository } from '../../core/git/scratch-repository.ts';
import { Keeper } from './keeper.ts';

const profile = () => mkdtempSync(join(tmpdir(), 'keeper-'));

async function open(folder: string) {
  const keeper = new Keeper(folder);
  await keeper.start();
  return keeper;
}

/** As the end of their programs lets go of all folders, however it came. */
function endAll(profile: string) {
  for (const name of readdirSync(profile).filter((name) => /^written(-\d+)?$/.test(name)))
    rmSync(join(profile, name, 'owner'), { force: true });
}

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

  const texts = { 'tarvik.chats.draft.a': 'from the other\nfrom one' };
  for (let starts = 0; starts < 3; starts++) {
    endAll(folder);
    expect((await open(folder)).texts).toEqual(texts);
  }
});

const draft = (message: string, amended: string | null = null) => JSON.stringify({ message, lent: '', amended });

test('what was begun in a checkout waits for whoever opens it first, and a broken look takes none of it twice', async () => {
  const folder = profile();
  const [one, other] = [await open(folder), await open(folder)];
  const place = 'tarvik.commit.draft./r';
  await one.keep(place, draft('Mend it', 'abc'));
  await one.keep('tarvik.merge:/r/a.txt', 'half');
  await one.keep('tarvik.commit.draft./r/inner', draft('Another'));
  await other.keep(place, draft('Mend it\n\nThe other half'));
  endAll(folder);

  const [first, second] = [await open(folder), await open(folder)];
  expect([first.texts, second.texts, await first.comeTo('/elsewhere')]).toEqual([{}, {}, {}]);
  // Two that look at once.
  const [here, inner] = await Promise.all([second.comeTo('/r'), first.comeTo('/r/inner')]);
  expect(Object.keys(here).sort()).toEqual([place, 'tarvik.merge:/r/a.txt']);
  expect(inner).toEqual({ 'tarvik.commit.draft./r/inner': draft('Another') });
  expect(await first.comeTo('/r')).toEqual({});
  const joined = second.texts;
  expect(JSON.parse(joined[place]!)).toEqual({ message: 'Mend it\n\nThe other half', lent: '', amended: 'abc' });

  // As if it had ended before the text was deleted where it came from.
  const third = await open(folder);
  await third.keep(place, draft('The other half', 'abc'));
  endAll(folder);
  const next = await open(folder);
  await next.comeTo('/r');
  expect(next.texts).toEqual(joined);
});

test('what was begun for an agent waits for the window that has its shell, whoever starts first', async () => {
  const folder = profile();
  const left = await open(folder);
  const place = 'tarvik.agents.unsent.shell';
  await left.keep(place, 'run the te');
  endAll(folder);
  const [first, second] = [await open(folder), await open(folder)];
  await first.bring(['tarvik.agents.unsent.other']);
  await second.bring([place]);
  expect([first.texts, second.texts]).toEqual([{}, { [place]: 'run the te' }]);
});

test('what was written in a worktree follows it, and is not for another that stands there now', async () => {
  const folder = profile();
  const repository = scratchRepository();
  const [before, after] = ['before', 'after'].map((name) => join(dirname(repository.root), name)) as [string, string];
  repository.git('commit', '--quiet', '--allow-empty', '-m', 'first');
  repository.git('worktree', 'add', '--quiet', before);
  const file = join(before, 'a.txt');
  writeFileSync(file, 'text');
  const left = await open(folder);
  await left.keep(`tarvik.commit.draft.${before}`, draft('Begun'));
  await left.files.begin(file, '', [[0, 0, 'my ']], 'text');
  repository.git('worktree', 'move', before, after);
  repository.git('worktree', 'add', '--quiet', '-b', 'next', before);
  writeFileSync(file, 'theirs');
  endAll(folder);

  const next = await open(folder);
  expect([await next.comeTo(before), await next.typedFiles(before), await next.versions(file)]).toEqual([{}, [], []]);
  expect(await next.comeTo(after)).toEqual({ [`tarvik.commit.draft.${after}`]: draft('Begun') });
  const moved = join(after, 'a.txt');
  expect(await next.typedFiles(after)).toEqual([moved]);
  endAll(folder);
  const last = await open(folder);
  expect(await last.versions(moved)).toMatchObject([{ content: 'my text', baseline: 'text' }]);

  // Its disk may be away. Only of a worktree that is removed nobody reads the message again.
  endAll(folder);
  const written = () =>
    readdirSync(folder, { recursive: true }).filter((name) => String(name).endsWith('.json')).length;
  const away = `${repository.root} away`;
  renameSync(repository.root, away);
  await open(folder);
  endAll(folder);
  renameSync(away, repository.root);
  expect(written()).toBe(1);
  repository.git('worktree', 'remove', '--force', after);
  await open(folder);
  expect(written()).toBe(0);

  // Another is made under its name: what was in no file stands apart, and is for no other project.
  endAll(folder);
  repository.git('worktree', 'add', '--quiet', '-b', 'third', after);
  const removed = join(`${after} (removed)`, 'a.txt');
  const elsewhere = scratchRepository().root;
  for (let starts = 0; starts < 2; starts++) {
    const [other, home] = [await open(folder), await open(folder)];
    expect(await other.typedFiles(elsewhere)).toEqual([]);
    expect([await home.comeTo(after), await home.versions(moved)]).toEqual([{}, []]);
    expect(await home.typedFiles(repository.root)).toEqual([removed]);
    // Whoever types on there begins anew.
    await home.files.begin(removed, '', [[0, 0, 'our ']], 'text');
    endAll(folder);
  }
});

test('what was written in a project whose folder was renamed is there in it, and in no copy of it', async () => {
  const folder = profile();
  const { root } = scratchRepository();
  const [renamed, copy] = [`${root} renamed`, `${root} copy`];
  const left = await open(folder);
  await left.keep(`tarvik.commit.draft.${root}`, draft('Begun'));
  await left.keep(`tarvik.merge:${root}/a.txt`, 'half');
  writeFileSync(join(root, 'a.txt'), 'text');
  await left.files.begin(join(root, 'a.txt'), '', [[0, 0, 'my ']], 'text');
  endAll(folder);
  cpSync(root, copy, { recursive: true });
  renameSync(root, renamed);
  const next = await open(folder);
  expect(await next.comeTo(copy)).toEqual({});
  expect(await next.typedFiles(copy)).toEqual([]);
  const found = { [`tarvik.commit.draft.${renamed}`]: draft('Begun'), [`tarvik.merge:${renamed}/a.txt`]: 'half' };
  expect(await next.comeTo(renamed)).toEqual(found);
  expect(await next.typedFiles(renamed)).toEqual([join(renamed, 'a.txt')]);
  endAll(folder);
  const last = await open(folder);
  expect(await last.comeTo(renamed)).toEqual(found);
  expect(await last.versions(join(renamed, 'a.txt'))).toMatchObject([{ content: 'my text' }]);
});

test('what goes on in a worktree that was made anew is there at the next start', async () => {
  const folder = profile();
  const repository = scratchRepository();
  const worktree = join(dirname(repository.root), 'tree');
  const place = `tarvik.commit.draft.${worktree}` as const;
  repository.git('commit', '--quiet', '--allow-empty', '-m', 'first');
  repository.git('worktree', 'add', '--quiet', worktree);
  const left = await open(folder);
  await left.keep(place, draft('Begun'));
  repository.git('worktree', 'remove', worktree);
  repository.git('worktree', 'add', '--quiet', worktree, 'tree');
  await left.keep(place, draft('Begun'));
  endAll(folder);
  expect(await (await open(folder)).comeTo(worktree)).toEqual({ [place]: draft('Begun') });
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
