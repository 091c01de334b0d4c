import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { core, type NativeCore } from '../../core/core.ts';
import { Devices } from '../devices/devices.ts';
import { WorkspaceService } from '../workspace/workspace-service.ts';
import { FolderLists } from './folder-lists.ts';
import { FolderWatch } from './folder-watch.ts';
import { FolderOpener } from './open-folder.ts';
import { OpenedFolders } from './opened-folders.ts';

let base: string;
let native: NativeCore;
let workspace: WorkspaceService;
let folders: OpenedFolders;
let watch: FolderWatch;
let lists: FolderLists;
let opener: FolderOpener;
let title: string;
let changed: string[];

const at = (path: string) => join(base, path);
const recent = () => JSON.parse(readFileSync(at('profile/recent-folders.json'), 'utf8'));
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.org', ...args], { cwd: folder, stdio: 'pipe' });

beforeEach(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'open-')));
  for (const folder of ['plain', 'harbor/src']) mkdirSync(at(folder), { recursive: true });
  git(at('harbor'), 'init', '-q', '-b', 'main');
  git(at('harbor'), 'commit', '-q', '--allow-empty', '-m', 'first');
  native = { ...core };
  changed = [];
  title = '';
  workspace = new WorkspaceService(() => native, new Devices(() => native, { simulatorHelper: '', xcrun: '' }));
  watch = new FolderWatch(
    () => native,
    ({ paths }) => changed.push(...paths),
  );
  lists = new FolderLists(at('profile'));
  folders = new OpenedFolders(() => native);
  const entitle = (text: string) => (title = text);
  opener = new FolderOpener({ native: () => native, folders, workspace, watch, lists, entitle });
  return () => watch.stop();
});

test('what a folder is called, belongs to and is remembered as', async () => {
  git(at('harbor'), 'worktree', 'add', '-q', '-b', 'topic', at('harbor-topic'));
  git(base, 'clone', '-q', '--bare', 'harbor', 'bare.git');
  git(at('bare.git'), 'worktree', 'add', '-q', '-b', 'other', at('of bare'));
  symlinkSync(at('plain'), at('link'));
  writeFileSync(at('file'), '');

  const cases: [path: string, name: string, repository: string | undefined, remembered: string][] = [
    ['plain', 'plain', undefined, 'plain'],
    ['link', 'plain', undefined, 'plain'],
    ['harbor', 'harbor', 'harbor', 'harbor'],
    ['harbor/src', 'src', 'harbor', 'harbor/src'],
    ['harbor-topic', 'harbor', 'harbor', 'harbor'],
    ['of bare', 'bare.git', 'bare.git', 'of bare'],
  ];
  for (const [path, name, repository, remembered] of cases) {
    const opened = await opener.open(at(path));
    expect([opened?.rootPath, opened?.name]).toEqual([realpathSync(at(path)), name]);
    expect(opened?.repository).toBe(repository && at(repository));
    expect([title, recent()[0]]).toEqual([`${name}, Tarvik`, at(remembered)]);
  }
  expect(recent()).toEqual(['of bare', 'harbor', 'harbor/src', 'plain'].map(at));

  for (const path of [at('file'), at('missing'), 'plain', null, 7]) expect(await opener.open(path)).toBeNull();
  expect([workspace.rootPath, title]).toEqual([at('of bare'), 'bare.git, Tarvik']);
});

/** Where each of the services that depend on the open folder believes itself to be. */
async function everywhere(): Promise<string[]> {
  const allowed = ['plain', 'harbor'].filter((folder) => native.isAllowed(at(folder)));
  changed.length = 0;
  for (const folder of ['plain', 'harbor']) writeFileSync(at(`${folder}/new.txt`), String(Math.random()));
  while (changed.length === 0) await new Promise((resolve) => setTimeout(resolve, 20));
  const watched = new Set(changed.map((path) => path.slice(base.length + 1).split('/')[0]!));
  const repository = (await folders.git()).gitRoot() === at('harbor') ? 'harbor' : 'plain';
  return [workspace.rootPath!.slice(base.length + 1), title.split(',')[0]!, repository, ...allowed, ...watched];
}

