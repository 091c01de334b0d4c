import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FileStamp } from '../../shared/files.ts';
import type { OpenedWorkspace } from '../../shared/folder.ts';
import type { GitStatus } from '../../shared/git.ts';
import { type Typed, versionOf } from '../../shared/typed-text.ts';
import { openTexts } from './open-texts.ts';
import { troubleOf } from './trouble.ts';
import type { Checkout } from '../git/checkout.svelte.ts';
import type { AppState } from '../state/app-state.svelte.ts';
import { readText } from '../state/storage.ts';
import { newApp, useBridge } from '../state/testing.ts';

// Also the print of a text is the text.
vi.mock('../../shared/typed-text.ts', async (original) => ({
  ...(await original<object>()),
  printOf: async (text: string) => text,
}));

/** A disk whose answers take as long as a test says, and that may refuse to be written. */
const disk = {
  files: new Map<string, { text: string; at: number }>(),
  links: new Map<string, string>(),
  clock: 0,
  refuses: null as string | null,
  readTakes: [] as number[],
  writeTakes: [] as number[],
  reads: [] as string[],
  /** How many whole texts came here to be written. */
  texts: 0,
  /** What the last save put in the place of which text. */
  last: { over: undefined as string | undefined, text: '' },
  hasTyped: true,
  write(path: string, text: string) {
    this.clock = Math.max(this.clock + 1, Date.now());
    this.files.set(path, { text, at: this.clock });
  },
};
const after = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));

const stampOf = ({ text, at }: { text: string; at: number }) => ({ len: text.length, modifiedMs: at, hash: text });

/** What was typed, as the main process has it: here the hash of a text is the text itself. */
const kept = new Map<string, { hash: string; baseline: string; typed: Typed[] }>();
const keeper = {
  async beginTyped(path: string, hash: string, typed: Typed[], baseline?: string) {
    const isKnown = [disk.files.get(path)?.text, kept.get(path)?.hash].includes(hash);
    if (baseline === undefined && !isKnown) return false;
    // A whole text takes a moment.
    if (baseline !== undefined) await after();
    kept.set(path, { hash, baseline: baseline ?? hash, typed: structuredClone(typed) });
    return true;
  },
  async addTyped(path: string, hash: string, after: number, typed: Typed[]) {
    const known = kept.get(path);
    if (known?.hash !== hash || known.typed.length !== after) return false;
    return known.typed.push(...structuredClone(typed)) > 0;
  },
  dropTyped: async (path: string) => void kept.delete(path),
  moved: async () => {},
  typedFiles: async () => [...kept.keys()],
  async versions(path: string) {
    const { baseline, typed } = kept.get(path) ?? {};
    if (!typed) return [];
    const version = versionOf(baseline!, typed, disk.files.get(path)?.text ?? null);
    return [{ ...version, stamp: stampOf({ text: version.baseline, at: 0 }) }];
  },
};

async function save(path: string, text: string, over?: string) {
  await after(disk.writeTakes.shift());
  if (disk.refuses === path) return { ok: false, error: 'The disk is full.' };
  const now = disk.files.get(path)?.text;
  const isOurs = disk.last.over === over && disk.last.text === now;
  if (over !== undefined && now !== over && !isOurs)
    return { ok: false, changed: true, error: 'Somebody else was quicker.' };
  disk.last = { over, text };
  disk.write(path, text);
  if (kept.get(path)?.typed.at(-1) === 'saving') kept.delete(path);
  return { ok: true, stamp: stampOf(disk.files.get(path)!) };
}

const bridge = {
  keeper,
  window: { close: () => {}, stay: vi.fn() },
  async readFile(path: string) {
    disk.reads.push(path);
    const file = disk.files.get(path);
    await after(disk.readTakes.shift());
    const place = { path: disk.links.get(path) ?? path, top: null };
    const answer = { path, place, content: file?.text ?? '', languageId: 'plaintext' };
    return file ? { ...answer, stamp: stampOf(file) } : { ...answer, error: 'It is gone.' };
  },
  async readAdded(path: string, { hash }: { hash: string }) {
    const file = disk.files.get(path)!;
    return file.text.startsWith(hash) ? { text: file.text.slice(hash.length), stamp: stampOf(file) } : null;
  },
  async saveTyped(path: string, print: string, over: string) {
    const { baseline, typed = [] } = kept.get(path) ?? {};
    const { content } = versionOf(baseline ?? '', typed.slice(0, typed.lastIndexOf('saving')), null);
    if (disk.hasTyped && print === content) return save(path, content, over);
    await after(disk.writeTakes.shift());
    return null;
  },
  saveFile(path: string, text: string, over?: string) {
    disk.texts += 1;
    return save(path, text, over);
  },
  runTask: async (path: string) => {
    disk.reads.push(`run with ${disk.files.get(path)!.text}`);
    return { ok: true };
  },
  fileStamps: async (paths: string[]): Promise<FileStamp[]> =>
    paths.map((path) => {
      const file = disk.files.get(path);
      return file ? { path, exists: true, ...stampOf(file) } : { path, exists: false, len: 0 };
    }),
};

let app: AppState;

/** What the code editor does with a file that it shows. */
function edit(path: string) {
  let text = app.documents.documentOf(path)!.content;
  openTexts.set(path, {
    read: () => text,
    replace(next) {
      text = next;
      app.saving.noteEdit(path);
    },
    append: (added) => (text += added) !== '',
    moveTo: () => {},
    close: () => openTexts.delete(path),
  });
  return {
    type(letters: string, behind = text) {
      const at = text.indexOf(behind) + behind.length;
      text = text.slice(0, at) + letters + text.slice(at);
      app.saving.noteEdit(path, [[at, 0, letters]]);
    },
    text: () => text,
  };
}

async function open(...paths: string[]) {
  for (const path of paths) {
    disk.write(path, 'text');
    const opened = app.documents.openFile(path);
    await vi.runAllTimersAsync();
    await opened;
  }
  return paths.map(edit);
}

