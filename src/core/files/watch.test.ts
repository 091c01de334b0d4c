import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  type FSWatcher,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FolderWatch } from './watch.ts';

/** What the system was asked to watch: it may refuse that later. */
const asked = vi.hoisted(() => [] as FSWatcher[]);
vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>();
  const watch = (...args: Parameters<typeof real.watch>) => {
    asked.push(real.watch(...args));
    return asked.at(-1)!;
  };
  return { ...real, watch };
});
const WAYS = [
  ['each folder by itself', false],
  ['a tree at once, as on a Mac', true],
] as const;

let base: string;
let root: string;
let watch: FolderWatch | null = null;

beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'watch-')));
  root = join(base, 'project');
  mkdirSync(root);
});
afterEach(() => watch?.stop());

const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.org', ...args], { cwd: folder, stdio: 'pipe' });
const write = (path: string, text = 'text') => writeFileSync(join(root, path), text);

/** Waits until all of these were reported, and answers everything reported so far. */
async function reported(...paths: string[]): Promise<string[]> {
  const all = new Set<string>();
  const missing = async () => {
    for (const path of (await watch!.next(500))?.paths ?? []) all.add(path);
    return paths.filter((path) => !all.has(join(root, path)));
  };
  await expect.poll(missing).toEqual([]);
  return [...all];
}

/** Writes to a file until that is reported: it may take a moment until its folder is watched. */
async function reportedSoon(path: string): Promise<void> {
  let tries = 0;
  const seen = async () => {
    write(path, String(tries++));
    return (await watch!.next(200))?.paths.includes(join(root, path)) ?? false;
  };
  await expect.poll(seen).toBe(true);
}

test.each(WAYS)('files in folders that were just made, moved in or renamed, %s', async (_way, byTree) => {
  mkdirSync(join(root, 'old/deep'), { recursive: true });
  watch = await FolderWatch.start(root, () => {}, 1, byTree);

  mkdirSync(join(root, 'a/b/c'), { recursive: true });
  write('a/b/c/first.txt');
  await reported('a', 'a/b/c/first.txt');
  write('a/b/c/first.txt', 'again');
  await reported('a/b/c/first.txt');

  mkdirSync(join(base, 'elsewhere/x/y'), { recursive: true });
  renameSync(join(base, 'elsewhere'), join(root, 'moved in'));
  await reported('moved in/x/y');
  write('moved in/x/y/file.txt');
  await reported('moved in/x/y/file.txt');

  renameSync(join(root, 'old'), join(root, 'new'));
  await reported('old', 'new/deep');
  write('new/deep/file.txt');
  expect(await reported('new/deep/file.txt')).not.toContain(join(root, 'old/deep/file.txt'));
});

test.each(WAYS)('a folder that was made anew in the place of the old one, %s', async (_way, byTree) => {
  watch = await FolderWatch.start(root, () => {}, 1, byTree);
  rmSync(root, { recursive: true });
  await watch.next(500);
  mkdirSync(root);
  await reportedSoon('a.txt');
});

test.each(WAYS)("git's own state, also of a linked worktree, and nothing that it ignores, %s", async (_way, byTree) => {
  write('.gitignore', 'build/\ndist/\n');
  write('a.txt');
  git(root, 'init', '-q', '-b', 'main');
  git(root, 'add', '.');
  git(root, 'commit', '-qm', 'first');
  git(root, 'worktree', 'add', '-q', '-b', 'topic', join(base, 'linked'));

  for (const folder of [root, join(base, 'linked')]) {
    root = folder;
    for (const folder of ['build/deep', 'dist/deep']) mkdirSync(join(root, folder), { recursive: true });
    watch = await FolderWatch.start(root, () => {}, 1, byTree);
    write('build/deep/out.txt');
    git(root, 'commit', '-q', '--allow-empty', '-m', 'second');
    git(root, 'branch', `feature/of-${folder.length}`);
    const paths = await reported(`.git/refs/heads/feature/of-${folder.length}`);
    expect(paths.filter((path) => /\.lock$|objects|logs|build|worktrees/.test(path))).toEqual([]);

    watch.follow(join(root, 'build'));
    rmSync(join(root, 'build'), { recursive: true });
    await reported('build/deep');
    mkdirSync(join(root, 'build'));
    write('build/new.txt');
    await reported('build/new.txt');

    write('.gitignore', 'build/\n');
    await reportedSoon('dist/deep/late.txt');
    watch.stop();
  }
});

