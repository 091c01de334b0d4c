import { beforeEach, expect, test, vi } from 'vitest';
import { openTexts } from '../editor/open-texts.ts';
import type { AppState } from '../state/app-state.svelte.ts';
import { newApp } from '../state/testing.ts';

const ROOT = '/work/harbor';

/** The files by path, and what was asked of them in order. */
let disk: Map<string, string>;
let asked: string[];
let others: string[];
let refuses: string | null;
let meanwhile: () => void;
let app: AppState;

const noted =
  <A extends unknown[], R>(name: string, act: (...args: A) => R) =>
  async (...args: A) => {
    asked.push(`${name} ${args.flat().join(' ').replaceAll(`${ROOT}/`, '')}`);
    return refuses === name ? { ok: false, error: `No ${name} today.`, created: [] } : act(...args);
  };

function move(from: string, to: string, keep = false) {
  disk.set(to, disk.get(from)!);
  if (!keep) disk.delete(from);
}

const stampOf = (text: string) => ({ len: text.length, modifiedMs: 0, hash: text });

const bridge = {
  readFile: async (path: string) => {
    const content = disk.get(path) ?? '';
    return { path, content, languageId: 'plaintext', stamp: stampOf(content) };
  },
  saveFile: (path: string, text: string) =>
    noted('save', (path: string, text: string) => (disk.set(path, text), { ok: true, stamp: stampOf(text) }))(
      path,
      text,
    ),
  listDirectory: async (folder: string) =>
    [...disk.keys()]
      .filter((path) => path.startsWith(`${folder}/`))
      .map((path) => ({ path, name: path.slice(folder.length + 1), isDirectory: false, isHidden: false })),
  clipboard: { readFilePaths: async () => others },
  fileStamps: async (paths: string[]) => paths.map((path) => ({ path, exists: disk.has(path) })),
  files: {
    createFile: noted('create', (path: string) => (disk.set(path, ''), { ok: true })),
    rename: noted('rename', (from: string, to: string) => (meanwhile(), move(from, to), { ok: true })),
    usedSince: async () => null,
    trash: noted('trash', (path: string) => (move(path, `bin ${path}`), { ok: true, canRestore: true })),
    restore: noted('restore', (path: string) => (move(`bin ${path}`, path), { ok: true })),
    paste: noted('paste', (paths: string[], folder: string, moves: boolean) => {
      const created = paths.map((path) => `${folder}/${path.split('/').at(-1)}`);
      created.forEach((path, index) => disk.has(path) && (created[index] = path.replace('.', ' copy.')));
      paths.forEach((path, index) => move(path, created[index]!, !moves));
      return { ok: true, created };
    }),
  },
};

const at = (name: string) => `${ROOT}/${name}`;
const tabs = () => app.sections.paneGroups.map(({ items }) => items.map(({ id }) => id.replace(`${ROOT}/`, '')));

/** Opens a file in two panes and types into it. */
async function typeInto(name: string, text: string) {
  await app.documents.openFile(at(name));
  app.panes.splitPane('right');
  type(name, text);
}

function type(name: string, text: string) {
  let place = at(name);
  const open = {
    read: () => text,
    replace: () => {},
    append: () => false,
    moveTo(path: string) {
      openTexts.delete(place);
      openTexts.set((place = path), open);
    },
    close: () => openTexts.delete(place),
  };
  openTexts.set(place, open);
  app.saving.noteEdit(at(name));
}

beforeEach(async () => {
  localStorage.clear();
  openTexts.clear();
  disk = new Map([
    [at('a.txt'), 'a'],
    [at('b.txt'), 'b'],
  ]);
  [asked, others, refuses, meanwhile] = [[], [], null, () => {}];
  app = newApp(bridge);
  app.folder.workspace = { rootPath: ROOT, name: 'harbor', projects: [], detectionMs: 0, taskPrefix: '' };
  await app.tree.expandDirectory(ROOT);
});