/** Somebody else writes a file, and the page hears of it. */
function writeOutside(path: string, text: string) {
  disk.write(path, text);
  void app.saving.reloadOpenFiles(new Set([path]));
}

const tabs = () => app.sections.paneGroups.flatMap((group) => group.items.map((item) => item.id));
const dirty = () => app.documents.tabs.filter((tab) => tab.dirty).map((tab) => tab.id);
const later = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
  Object.assign(disk, {
    clock: 0,
    files: new Map(),
    links: new Map(),
    refuses: null,
    readTakes: [],
    writeTakes: [],
    reads: [],
    texts: 0,
    hasTyped: true,
  });
  openTexts.clear();
  kept.clear();
  app = newApp(bridge);
});
afterEach(() => void vi.useRealTimers());

test('typing marks a file at once and is written a moment after it pauses', async () => {
  const [a] = await open('/a');
  a!.type('1');
  expect(dirty()).toEqual(['/a']);
  await later(900);
  a!.type('2');
  await later(900);
  expect(disk.files.get('/a')!.text).toBe('text');
  await later(200);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['text12', []]);
});

test.each([true, false])('hooks hide a file and put it back, and nothing is saved between (autosave: %s)', async (on) => {
  const [a, b] = await open('/a', '/b');
  app.saving.autoSave = on;
  let end = () => {};
  const hooks = app.saving.withHooks('/', () => new Promise<void>((resolve) => (end = resolve)));
  disk.write('/a', 'hidden');
  await app.saving.reloadOpenFiles(null);
  a!.type('1');
  b!.type('2');
  await later(3_000);
  await app.saving.saveActive();
  expect(app.notice.statusMessage).toBe('A commit is running. This is saved when it is done.');
  // As when the window loses the keyboard, or a task begins.
  await app.saving.saveAll();
  app.sections.removeEverywhere('/b');
  app.saving.releaseTab('/b', true);
  await later(3_000);
  expect([a!.text(), disk.files.get('/a')!.text, disk.files.get('/b')!.text]).toEqual(['text1', 'hidden', 'text']);
  disk.write('/a', 'text');
  end();
  await hooks;
  await later(1_100);
  expect([disk.files.get('/a')!.text, disk.files.get('/b')!.text, dirty()]).toEqual(['text1', 'text2', []]);
});

test('a page that opens while a commit runs waits for its hooks, too', async () => {
  const [a] = await open('/a');
  const [taskId, nothing] = ['tarvik:commit', { output: [], exits: [], problems: [], resets: [] }];
  app.tasks.applyTaskBatch({ ...nothing, running: [taskId], commits: [{ taskId, root: '/' }] });
  a!.type('1');
  await later(3_000);
  expect(disk.files.get('/a')!.text).toBe('text');
  app.tasks.applyTaskBatch({ ...nothing, exits: [{ taskId, code: 0, cancelled: false }] });
  await later(1_100);
  expect(disk.files.get('/a')!.text).toBe('text1');
});

test('what is typed waits for the hooks of a commit also when somebody renames their folder', async () => {
  const [a] = await open('/old/a');
  let end = () => {};
  const hooks = app.saving.withHooks('/old', () => new Promise<void>((resolve) => (end = resolve)));
  a!.type('1');
  disk.files.set('/new/a', disk.files.get('/old/a')!);
  disk.files.delete('/old/a');
  app.worktrees.displaced.tell({ record: '', from: '/old', to: '/new', isGone: false });
  await later(3_000);
  expect(disk.files.get('/new/a')!.text).toBe('text');
  end();
  await hooks;
  await later(1_100);
  expect(disk.files.get('/new/a')!.text).toBe('text1');
});

test('what others wrote stays on disk when it is undone while a save is on its way', async () => {
  const [a] = await open('/a');
  disk.writeTakes = [500];
  a!.type('1');
  await later(1_100);
  a!.type('2');
  app.saving.noteUndo('/a', true);
  await later(3_000);
  expect([disk.files.get('/a')!.text, app.documents.documentOf('/a')!.standing]).toEqual(['text1', 'undone']);
});

test('whoever types without a pause, or saves by hand, loses no more than a moment of it', async () => {
  const [a] = await open('/a');
  const versions = () => keeper.versions('/a');
  for (let letter = 0; letter < 20; letter++) {
    a!.type(String(letter % 10));
    await later(500);
  }
  expect(disk.files.get('/a')!.text).toBe('text');
  expect(await versions()).toMatchObject([{ baseline: 'text', content: 'text01234567890123456789' }]);
  disk.writeTakes = [5_000];
  await later(600);
  a!.type('!');
  await later(1_100);
  // What was sent to the file is the beginning of what was typed since, wherever everything ends.
  expect(await versions()).toMatchObject([{ baseline: 'text', content: 'text01234567890123456789!' }]);
  disk.write('/a', 'text01234567890123456789');
  expect(await versions()).toMatchObject([{ baseline: 'text01234567890123456789' }]);
  disk.write('/a', 'text');
  await later(10_000);
  expect([disk.files.get('/a')!.text, kept.size]).toEqual(['text01234567890123456789!', 0]);
});

test('a file that several ask for at once is read and taken up once', async () => {
  disk.write('/a', 'text');
  kept.set('/a', { hash: 'text', baseline: 'text', typed: [[4, 0, '1']] });
  for (let times = 0; times < 3; times++) void app.documents.openFile('/a');
  await later(10);
  // A second taking up would end what is typed into the first meanwhile.
  expect([app.documents.documentOf('/a')!.content, disk.reads]).toEqual(['text1', ['/a']]);
});

test('the save key writes the last letter too, and a letter typed during the write stays unsaved until its own', async () => {
  const [a] = await open('/a', '/b');
  a!.type('1');
  disk.writeTakes = [50];
  const saved = app.saving.saveActive();
  await later(10);
  a!.type('2');
  await later(50);
  await saved;
  expect([disk.files.get('/a')!.text, dirty(), app.saving.hasUnsaved]).toEqual(['text1', ['/a'], true]);
  await later(2_000);
  expect([disk.files.get('/a')!.text, dirty(), app.saving.hasUnsaved]).toEqual(['text12', [], false]);
});