test.each(WAYS)('a worktree whose repository was away as it was opened, %s', async (_way, byTree) => {
  const [main, away] = [join(base, 'main'), join(base, 'away')];
  git(base, 'init', '-q', main);
  git(main, 'commit', '-q', '--allow-empty', '-m', 'first');
  git(main, 'worktree', 'add', '-q', '-b', 'topic', join(root, 'linked'));
  root = join(root, 'linked');
  renameSync(main, away);
  watch = await FolderWatch.start(root, () => {}, 1, byTree);
  const waiting = watch.next(60_000);
  renameSync(away, main);
  expect((await waiting) ?? (await watch.next(60_000))).toMatchObject({ bulk: true });
  git(root, 'branch', 'made-later');
  await reported('.git/refs/heads/made-later');
});

test('a large folder is in use before all of it is watched: what was written there meanwhile is asked of git', async () => {
  git(root, 'init', '-q');
  for (let at = 0; at < 1_100; at++) mkdirSync(join(root, `folder-${at}`, 'below'), { recursive: true });
  watch = await FolderWatch.start(root, () => {});
  write('folder-1099/below/early.txt');
  await reported('.git/index');
});

test('more changes than can be listed, and more than the system keeps', async () => {
  git(root, 'init', '-q', '-b', 'main');
  git(root, 'commit', '-q', '--allow-empty', '-m', 'empty');
  git(root, 'checkout', '-q', '-b', 'full');
  for (let at = 0; at < 1000; at++) {
    if (at % 100 === 0) mkdirSync(join(root, `folder ${at / 100}`));
    write(`folder ${Math.floor(at / 100)}/${at}.txt`);
  }
  git(root, 'add', '.');
  git(root, 'commit', '-qm', 'full');
  git(root, 'checkout', '-q', 'main');

  watch = await FolderWatch.start(root, () => {});
  git(root, 'checkout', '-q', 'full');
  // On a busy machine the first of them may arrive alone.
  let changes;
  do changes = await watch.next(60_000);
  while (changes && !changes.bulk);
  expect(changes).toMatchObject({ bulk: true, paths: [] });

  write('.git/info/exclude', 'out/\n');
  mkdirSync(join(root, 'out'));
  watch.follow(join(root, 'out'));
  // Nothing here can read events while this runs: the system drops the last ones, the new folder among them.
  for (let at = 0; at < 17_000; at++) chmodSync(join(root, `folder ${at % 2}`), 0o755);
  mkdirSync(join(root, 'late'));
  await reportedSoon('late/file.txt');
  await reportedSoon('out/file.txt');
});

test.each(WAYS)('a commit in a submodule, wherever git keeps its files, %s', async (_way, byTree) => {
  git(root, 'init', '-q', '-b', 'main');
  git(base, 'init', '-q', 'library');
  git(join(base, 'library'), 'commit', '-q', '--allow-empty', '-m', 'first');
  git(root, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', join(base, 'library'), 'sub');
  git(base, 'clone', '-q', 'library', join(root, 'cloned'));
  watch = await FolderWatch.start(root, () => {}, 1, byTree);
  for (const name of ['sub', 'cloned']) {
    git(join(root, name), 'commit', '-q', '--allow-empty', '-m', 'second');
    await reported(name);
  }
});

test('a Mac has one watch for a checkout, and what it refused is watched again', async () => {
  for (let at = 0; at < 100; at++) mkdirSync(join(root, `folder ${at}`));
  git(root, 'init', '-q');
  asked.length = 0;
  watch = await FolderWatch.start(root, () => {}, 1, true);
  expect(asked).toHaveLength(1);
  asked[0]!.emit('error', Object.assign(new Error('too many open files'), { code: 'EMFILE' }));
  write('folder 99/unseen.txt');
  await expect.poll(() => watch!.next(500)).toMatchObject({ bulk: true });
  await reportedSoon('folder 99/seen.txt');
});