test('a deleted file takes what was typed into it along, and nothing writes it back', async () => {
  vi.useFakeTimers();
  await typeInto('a.txt', 'a, and more');
  await app.files.trash(at('a.txt'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked).toEqual(['save a.txt a, and more', 'trash a.txt']);
  expect([disk.has(at('a.txt')), tabs(), app.documents.tabs]).toEqual([false, [[]], []]);
  await app.history.undo();
  expect(disk.get(at('a.txt'))).toBe('a, and more');
  vi.useRealTimers();
});

test('what somebody makes in the place of a file that has gone is not taken away with it', async () => {
  await app.files.createAt(ROOT, 'new', false);
  disk.delete(at('new'));
  refuses = 'trash';
  await app.history.undo();
  disk.set(at('new'), 'by an agent');
  refuses = null;
  await app.history.undo();
  expect([disk.get(at('new')), app.notice.statusMessage]).toEqual(['by an agent', 'No trash today.']);
});

test('a file changes its name only with all that was typed into it', async () => {
  await typeInto('a.txt', 'typed');
  refuses = 'save';
  await app.files.confirmRename(at('a.txt'), 'c.txt');
  expect([app.notice.statusMessage, asked, tabs()]).toEqual([
    'No save today.',
    ['save a.txt typed'],
    [['a.txt'], ['a.txt']],
  ]);
  refuses = null;
  await app.files.confirmRename(at('a.txt'), ' c.txt ');
  expect([disk.get(at('c.txt')), disk.has(at('a.txt')), tabs()]).toEqual(['typed', false, [['c.txt'], ['c.txt']]]);
  await expect.poll(() => app.documents.documentOf(at('c.txt'))?.content).toBe('typed');
  meanwhile = () => type('c.txt', 'typed on');
  await app.files.confirmRename(at('c.txt'), 'd.txt');
  await expect.poll(() => app.documents.documentOf(at('d.txt'))).toMatchObject({ content: 'typed on', dirty: true });
  refuses = 'rename';
  await app.history.undo();
  expect(app.history.next?.label).toBe('Rename');
});

test.each([
  ['what was cut here', true, ['/else/x.txt'], 'paste a.txt sub true', 'Moved'],
  ['then what another program copied', false, ['/else/x.txt'], 'paste /else/x.txt sub false', 'Pasted'],
  ['then what was copied here', false, [], 'paste a.txt sub false', 'Pasted'],
])('a paste takes %s', async (_, cut, elsewhere, request, said) => {
  if (cut) app.files.cutFiles([at('a.txt')]);
  else app.files.copyFiles([at('a.txt')]);
  // It may be meant for another worktree.
  app.folder.moved.tell({ root: ROOT, sameRepository: true, keepConsoles: false });
  others = elsewhere;
  disk.set('/else/x.txt', 'x');
  await app.files.pasteFiles(at('sub'));
  expect([asked, app.notice.statusMessage, app.files.fileClipboard === null]).toEqual([[request], said, cut]);
});

test('what was moved gets its own name back, where that is free', async () => {
  disk.set(at('sub/a.txt'), 'another');
  app.files.cutFiles([at('a.txt')]);
  await app.files.pasteFiles(at('sub'));
  expect(disk.get(at('sub/a copy.txt'))).toBe('a');
  await app.history.undo();
  expect([disk.get(at('a.txt')), disk.get(at('sub/a.txt'))]).toEqual(['a', 'another']);
});

test.each(['', '  ', 'a.txt'])('the name "%s" changes and creates nothing', async (name) => {
  await app.files.confirmRename(at('a.txt'), name);
  if (!name.trim()) {
    await app.files.beginCreate(false);
    await app.files.confirmCreate(name);
  }
  expect([asked, app.history.entries, app.files.creatingIn]).toEqual([[], [], null]);
});

test('a name that is refused stays to be mended', async () => {
  await app.files.beginCreate(false);
  app.files.beginRename(at('a.txt'));
  const fields = () => [app.files.creatingIn?.directory, app.files.renamingPath];
  [refuses] = ['create'];
  expect([await app.files.confirmCreate('no/new.txt'), fields()]).toEqual([false, [ROOT, at('a.txt')]]);
  [refuses] = ['rename'];
  expect([await app.files.confirmRename(at('a.txt'), 'b.txt'), fields()]).toEqual([false, [ROOT, at('a.txt')]]);
  [refuses] = [null];
  expect([await app.files.confirmCreate('new.txt'), await app.files.confirmRename(at('a.txt'), 'c.txt')]).toEqual([
    true,
    true,
  ]);
  expect(fields()).toEqual([undefined, null]);
});

test('the keys walk through the tree as it is unfolded', async () => {
  const entry = (path: string, isDirectory = false) => ({ path, name: path, isDirectory, isHidden: false });
  app.tree.expanded = new Map([
    [ROOT, [entry(at('src'), true), entry(at('z.txt'))]],
    [at('src'), [entry(at('src/deep'), true), entry(at('src/m.ts'))]],
    [at('src/deep'), []],
  ]);
  const chosen = () => app.tree.selectedPath?.replace(`${ROOT}/`, '');
  app.tree.moveSelection(-1);
  expect(chosen()).toBe('z.txt');
  app.tree.collapseSelection();
  expect(chosen()).toBe('z.txt');
  app.tree.moveSelection(-1);
  app.tree.collapseSelection();
  expect(chosen()).toBe('src');
  await app.tree.expandSelection();
  expect(chosen()).toBe('src/deep');
  await app.tree.expandSelection();
  expect(chosen()).toBe('src/m.ts');
  app.tree.selectedPath = at('src');
  app.tree.collapseSelection();
  expect([...app.tree.expanded.keys()]).toEqual([ROOT]);
  app.tree.selectedPath = null;
  app.tree.expanded = new Map([...app.tree.expanded, [at('src'), []]]);
  await app.tree.activateSelection();
  expect([chosen(), app.tree.isExpanded(at('src'))]).toEqual(['src', false]);
});

test.each([
  ['/work/harbor/src/../a.txt', true],
  ['/work/harbor/../other/a.txt', false],
  ['/work/harbor-two/a.txt', false],
])('the link %s leads into the project: %s', (path, leads) => {
  app.terminals.openLinkedFile(path);
  expect(app.notice.statusMessage === 'That file is outside the project').toBe(!leads);
});