test('two writes of one file end in the order in which they were asked for', async () => {
  const [a] = await open('/a');
  disk.writeTakes = [500, 0];
  a!.type('1');
  void app.saving.saveAll();
  await later(10);
  a!.type('2');
  const all = app.saving.saveAll();
  await later(1_000);
  await all;
  expect(disk.files.get('/a')!.text).toBe('text12');
});

test('a file that cannot be written is said, kept and tried again, and the others are saved all the same', async () => {
  const [a, b] = await open('/a', '/b');
  disk.refuses = '/a';
  a!.type('1');
  await later(1_100);
  expect([app.notice.statusMessage, dirty()]).toEqual(['The disk is full.', ['/a']]);
  b!.type('1');
  await later(30_000);
  // It is said for as long as it is so, and not again and again.
  expect([disk.files.get('/b')!.text, app.notice.statusMessage]).toEqual(['text1', 'The disk is full.']);
  expect(app.saving.unwritten.map(({ unwritten }) => unwritten)).toEqual(['The disk is full.']);
  disk.refuses = null;
  await later(5_100);
  expect([disk.files.get('/a')!.text, app.saving.unwritten]).toEqual(['text1', []]);

  // What could not be written is taken back, or others bring the file to what stands here.
  const takenBack = () => openTexts.get('/a')!.replace('text1');
  for (const settle of [takenBack, () => writeOutside('/a', 'text12')]) {
    disk.refuses = '/a';
    a!.type('2');
    await later(1_100);
    expect(app.saving.unwritten).toHaveLength(1);
    settle();
    await later(400);
    expect([app.saving.unwritten, dirty()]).toEqual([[], []]);
  }
});

test('a file that cannot be saved holds up only what is about it', async () => {
  const [a] = await open('/a');
  disk.refuses = '/a';
  a!.type('1');
  const stage = (...paths: string[]) =>
    app.folder.changing(
      async () => ({ ok: true }),
      (path) => paths.includes(path),
    );
  const outcomes = Promise.all([stage('/b'), stage('/a', '/b')]);
  await later(1_000);
  expect(await outcomes).toEqual([{ ok: true }, { ok: false, error: 'Not saved yet: a' }]);

  // It lies in another checkout.
  app.folder.workspace = { rootPath: '/elsewhere' } as OpenedWorkspace;
  const there = stage('/a');
  await later(1_000);
  expect(await there).toEqual({ ok: true });
});

test('a file follows what others write, in whatever order the answers come', async () => {
  const [a] = await open('/a');
  disk.readTakes = [300, 20];
  writeOutside('/a', 'first');
  await later(100);
  writeOutside('/a', 'second');
  await later(1_000);
  expect([a!.text(), app.documents.documentOf('/a')!.content, dirty()]).toEqual(['second', 'second', []]);
  // One look more is enough to see that nothing moved since.
  disk.reads = [];
  await app.saving.reloadOpenFiles(null);
  expect(disk.reads).toEqual([]);
  expect(disk.files.get('/a')!.text).toBe('second');
});

test('what is typed and what others write meanwhile stand together, whoever comes first', async () => {
  const [a] = await open('/a');
  writeOutside('/a', 'one\ntwo\n');
  await later(10);
  // The news comes while one types.
  a!.type('mine');
  writeOutside('/a', 'ONE\ntwo\n');
  await later(10);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual(['ONE\ntwo\nmine', 'ONE\ntwo\n']);
  await later(1_100);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['ONE\ntwo\nmine', []]);

  // The save comes before the news.
  a!.type('!');
  disk.write('/a', 'ONE\nTWO\nmine');
  await later(1_100);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual(Array(2).fill('ONE\nTWO\nmine!'));

  // Somebody had read the file before our save, and writes after it.
  a!.type('?');
  void app.saving.saveAll();
  await later(10);
  writeOutside('/a', 'one\nTWO\nmine!');
  await later(1_100);
  expect([a!.text(), disk.files.get('/a')!.text, dirty()]).toEqual([...Array(2).fill('one\nTWO\nmine!?'), []]);
  a!.type('.');
  void app.saving.saveAll();
  await later(10);
  // Whoever has a line where mine stood had not read mine: it is as new as theirs.
  writeOutside('/a', 'one\nTWO\ntheirs');
  await later(1_100);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual(Array(2).fill('one\nTWO\nmine!?.\ntheirs'));
});

test('what is typed into a file that others deleted stays when another one takes its name', async () => {
  const [b, a] = await open('/b', '/a');
  writeOutside('/a', 'another');
  disk.files.delete('/b');
  b!.type(', and unsaved');
  void app.saving.reloadOpenFiles(null);
  await later(5_000);
  a!.type(', and late');
  disk.write('/b', 'another');
  disk.files.delete('/a');
  // As the rename left it.
  app.documents.documentOf('/a')!.stamp = stampOf(disk.files.get('/b')!);
  void app.saving.followMove('/a', '/b');
  await later(5_000);
  expect([tabs(), disk.files.get('/b')!.text]).toEqual([['/b'], 'another, and late']);
  expect(app.documents.documentOf('/b')).toMatchObject({ content: 'text, and unsaved', standing: 'conflict' });
});

test('what a formatter makes of a text right after its save takes its place, while one types on', async () => {
  const [a] = await open('/a');
  a!.type('\nlet one=1;  \nif(one){  ');
  void app.saving.saveAll();
  await later(10);
  a!.type('\n  two();');
  writeOutside('/a', 'text\nlet one = 1;\nif (one) {\n');
  await later(1_100);
  const both = 'text\nlet one = 1;\nif (one) {\n  two();';
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual([both, both]);
});

test('a formatter that read an empty line makes the text before it, and takes no word that was typed since', async () => {
  const [a] = await open('/a');
  for (const letters of ['\n', 'one = 1']) {
    a!.type(letters);
    await later(1_100);
  }
  writeOutside('/a', 'text');
  await later(2_000);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual(['text\none = 1', 'text\none = 1']);
});