test('the folder asked for last is open everywhere, however long the others take', async () => {
  const gitOpen = native.gitOpen;
  native.gitOpen = async (folder) => {
    if (folder === at('plain')) await new Promise((resolve) => setTimeout(resolve, 100));
    return gitOpen(folder);
  };
  const opened = await Promise.all([opener.open(at('plain')), opener.open(at('harbor'))]);
  expect(opened.map((folder) => folder?.name)).toEqual(['plain', 'harbor']);
  expect(await everywhere()).toEqual(Array(5).fill('harbor'));
});

test('an opening that fails leaves the folder open that was', async () => {
  await opener.open(at('harbor'));
  native.detectWorkspace = async () => {
    throw new Error('No detection.');
  };
  await expect(opener.open(at('plain'))).rejects.toThrow('No detection.');
  expect(await everywhere()).toEqual(Array(5).fill('harbor'));
  expect(recent()).toEqual([at('harbor')]);
});

test('git stays in the folder that is named, and answers only for those that were opened', async () => {
  git(at('harbor'), 'worktree', 'add', '-q', '-b', 'topic', at('harbor-topic'));
  git(at('plain'), 'init', '-q');
  await expect(folders.git(at('harbor'))).rejects.toThrow('was not opened');
  expect(await (await folders.git()).gitStatus()).toBeNull();

  await opener.open(at('harbor'));
  await opener.open(at('plain'));
  expect([undefined, at('plain'), at('harbor')].map((folder) => folders.isOpen(folder))).toEqual([true, true, false]);
  expect(await (await folders.git(at('harbor'))).gitCreateBranch('made', true)).toMatchObject({ ok: true });
  expect(await (await folders.git(at('harbor-topic'))).gitStatus()).toMatchObject({ branch: 'topic' });
  expect(await (await folders.git()).gitStatus()).toMatchObject({ root: at('plain') });
  for (const folder of [at('harbor/src'), base, '/', 7, {}]) await expect(folders.git(folder)).rejects.toThrow();
});

test('a folder that was renamed, or one above it, is found beside its old place', async () => {
  git(at('harbor'), 'worktree', 'add', '-q', '-b', 'topic', at('harbor-topic'));
  for (const folder of ['shelf/plain', 'shelf/harbor/app']) mkdirSync(at(folder), { recursive: true });
  git(at('shelf/harbor'), 'init', '-q');
  const opened = ['harbor', 'harbor/src', 'plain', 'harbor-topic', 'shelf/plain', 'shelf/harbor/app'];
  for (const folder of opened) await opener.open(at(folder));
  // Each is told once.
  const found = () =>
    Object.fromEntries(opened.map((folder) => [folder, folders.renamed(at(folder))]).filter(([, to]) => to !== null));
  expect(found()).toEqual({});

  writeFileSync(at('a file'), '');
  for (const folder of ['harbor', 'plain', 'harbor-topic', 'shelf']) renameSync(at(folder), at(`now ${folder}`));
  // Another project in the old place.
  git(base, 'init', '-q', at('harbor'));
  symlinkSync(at('now plain'), at('link'));
  expect(found()).toEqual({
    harbor: [at('harbor'), at('now harbor')],
    'harbor/src': [at('harbor'), at('now harbor')],
    plain: [at('plain'), at('now plain')],
    'shelf/plain': [at('shelf/plain'), at('now shelf/plain')],
    'shelf/harbor/app': [at('shelf/harbor'), at('now shelf/harbor')],
  });

  expect(found()).toEqual({});

  // Moved far away, it is found once somebody has opened it there.
  await opener.open(at('now harbor'));
  mkdirSync(at('far/away'), { recursive: true });
  renameSync(at('now harbor'), at('far/away/harbor'));
  expect(folders.renamed(at('now harbor'))).toBeNull();
  await opener.open(at('far/away/harbor'));
  expect(folders.renamed(at('now harbor'))).toEqual([at('now harbor'), at('far/away/harbor')]);
  renameSync(at('far/away/harbor'), at('now harbor'));

  // A part of a repository is a project, too.
  renameSync(at('now harbor'), at('harbor/again'));
  await opener.open(at('harbor/again/src'));
  renameSync(at('harbor/again/src'), at('harbor/again/source'));
  expect(folders.renamed(at('harbor/again/src'))).toEqual([at('harbor/again/src'), at('harbor/again/source')]);
});