test('what is typed behind a space that a formatter took away and the editor spared is kept in its line', async () => {
  const [a] = await open('/a');
  const shown = openTexts.get('/a')!;
  const { replace } = shown;
  shown.replace = (text) => replace(text.replace('one', 'one  '));
  writeOutside('/a', 'one\ntwo');
  await later(1_000);
  a!.type('three', 'one  ');
  await later(600);
  expect(await keeper.versions('/a')).toMatchObject([{ content: 'one  three\ntwo' }]);
});

test('whenever a formatter reads and writes, each typed word stays, once', async () => {
  let seed = 1;
  const below = (end: number) => (seed = (seed * 48_271) % 2_147_483_647) % end;
  const laidOut = (text: string) =>
    text
      .replace(/[ \t]+$/gm, '')
      .replace(/\s?=\s?/g, ' = ')
      .replace(/\n+$/, '\n');
  const words = '\nlet one=1;  \n\nlet two=one  +2;\nif(two){  \nreturn 7;  \n}\n';
  for (let round = 0; round < 60; round++) {
    const path = `/${round}`;
    const [file] = await open(path);
    let read = '';
    let writesIn = 0;
    const formatter = async () => {
      const text = disk.files.get(path)!.text;
      if (writesIn > 0 && --writesIn === 0) {
        // As most programs do that write a file in its place.
        writeOutside(path, '');
        await later(below(30));
        writeOutside(path, laidOut(read));
      } else if (writesIn === 0 && laidOut(text) !== text) [read, writesIn] = [text, 1 + below(below(5) ? 15 : 500)];
      [disk.readTakes, disk.writeTakes] = [[below(80)], [below(80)]];
      await later(20);
    };
    for (const letter of words) {
      file!.type(letter);
      // Now and then long enough to be saved.
      for (let rest = below(12) ? 1 : 50 + below(20); rest > 0; rest--) await formatter();
    }
    for (let rest = 0; rest < 600; rest++) await formatter();
    const [got, typed] = [file!.text(), `text${words}`].map((text) => text.replace(/\s+/g, ''));
    expect(got, `round ${round}`).toBe(typed);
  }
});

test('a checkout takes back all that was saved since, however long one typed; what a formatter sorts stands once', async () => {
  const [a] = await open('/a');
  const words = ['one', 'two', 'three', 'four'];
  for (const word of words) {
    a!.type(`\n${word} = 1`);
    await later(6_000);
  }
  const typed = a!.text();
  for (const text of ['text', typed]) {
    writeOutside('/a', text);
    await later(2_000);
    expect([a!.text(), disk.files.get('/a')!.text]).toEqual([text, text]);
  }
  a!.type('\nimport five');
  await later(1_100);
  const sorted = `import five\n${typed}`;
  writeOutside('/a', sorted);
  await later(2_000);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual([sorted, sorted]);
});

test('a checkout takes back what an agent moved, and what was typed since', async () => {
  const [a] = await open('/a');
  const [one, two] = ['one() {\n  first();\n}\n', 'two() {\n  second();\n}\n'];
  for (const text of [one + two, two + one]) {
    writeOutside('/a', text);
    await later(2_000);
  }
  a!.type('typed');
  await later(1_100);
  writeOutside('/a', one + two);
  await later(2_000);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual([one + two, one + two]);
});

test('what was saved through a link stays in its file when a branch leads the link to another one', async () => {
  const [a] = await open('/a');
  a!.type('\nmine');
  await later(1_100);
  disk.links.set('/a', '/deep/a');
  writeOutside('/a', 'deep text');
  await later(2_000);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual(['deep text', 'deep text']);
});

test('of what git has, nothing comes into the text of another branch, however soon one goes there', async () => {
  const read = (...changed: string[]) => {
    const vcsStatus = new Map(changed.map((path) => [path, 'modified']));
    app.git.refreshed.tell({ root: '/', vcsStatus, readingTook: 0 } as unknown as Checkout);
  };
  // What git ignores is nowhere else.
  for (const [path, isIgnored] of [
    ['/a', false],
    ['/b', true],
  ] as const) {
    const [file] = await open(path);
    file!.type('\nmy words stand here');
    await later(1_100);
    if (!isIgnored) read(path);
    await later(100);
    read();
    writeOutside(path, 'their branch\ntext');
    await later(2_000);
    expect(file!.text().includes('my words')).toBe(isIgnored);
  }
});

test('who commits and goes to another branch in one go finds no word of it there', async () => {
  const [a] = await open('/a');
  for (const isFromGit of [true, false]) {
    useBridge({ ...bridge, git: { isFromGit: async () => isFromGit } });
    a!.type('\nmy words stand here');
    await later(1_100);
    writeOutside('/a', `their branch\ntext ${isFromGit}`);
    await later(2_000);
    expect(a!.text().includes('my words')).toBe(!isFromGit);
  }
});

test('a file that was read while another program had only emptied it is in conflict no longer than that', async () => {
  const [a] = await open('/a');
  for (const letters of ['one', 'two']) {
    a!.type(letters);
    await later(1_100);
  }
  a!.type('!');
  writeOutside('/a', '');
  await later(400);
  expect(app.documents.documentOf('/a')!.standing).toBe('conflict');
  writeOutside('/a', 'textonetwo\nmore\n');
  await later(1_100);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['textonetwo!\nmore\n', []]);
});

test('a program that adds to a text where one types is never in conflict with it', async () => {
  let seed = 7;
  const below = (end: number) => (seed = (seed * 48_271) % 2_147_483_647) % end;
  for (let round = 0; round < 30; round++) {
    const path = `/${round}`;
    const [file] = await open(path);
    let added = 0;
    let typed = '';
    for (let step = 0; step < 400; step++) {
      [disk.readTakes, disk.writeTakes] = [[below(400)], [below(400)]];
      const letter = ` word${step}`[step % 7] ?? '';
      // The caret stays where it is when a line comes in behind it.
      file!.type(letter, `text${typed}`);
      typed += letter;
      await later(step % 60 === 0 ? 1_300 : 40);
      if (below(5) === 0) writeOutside(path, `${disk.files.get(path)!.text}theirs ${added++}\n`);
    }
    await later(5_000);
    const { text } = disk.files.get(path)!;
    const missing = Array.from({ length: added }, (_, at) => `theirs ${at}\n`).filter((line) => !text.includes(line));
    expect([round, dirty(), missing, text.includes(typed)]).toEqual([round, [], [], true]);
  }
});

test('a text read while our own write runs never comes back over it', async () => {
  const [a] = await open('/a');
  disk.writeTakes = [200];
  a!.type(' mine');
  void app.saving.saveAll();
  await later(10);
  void app.saving.reloadOpenFiles(null);
  await later(300);
  a!.type('!');
  await later(1_100);
  expect([a!.text(), disk.files.get('/a')!.text]).toEqual(['text mine!', 'text mine!']);
});

test('where both changed the same line, only the save key writes over the disk, once it was said', async () => {
  const [a] = await open('/a');
  a!.type(' mine');
  disk.write('/a', 'theirs');
  void app.saving.saveActive();
  await later(10);
  expect([disk.files.get('/a')!.text, app.notice.statusMessage]).toEqual([
    'theirs',
    'Changed on disk, and unsaved here: a',
  ]);
  a!.type('!');
  await later(1_100);
  void app.saving.saveAll();
  await later(10);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['theirs', ['/a']]);
  app.tabs.closeTab('/a');
  expect(app.notice.closeQuestion?.question.message).toBe('Close a without saving?');
  app.notice.answerCloseQuestion(false);
  void app.saving.saveActive();
  await later(10);
  expect([disk.files.get('/a')!.text, app.notice.statusMessage]).toEqual(['text mine!', 'Saved a']);

  a!.type('?');
  writeOutside('/a', 'theirs');
  await later(10);
  app.tabs.closeTab('/a');
  void app.notice.saveAndClose();
  await later(10);
  expect([disk.files.get('/a')!.text, tabs()]).toEqual(['text mine!?', []]);
});

test('a deleted file says so, and comes back only with the save key', async () => {
  const [a] = await open('/a');
  disk.files.delete('/a');
  void app.saving.reloadOpenFiles(null);
  await later(10);
  expect([app.documents.documentOf('/a')!.standing, a!.text()]).toEqual(['deleted', 'text']);
  a!.type('!');
  await later(1_100);
  expect([disk.files.has('/a'), dirty()]).toEqual([false, ['/a']]);
  void app.saving.saveActive();
  await later(10);
  expect([disk.files.get('/a')!.text, app.documents.documentOf('/a')!.standing]).toEqual(['text!', undefined]);
  disk.files.delete('/a');
  void app.saving.reloadOpenFiles(null);
  await later(10);
  expect(app.documents.documentOf('/a')!.standing).toBe('deleted');
  // Once is enough, however much changes elsewhere.
  disk.reads = [];
  void app.saving.reloadOpenFiles(null);
  await later(10);
  expect(disk.reads).toEqual([]);
  // It had only moved.
  disk.write('/b', 'text!');
  void app.saving.followMove('/a', '/b');
  await later(10);
  expect(app.documents.documentOf('/b')!.standing).toBeUndefined();
});

test('what was typed while a file was gone is written once it is back', async () => {
  const [a] = await open('/a');
  disk.files.delete('/a');
  void app.saving.reloadOpenFiles(null);
  a!.type('!');
  await later(2_000);
  disk.write('/a', 'text');
  void app.saving.reloadOpenFiles(null);
  await later(1_100);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['text!', []]);
});

test('a file whose disk comes back unheard is joined, not written over, by the save key', async () => {
  const [a] = await open('/a');
  disk.files.delete('/a');
  void app.saving.reloadOpenFiles(null);
  a!.type('!');
  await later(1_100);
  disk.refuses = '/a';
  void app.saving.saveActive();
  await later(10);
  expect(troubleOf(app.documents.documentOf('/a')!)).toBe('The disk is full.');
  disk.refuses = null;
  disk.write('/a', 'text\ntheirs');
  void app.saving.saveActive();
  await later(10);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['text!\ntheirs', []]);
  expect(troubleOf(app.documents.documentOf('/a')!)).toBeNull();
});

test('what is typed stays when others write the same files, and the window says so', async () => {
  const names = ['/a', '/b', '/c', '/d', '/e'];
  const files = await open(...names);
  app.saving.toggleAutoSave();
  files.forEach((file) => file.type(' mine'));
  names.forEach((name) => disk.write(name, 'theirs'));
  disk.files.delete('/e');
  void app.saving.reloadOpenFiles(null);
  await later(10);
  expect(app.notice.statusMessage).toBe('Changed on disk, and unsaved here: a, b, c and 1 more');
  expect(files.map((file) => file.text())).toEqual(Array(5).fill('text mine'));
  expect(disk.files.get('/a')!.text).toBe('theirs');
  // The save key insists only on the one in front: the others may not even be in sight.
  for (const front of names.toReversed()) {
    await app.documents.openFile(front);
    const saved = app.saving.saveActive();
    await later(10);
    await saved;
    expect(names.map((name) => disk.files.get(name)?.text ?? 'gone')).toEqual(
      names.map((name) => (name >= front ? 'text mine' : 'theirs')),
    );
  }
  expect(app.notice.statusMessage).toBe('Saved a');
});

test('the last tab of a changed file takes its text to the disk, or comes back with it', async () => {
  const [a] = await open('/a', '/b');
  a!.type('1');
  app.tabs.closeTab('/a');
  await later(10);
  expect([disk.files.get('/a')!.text, tabs()]).toEqual(['text1', ['/b']]);
  // Somebody had read it before.
  await later(10_000);
  writeOutside('/a', 'text\nmore');
  await later(1_100);
  expect([disk.files.get('/a')!.text, openTexts.has('/a')]).toEqual(['text1\nmore', true]);
  await later(20_000);
  expect([openTexts.has('/a'), app.documents.documentOf('/a')]).toEqual([false, null]);

  const [b] = [edit('/b')];
  disk.refuses = '/b';
  b.type('2');
  app.tabs.closeTab('/b');
  await later(10);
  expect([tabs(), b.text(), dirty(), app.notice.statusMessage]).toEqual([
    ['/b'],
    'text2',
    ['/b'],
    'b: The disk is full.',
  ]);
  // Now it can be closed all the same, after a yes.
  app.tabs.closeTab('/b');
  expect(app.notice.closeQuestion?.question.message).toBe('Close b without saving?');
  app.notice.answerCloseQuestion(false);
  expect(tabs()).toEqual(['/b']);
  app.tabs.closeTab('/b');
  app.notice.answerCloseQuestion(true);
  await later(10);
  expect([tabs(), app.documents.tabs.length, disk.files.get('/b')!.text]).toEqual([[], 0, 'text']);
});

test('a file opened again while it is saved for its closed tab loses nothing', async () => {
  const [a] = await open('/a');
  disk.writeTakes = [500, 100];
  a!.type('1');
  app.tabs.closeTab('/a');
  await later(10);
  void app.documents.openFile('/a');
  a!.type('2');
  app.tabs.closeTab('/a');
  await later(550);
  disk.refuses = '/a';
  await later(100);
  expect([disk.files.get('/a')!.text, a!.text(), tabs(), dirty()]).toEqual(['text1', 'text12', ['/a'], ['/a']]);
});

test('a file closed while it is compared with the disk, and opened again, is saved like any other', async () => {
  await open('/a', '/b');
  const compared = app.saving.reloadOpenFiles(null);
  app.tabs.closeTab('/a');
  await compared;
  const [a] = await open('/a');
  a!.type('1');
  await later(2_000);
  expect([disk.files.get('/a')!.text, dirty()]).toEqual(['text1', []]);
});

test('words that others wrote over right after their save outlive the page, too', async () => {
  const [a] = await open('/a');
  a!.type('1');
  await later(1_100);
  expect(disk.files.get('/a')!.text).toBe('text1');
  writeOutside('/a', 'their text');
  await later(1_100);
  const { content, standing } = app.documents.documentOf('/a')!;
  expect([content, standing]).toEqual(['text1', 'conflict']);
  for (let starts = 2; starts > 0; starts--) {
    openTexts.clear();
    vi.clearAllTimers();
    app = newApp(bridge);
    void app.documents.openFile('/a');
    await later(10);
    expect(app.documents.documentOf('/a')).toMatchObject({ content: 'text1', standing: 'conflict' });
  }
});

test('a window with text that cannot be saved closes without a question, for the text is kept by then', async () => {
  const [a, b] = await open('/a', '/b');
  a!.type('1');
  disk.refuses = '/a';
  const leaving = app.saving.prepareToLeave('window');
  await later(10);
  expect([await leaving, app.notice.closeQuestion, await keeper.versions('/a')]).toMatchObject([
    true,
    null,
    [{ baseline: 'text', content: 'text1' }],
  ]);

  // Nobody else has the text that it was typed into.
  b!.type('1');
  disk.write('/b', 'theirs');
  app.documents.documentOf('/b')!.standing = 'conflict';
  const isKept = app.saving.prepareToLeave('window').then(() => kept.get('/b')?.baseline);
  await later(10);
  expect(await isKept).toBe('text');
});

test.each([
  ['the file is as it was', 'one\ntwo\n', 'one!\ntwo\n', undefined],
  ['others wrote elsewhere in it', 'one\ntwo\nthree\n', 'one!\ntwo\nthree\n', undefined],
  ['others wrote the same line', 'ONE\ntwo\n', 'one!\ntwo\n', 'conflict'],
  ['it was deleted', null, 'one!\ntwo\n', 'deleted'],
])('what could not be saved outlives the page when %s', async (_, meanwhile, text, standing) => {
  const [a] = await open('/a');
  writeOutside('/a', 'one\ntwo\n');
  await later(10);
  expect(a!.text()).toBe('one\ntwo\n');
  disk.refuses = '/a';
  app.saving.noteEdit('/a');
  openTexts.get('/a')!.replace('one!\ntwo\n');
  await later(1_100);
  // The page ends without a word, and so does its editor.
  openTexts.clear();
  vi.clearAllTimers();
  disk.refuses = null;
  if (meanwhile === null) disk.files.delete('/a');
  else disk.write('/a', meanwhile);
  // Nobody has to decide at the first start.
  for (let starts = standing ? 3 : 1; starts > 0; starts--) {
    app = newApp(bridge);
    void app.documents.openFile('/a');
    await later(10);
  }
  const { content, standing: stands } = app.documents.documentOf('/a')!;
  expect([content, stands]).toEqual([text, standing]);
  await later(1_100);
  expect(disk.files.get('/a')?.text ?? null).toBe(standing ? meanwhile : text);
  // Once it is saved, or given up, it does not come back again.
  void app.saving.saveOver(app.documents.documentOf('/a')!);
  await later(10);
  disk.write('/a', 'anew');
  app = newApp(bridge);
  void app.documents.openFile('/a');
  await later(10);
  expect(app.documents.documentOf('/a')!.content).toBe('anew');
});

test('what was kept of a file without a tab gets one in its checkout, or, where its folder has gone, in any', async () => {
  const typed: Typed[] = [[0, 0, 'my ']];
  for (const path of ['/here/a', '/here/open', '/gone/b', '/gone/in-other', '/other/c'])
    kept.set(path, { hash: 'text', baseline: 'text', typed: [...typed] });
  for (const path of ['/here', '/other', '/here/a', '/here/open', '/other/c']) disk.write(path, 'text');
  app.folder.moveTo({ rootPath: '/here' } as OpenedWorkspace);
  app.sections.activate('/here');
  // What a removed worktree has left to its project stays there; in the worktree's own panes nobody would find it.
  app.sections.placeInSection('/other', { kind: 'file', id: '/gone/in-other' });
  app.sections.placeInSection('/gone', { kind: 'file', id: '/gone/b' });
  void app.documents.openFile('/here/open');
  await later(10);
  void app.saving.showKept('/here');
  await later(10);
  expect(tabs().sort()).toEqual(['/gone/b', '/here/a', '/here/open']);
  expect(app.panes.activeTabId).toBe('/here/open');
  expect(app.documents.documentOf('/gone/b')).toMatchObject({ content: 'my text', standing: 'deleted' });
});

test('a conflict settled in part outlives the window without a question, and a settled one does not open again', async () => {
  let conflictKind: string | undefined = 'both modified';
  app = newApp({ ...bridge, git: { conflict: async (path: string) => ({ path, merged: '<<<<<<<', conflictKind }) } });
  void app.diffs.openMerge('a');
  await later(10);
  app.diffs.editMerge('merge:a', 'half');
  const leaving = app.saving.prepareToLeave('window');
  await later(10);
  expect([await leaving, app.notice.closeQuestion]).toEqual([true, null]);
  expect(JSON.parse(readText('tarvik.merge:undefined/a')!)).toMatchObject({ content: 'half' });
  conflictKind = undefined;
  void app.diffs.openMerge('b');
  await later(10);
  expect([tabs(), app.notice.statusMessage]).toEqual([['merge:a'], 'Could not load that conflict.']);
});

test('a conflict that git goes on from elsewhere is followed, and gone once it is settled', async () => {
  let now = { merged: '<<<<<<< one', theirs: 'one', conflictKind: 'both modified' as string | undefined };
  app = newApp({ ...bridge, git: { conflict: async (path: string) => ({ path, ...now }) } });
  const goOn = async (next: Partial<typeof now>) => {
    now = { ...now, ...next };
    app.git.refreshed.tell(app.git.here);
    await later(10);
    return app.documents.tabs.map(({ content }) => content);
  };
  for (const path of ['a', 'b']) {
    void app.diffs.openMerge(path);
    await later(10);
  }
  app.diffs.editMerge('merge:b', 'half');
  expect(await goOn({ merged: '<<<<<<< again' })).toEqual(['<<<<<<< again', 'half']);
  expect(await goOn({ merged: 'one', conflictKind: undefined })).toEqual(['half']);
  // Aborted and begun anew, it is the same choice; after another commit it is not, and the old answer would undo that.
  expect(await goOn({ merged: '<<<<<<< one', conflictKind: 'both modified' })).toEqual(['half']);
  expect(await goOn({ merged: '<<<<<<< two', theirs: 'two' })).toEqual(['<<<<<<< two']);
  expect([app.documents.tabs[0]!.conflict!.theirs, app.reports.current?.detail]).toEqual(['two', 'half']);
});

test('what was chosen in a conflict stays while the same file is in conflict in another worktree', async () => {
  const conflict = async (path: string) => {
    return { path, merged: '<<<<<<<', theirs: app.folder.workspace!.rootPath, conflictKind: 'both modified' };
  };
  app = newApp({ ...bridge, git: { conflict } });
  const openIn = async (rootPath: string) => {
    app.folder.moveTo({ rootPath } as OpenedWorkspace);
    void app.diffs.openMerge('a');
    await later(10);
    return app.documents.documentOf('merge:a')!;
  };
  const chosen = await openIn('/one');
  app.diffs.editMerge('merge:a', 'half');
  const other = await openIn('/two');
  app.git.refreshed.tell(app.git.here);
  await later(10);
  expect([chosen.content, chosen.dirty, other.conflict!.theirs]).toEqual(['half', true, '/two']);
});

test('the next conflict is settled while git still reads what became of the last one', async () => {
  const settled: string[] = [];
  const git = {
    conflict: async (path: string) => ({ path, merged: '', conflictKind: 'deleted by them' }),
    resolveConflict: async (path: string) => ({ ok: settled.push(path) > 0 }),
    status: () => new Promise(() => {}),
  };
  app = newApp({ ...bridge, git });
  for (const path of ['a', 'b']) {
    void app.diffs.openMerge(path);
    await later(10);
    const tab = app.documents.documentOf(`merge:${path}`)!;
    void app.diffs.markResolved(tab);
    void app.diffs.markResolved(tab);
    await later(10);
  }
  expect([settled, tabs()]).toEqual([['a', 'b'], []]);
});

test('what is typed into a diff marks its tab, and stays when one goes on to the next file', async () => {
  const diff = async (path: string) => ({ path, languageId: 'plaintext', original: '', modified: 'text' });
  app = newApp({ ...bridge, git: { diff, mediaDiff: async () => null } });
  const unstaged = ['a', 'b', 'c'].map((path) => ({ path, status: 'modified', staged: false }));
  app.git.here.status = {
    isRepository: true,
    root: '/r',
    staged: [],
    unstaged,
    conflicted: [],
  } as unknown as GitStatus;
  for (const { path } of unstaged) disk.write(`/r/${path}`, 'text');
  app.saving.setAutoSave(false);
  void app.diffs.openDiff('a', false);
  await later(10);
  edit('/r/a').type('1');
  expect(app.saving.isDirty(app.documents.documentOf('diff:work:a')!)).toBe(true);
  // The diff beside it holds what was typed: only with both of them it would go.
  void app.documents.openFile('/r/a');
  await later(10);
  const lost = (...ids: string[]) => app.saving.lostWith(ids).map(({ id }) => id);
  expect([lost('/r/a'), lost('diff:work:a'), lost('/r/a', 'diff:work:a')]).toEqual([[], [], ['/r/a']]);
  app.tabs.closeTab('/r/a');
  expect([lost('diff:work:a'), dirty()]).toEqual([['/r/a'], ['/r/a']]);
  for (const path of ['a', 'b']) {
    void app.diffs.stepFile(`diff:work:${path}`, 1);
    await later(10);
  }
  expect([tabs(), dirty()]).toEqual([['diff:work:a', 'diff:work:c'], ['/r/a']]);
});

test('what is typed where it was found joins what others write, and gets a tab if it cannot be saved', async () => {
  app.saving.setAutoSave(false);
  disk.write('/a', 'one\ntwo\n');
  const type = async (text: string) => {
    void app.saving.preview('/a');
    await later(10);
    edit('/a').type(text);
  };
  await type('mine\n');
  disk.write('/a', 'ONE\ntwo\n');
  app.saving.endPreview('/a');
  await later(20_000);
  expect([disk.files.get('/a')!.text, app.documents.tabs]).toEqual(['ONE\ntwo\nmine\n', []]);

  await type('more\n');
  disk.refuses = '/a';
  app.saving.endPreview('/a');
  await later(10);
  expect([tabs(), dirty()]).toEqual([['/a'], ['/a']]);
});

test('a file shown twice is closed once without a question', async () => {
  const [a] = await open('/a');
  app.saving.setAutoSave(false);
  a!.type('1');
  app.panes.splitPane('right');
  app.tabs.closeTab('/a');
  expect([app.notice.closeQuestion, tabs(), dirty()]).toEqual([null, ['/a'], ['/a']]);
});

test('of a long log that grows only the new lines are read, and none while nobody sees it', async () => {
  const [log] = await open('/log', '/b');
  const long = Array.from({ length: 20_000 }, (_, at) => `line ${at}\n`).join('');
  disk.reads = [];
  writeOutside('/log', long);
  await later(10);
  expect([disk.reads, log!.text()]).toEqual([[], 'text']);
  void app.documents.openFile('/log');
  void app.saving.reloadOpenFiles(null);
  await later(10);
  expect([disk.reads, log!.text() === long]).toEqual([['/log'], true]);
  writeOutside('/log', `${long}more\n`);
  await later(10);
  expect([disk.reads.length, log!.text().slice(-11), dirty()]).toEqual([1, '19999\nmore\n', []]);
  log!.type('mine');
  writeOutside('/log', `${long}more\nand more\n`);
  await later(2_000);
  expect(disk.files.get('/log')!.text).toContain('\nmore\nmine\nand more\n');
});

test('of a long text only what was typed is sent to be saved, and none goes over a newer one', async () => {
  const [log] = await open('/log');
  const long = 'a line of many\n'.repeat(10_000);
  writeOutside('/log', long);
  await later(10);
  log!.type('1');
  await later(1_100);
  expect([disk.files.get('/log')!.text === `${long}1`, disk.texts, dirty()]).toEqual([true, 0, []]);

  // The main process lacks it, and the page is about to close.
  app.saving.autoSave = false;
  Object.assign(disk, { hasTyped: false, writeTakes: [500] });
  log!.type('2');
  void app.saving.saveAll();
  await later(10);
  log!.type('3');
  app.saving.saveAtOnce();
  await later(2_000);
  expect([disk.files.get('/log')!.text.slice(-4), dirty()]).toEqual(['\n123', []]);
});

test('a file that is not there yet is shown once it is', async () => {
  const opened = app.documents.openFile('/late');
  await later(10);
  await opened;
  expect(app.documents.documentOf('/late')!.error).toBe('It is gone.');
  writeOutside('/late', 'here');
  await later(10);
  expect(app.documents.documentOf('/late')).toMatchObject({ error: undefined, content: 'here', dirty: false });
});

test('a program that is started finds in the files what was typed last', async () => {
  const [file] = await open('/a');
  app.saving.setAutoSave(false);
  file!.type('!');
  const running = app.tasks.runTask('/a');
  await vi.runAllTimersAsync();
  await running;
  expect(disk.reads.at(-1)).toBe('run with text!');
});

test.each([
  ['a linter', '\nlet list: Array<number> = [];', /Array<(\w+)>/g, '$1[]'],
  ['a renaming', '\nold(1);\n  old(2);\nkeep();', /old\(/g, 'renewed('],
  ['a speller', '\nthe colour of one', /colour/g, 'color'],
])('what %s makes of words on each save stands once, also while one types on', async (_, words, wrong, right) => {
  for (const more of [[], ['\nand', ...' ever on, and on']]) {
    const path = `/${more.length}`;
    const [file] = await open(path);
    file!.type(words);
    for (let step = 1; step < 400; step++) {
      const letter = more[step / 12 - 1];
      if (letter) file!.type(letter);
      const { text } = disk.files.get(path)!;
      if (text.search(wrong) >= 0) writeOutside(path, text.replace(wrong, right));
      await later(100);
    }
    const all = `text${words}${more.join('')}`.replace(wrong, right);
    expect([file!.text(), disk.files.get(path)!.text, dirty()]).toEqual([all, all, []]);
  }
});

test('a linter that works in several steps, and again after each save, comes to an end', async () => {
  const [file] = await open('/a');
  const steps = [
    (text: string) => text.replaceAll('"', "'"),
    (text: string) => text.replace(/function \(x\) \{ return x \+ 'px' \}/, '(x) => { return `${x  }px` }'),
    (text: string) => text.replace('x  }', 'x}'),
  ];
  let saves = 0;
  const work = async () => {
    for (let idle = 0; idle < 3; idle++) {
      const saved = disk.files.get('/a')!.text;
      for (const step of steps) {
        const { text } = disk.files.get('/a')!;
        if (step(text) !== text) writeOutside('/a', step(text));
        await later(400);
      }
      if (disk.files.get('/a')!.text !== saved && saves++ < 20) idle = 0;
      await later(1_300);
    }
  };
  // The line in which one types stays as one has it.
  for (const end of ['', ', ']) {
    openTexts.get('/a')!.replace(`list.map(function (x) { return x + "px" }).join("${end}")`);
    await later(1_300);
    await work();
  }
  expect([saves < 6, file!.text(), dirty()]).toEqual([true, "list.map((x) => { return `${x}px` }).join(', ')", []]);
});
