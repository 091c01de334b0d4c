import { execFileSync, spawn } from 'node:child_process';
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

/** The program on a folder with these files, all open in one pane, the first of them in front. */
async function editing(
  files: Record<string, string>,
  { prepare, settings }: { prepare?: (folder: string) => void; settings?: Record<string, string> } = {},
) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-editor-')));
  const path = (name: string) => join(folder, name);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), text);
  }
  prepare?.(folder);
  const program = await startProgram();
  const { page } = program;
  await page.locator('.welcome').waitFor();
  const items = Object.keys(files).map((name) => ({ kind: 'file', id: path(name) }));
  const tree = { type: 'group', id: 'pane', items, activeId: items[0]!.id };
  // As the last launch would have left it.
  const stored = {
    ...settings,
    'tarvik.root.last': folder,
    'tarvik.layout': { sections: { [folder]: { tree, at: 1 } } },
  };
  await page.evaluate((stored) => {
    for (const [key, value] of Object.entries(stored))
      localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  }, stored);
  await page.reload();
  await page.locator('.view-line').first().waitFor();
  return { program, page, folder, path, read: (name: string) => readFileSync(path(name), 'utf8') };
}

const unsaved = (page: Page) => page.locator('.tab .unsaved').count();
const shown = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll('.slot:not(.hidden) .view-line')]
      .sort((one, other) => one.getBoundingClientRect().top - other.getBoundingClientRect().top)
      .map((line) => line.textContent!.replaceAll('\u00a0', ' ')),
  );
async function front(page: Page, name: string) {
  await page.locator('.tab', { hasText: name }).locator('.select').click();
  await page.locator('.tab.active', { hasText: name }).waitFor();
}

/** Puts the caret at the start of the file in front. */
async function toStart(page: Page) {
  await page.locator('.slot:not(.hidden) .view-line').first().click();
  await page.keyboard.press('Control+Home');
}

test('a saved file differs from the one before only where somebody typed', async () => {
  const files = {
    'lines.ts': 'const one = 1;\n',
    'windows.txt': '\uFEFFfirst\r\nsecond\r\n',
    'mixed.txt': 'first\r\nsecond\nthird\r\n',
    'signs.js': 'const a = "\u2028\u2029\u0085";\n\tlast \n',
  };
  const { page, path } = await editing(files);
  for (const name of Object.keys(files)) {
    await front(page, name);
    await expect.poll(() => shown(page)).toContainEqual(expect.stringMatching(/first|const/));
    await toStart(page);
    await page.keyboard.type('x');
  }
  for (const [name, text] of Object.entries(files)) {
    const typed = text.startsWith('\uFEFF') ? `\uFEFFx${text.slice(1)}` : `x${text}`;
    // Saved by itself.
    await expect.poll(() => readFileSync(path(name)).equals(Buffer.from(typed)), { message: name }).toBe(true);
  }
  await expect.poll(() => unsaved(page)).toBe(0);
});

test('a long file is saved without its text being sent, in any encoding, and with what others write there', async () => {
  const line = 'Grüße aus der Küche';
  const files = {
    'mark.txt': Buffer.from(`\uFEFF${`${line} →\r\n`.repeat(8_000)}`),
    'old.txt': Buffer.from(`${line}\n`.repeat(8_000), 'latin1'),
  };
  const names = Object.keys(files) as (keyof typeof files)[];
  const prepare = (folder: string) => names.forEach((name) => writeFileSync(join(folder, name), files[name]));
  const { page, path } = await editing({ 'mark.txt': '', 'old.txt': '' }, { prepare });
  await page.evaluate(() => {
    const { saveFile } = tarvik;
    const tell = (...args: Parameters<typeof saveFile>) => {
      document.title = 'sent';
      return saveFile(...args);
    };
    Object.assign(tarvik, { saveFile: tell });
  });
  for (const name of names) {
    await front(page, name);
    await toStart(page);
    await page.keyboard.type('ü');
    const [mark, typed] = name === 'mark.txt' ? [3, 'ü'] : [0, '\xfc'];
    const [before, letter] = [files[name], Buffer.from(typed, mark ? 'utf8' : 'latin1')];
    const after = Buffer.concat([before.subarray(0, mark), letter, before.subarray(mark)]);
    await expect.poll(() => readFileSync(path(name)).equals(after), { message: name }).toBe(true);
    await expect.poll(() => unsaved(page)).toBe(0);
    expect(await page.title()).not.toBe('sent');

    await page.keyboard.type('one');
    writeFileSync(path(name), Buffer.concat([after, Buffer.from('theirs')]));
    await page.keyboard.type('two');
    const both = Buffer.concat([before.subarray(0, mark), letter, Buffer.from('onetwo'), before.subarray(mark)]);
    const whole = Buffer.concat([both, Buffer.from('theirs')]);
    await expect.poll(() => readFileSync(path(name)).equals(whole), { message: name }).toBe(true);
  }
});

test('the editor follows what others write, and keeps what is typed', async () => {
  const { page, folder, path, read } = await editing(
    { 'a.txt': 'committed\n', 'b.txt': 'b\n' },
    { settings: { 'tarvik.autosave': 'off' } },
  );
  const shell = (script: string) => execFileSync('sh', ['-c', script], { cwd: folder });
  // In one step: a text that is half written would be one more to go back to.
  const write = (text: string) => shell(`printf '%s\\n' '${text}' > a.new; mv a.new a.txt`);
  shell('git init -q && git add . && git -c user.name=A -c user.email=a@b.c commit -qm one');

  shell('printf "by printf\\n" > a.txt');
  await expect.poll(() => shown(page)).toEqual(['by printf', '']);
  shell('git checkout -q -- a.txt');
  await expect.poll(() => shown(page)).toEqual(['committed', '']);
  // The caret stays on its line.
  await toStart(page);
  write('above\ncommitted');
  await expect.poll(() => shown(page)).toEqual(['above', 'committed', '']);
  await expect.poll(() => page.locator('.active-line-number').innerText()).toBe('2');
  for (const word of ['once', 'twice']) write(word);
  await expect.poll(() => shown(page)).toEqual(['twice', '']);
  expect(await unsaved(page)).toBe(0);
  // Taking a text in is one step that can be taken back.
  write('again');
  await expect.poll(() => shown(page)).toEqual(['again', '']);
  await toStart(page);
  await page.keyboard.press('Control+z');
  await expect.poll(() => shown(page)).toEqual(['twice', '']);
  await page.keyboard.press('Control+s');
  await expect.poll(() => read('a.txt')).toBe('twice\n');

  await page.keyboard.type('mine ');
  writeFileSync(path('a.txt'), 'theirs\n');
  await expect
    .poll(() => page.locator('.statusbar .flash').innerText())
    .toBe('Changed on disk, and unsaved here: a.txt');
  await expect.poll(() => shown(page)).toEqual(['mine twice', '']);
});

test('undo takes back what one typed; what others wrote leaves the disk only with the save key', async () => {
  const { page, path, read } = await editing({ 'a.txt': 'one\ntwo\nthree\n' });
  await toStart(page);
  await page.keyboard.type('mine');
  await expect.poll(() => read('a.txt')).toBe('mineone\ntwo\nthree\n');
  writeFileSync(path('a.txt'), 'mineone\ntwo\nTHEIRS\n');
  await expect.poll(() => shown(page)).toEqual(['mineone', 'two', 'THEIRS', '']);
  await page.keyboard.press('Control+z');
  await expect.poll(() => read('a.txt')).toBe('one\ntwo\nTHEIRS\n');
  writeFileSync(path('a.txt'), 'one\nTWO\nTHEIRS\n');
  await expect.poll(() => shown(page)).toEqual(['one', 'TWO', 'THEIRS', '']);
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(() => read('a.txt')).toBe('mineone\nTWO\nTHEIRS\n');

  for (let step = 0; step < 2; step++) await page.keyboard.press('Control+z');
  await expect
    .poll(() => page.locator('.statusbar .flash').innerText())
    .toBe('What others wrote is undone here, and still on disk: a.txt');
  await expect.poll(() => shown(page)).toEqual(['one', 'two', 'THEIRS', '']);
  // Longer than a text waits that saves itself.
  await page.waitForTimeout(1_500);
  expect(read('a.txt')).toMatch('TWO');
  await page.keyboard.press('Control+s');
  await expect.poll(() => read('a.txt')).toBe('one\ntwo\nTHEIRS\n');

  // The caret stays on the line that was indented for it.
  await page.keyboard.press('Control+End');
  await page.keyboard.type('  x\n');
  await expect.poll(() => read('a.txt')).toBe('one\ntwo\nTHEIRS\n  x\n  ');
  writeFileSync(path('a.txt'), 'ONE\ntwo\nTHEIRS\n  x\n  ');
  await expect.poll(() => shown(page)).toContain('ONE');
  await page.keyboard.type('y');
  await expect.poll(() => read('a.txt')).toBe('ONE\ntwo\nTHEIRS\n  x\n  y');

  // What git brings back is undone before the step that took it away: it stands there once.
  await toStart(page);
  for (const key of ['Shift+ArrowDown', 'Shift+ArrowDown', 'Delete']) await page.keyboard.press(key);
  await expect.poll(() => read('a.txt')).toBe('THEIRS\n  x\n  y');
  writeFileSync(path('a.txt'), 'ONE\ntwo\nTHEIRS\n  x\n  y');
  await expect.poll(() => shown(page)).toEqual(['ONE', 'two', 'THEIRS', '  x', '  y']);
  await page.keyboard.press('Control+z');
  await expect.poll(() => shown(page)).toEqual(['THEIRS', '  x', '  y']);
  await page.keyboard.press('Control+z');
  await expect.poll(() => shown(page)).toEqual(['ONE', 'two', 'THEIRS', '  x', '  y']);
});

test('two large files of linked worktrees are both saved when the program quits at once', async () => {
  const big = 'a line of a large file\n'.repeat(50_000);
  const prepare = (folder: string) => {
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], { cwd: join(folder, 'main') });
    git('init', '-q');
    git('add', '.');
    git('commit', '-qm', 'one');
    rmSync(join(folder, 'linked'), { recursive: true });
    git('worktree', 'add', '-q', '../linked');
  };
  const { program, page, path, read } = await editing(
    { 'main/a.txt': big, 'linked/a.txt': big },
    { prepare, settings: { 'tarvik.autosave': 'off' } },
  );
  for (const [index, word] of ['here', 'there'].entries()) {
    await page.locator('.tab .select').nth(index).click();
    await toStart(page);
    await page.keyboard.type(word);
  }
  await program.quit();
  expect([read('main/a.txt') === `here${big}`, read('linked/a.txt') === `there${big}`]).toEqual([true, true]);
  const status = execFileSync('git', ['status', '--short'], { cwd: path('linked') });
  expect(status.toString()).toBe(' M a.txt\n');
});

test('a file that cannot be written stays open with what was typed', async () => {
  const prepare = (folder: string) => writeFileSync(join(folder, 'a.txt'), Buffer.from('caf\xe9\n', 'latin1'));
  const { page, path } = await editing({ 'a.txt': '', 'b.txt': 'b\n' }, { prepare });
  await toStart(page);
  await page.keyboard.type('→ ');
  await page.keyboard.press('Control+w');
  const message = page.locator('.statusbar .flash');
  await expect.poll(() => message.innerText()).toMatch(/a\.txt could not be saved: it is written in Windows-1252/);
  await front(page, 'a.txt');
  await expect.poll(() => shown(page)).toEqual(['→ café', '']);
  await page.keyboard.press('Control+w');
  await page.getByText('Close a.txt without saving?').waitFor();
  await page.keyboard.press('Escape');
  for (const key of ['Home', 'Delete', 'Delete', 'Control+s']) await page.keyboard.press(key);
  await expect.poll(() => unsaved(page)).toBe(0);
  expect(readFileSync(path('a.txt'), 'latin1')).toBe('caf\xe9\n');
});

test('a file opened through a link follows its other names, and one that is deleted says so', async () => {
  const prepare = (folder: string) => {
    for (const name of ['CLAUDE.md', 'twin.md']) rmSync(join(folder, name));
    symlinkSync('AGENTS.md', join(folder, 'CLAUDE.md'));
    linkSync(join(folder, 'AGENTS.md'), join(folder, 'twin.md'));
  };
  const files = { 'CLAUDE.md': '', 'twin.md': '', 'AGENTS.md': 'agents\n' };
  const { page, path, read } = await editing(files, { prepare });
  writeFileSync(path('AGENTS.md'), 'written by another name\n');
  for (const name of ['CLAUDE.md', 'twin.md']) {
    await front(page, name);
    await expect.poll(() => shown(page)).toEqual(['written by another name', '']);
  }

  rmSync(path('twin.md'));
  await page.locator('.tab .deleted', { hasText: 'twin.md' }).waitFor();
  await toStart(page);
  await page.keyboard.type('typed, ');
  // Longer than autosave waits.
  await page.waitForTimeout(2_000);
  expect(existsSync(path('twin.md'))).toBe(false);
  await page.keyboard.press('Control+s');
  await expect.poll(() => existsSync(path('twin.md')) && read('twin.md')).toBe('typed, written by another name\n');
  await page.locator('.tab .deleted').waitFor({ state: 'detached' });
});

test('the keys of the window work in the editor, and none of its own popups opens', async () => {
  const { page } = await editing(
    { 'a.txt': 'one two\none\n'.repeat(10), 'b.txt': 'b\n' },
    { settings: { 'tarvik.keymap': '{"editor.find":["ctrl+shift+l"],"search.everywhere":["ctrl+p"]}' } },
  );
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await toStart(page);
  const firstLines = () => shown(page).then((lines) => lines.slice(0, 3));
  await press('Control+d');
  await expect.poll(firstLines).toEqual(['one two', 'one two', 'one']);
  await press('Control+y');
  await expect.poll(firstLines).toEqual(['one two', 'one', 'one two']);

  // Find: the text selected is the question, and only a new key opens the bar.
  await press('Control+Home', 'Control+f');
  expect(await page.locator('.find-bar').count()).toBe(0);
  await press('Control+Shift+ArrowRight', 'Control+Shift+l');
  const count = page.locator('.find-bar .count');
  await expect.poll(() => count.innerText()).toBe('1 of 20');
  await press('Enter', 'Shift+Enter', 'Shift+Enter');
  await expect.poll(() => count.innerText()).toBe('20 of 20');
  // The editor's keys go on working in the bar.
  await press('F3');
  await expect.poll(() => count.innerText()).toBe('1 of 20');
  // In a narrow editor the bar covers the first lines, but not what was found there.
  await page.setViewportSize({ width: 460, height: 820 });
  await press('Shift+F3', 'F3');
  const covered = () =>
    page.evaluate(() => {
      const [bar, match] = ['.find-bar', '.tarvik-find-current'].map((name) => document.querySelector(name)!);
      return bar!.getBoundingClientRect().bottom - match!.getBoundingClientRect().top;
    });
  await expect.poll(covered).toBeLessThanOrEqual(0);
  await page.setViewportSize({ width: 1280, height: 820 });
  await press('Control+r');
  await page.getByPlaceholder('Replace', { exact: true }).waitFor();
  await page.locator('.find-bar .disclose').click();
  await page.locator('.find-bar .toggle').last().click();
  await page.locator('.find-bar input').fill('(one) (t)wo');
  await expect.poll(() => count.innerText()).toBe('1 of 10');
  await page.locator('.find-bar .disclose').click();
  await page.getByPlaceholder('Find', { exact: true }).focus();
  await press('Tab');
  await page.keyboard.type('$2-$1');
  await press('Control+Enter');
  await expect.poll(firstLines).toEqual(['t-one', 'one', 't-one']);
  await expect.poll(() => count.innerText()).toBe('No results');
  await press('Shift+Tab', 'Escape', 'Control+z');
  await expect.poll(firstLines).toEqual(['one two', 'one', 'one two']);
  // The word at the caret is marked, but not among what is found.
  const marked = page.locator('.wordHighlightText');
  await press('Control+Home');
  await marked.first().waitFor();
  await press('Control+Shift+l');
  await expect.poll(() => marked.count()).toBe(0);
  await press('Escape');

  await press('F1', 'Control+h', 'Control+F3');
  expect(await page.locator('.quick-input-widget:visible, .monaco-editor .find-widget:visible').count()).toBe(0);
  await press('Control+g');
  await page.locator('.dialog input').fill('7:3');
  await press('Enter');
  await expect.poll(() => page.locator('.active-line-number').innerText()).toBe('7');
  await page.keyboard.type('!');
  await expect.poll(() => shown(page)).toContain('on!e two');
  // The person's own key comes before what the editor does with it.
  await press('Control+p');
  await page.getByRole('dialog').locator('input').fill('b.txt');
  await press('Enter');
  await expect.poll(() => shown(page)).toEqual(['b', '']);
  await front(page, 'a.txt');
  await press('Control+w');
  await expect.poll(() => shown(page)).toEqual(['b', '']);
  // A click on the tab in front means its text.
  await front(page, 'b.txt');
  await page.keyboard.type('!');
  await expect.poll(() => shown(page)).toEqual(['!b', '']);
  // A copied picture is no text; the browser has a file name for it.
  await page.evaluate(() => {
    for (const picture of [true, false]) {
      const clipboardData = new DataTransfer();
      if (picture) clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/png' }));
      else clipboardData.setData('text/plain', '?');
      const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(paste);
    }
  });
  await expect.poll(() => shown(page)).toEqual(['!?b', '']);
  // What the editor would do with this key by itself is nothing against an action of the window.
  await press('Control+Shift+Backslash');
  await expect.poll(() => page.locator('[data-pane-group]').count()).toBe(2);
});

test('what is dropped from another program stands in a text as it is, and a link leads nowhere beside it', async () => {
  const { page } = await editing({ 'a.txt': 'end' });
  const browser = await page.context().newCDPSession(page);
  const drop = async (selector: string, mimeType: string, text: string) => {
    const { x, y } = (await page.locator(selector).first().boundingBox())!;
    const data = { items: [{ mimeType, data: text }], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await browser.send('Input.dispatchDragEvent', { type, x: x + 1, y: y + 5, data });
  };
  await drop('.view-line', 'text/plain', '${a} \\} ');
  await expect.poll(() => shown(page)).toEqual(['${a} \\} end']);
  const isTaken = page.evaluate(
    () =>
      new Promise((tell) => {
        addEventListener('dragover', (event) => setTimeout(() => tell(event.defaultPrevented)), { once: true });
        document.title = 'hears';
      }),
  );
  await page.waitForFunction(() => document.title === 'hears');
  await drop('.statusbar', 'text/uri-list', 'http://127.0.0.1:9/');
  expect(await isTaken).toBe(true);
});

test('lines indent and brackets close, also when one types faster than the editor reads', async () => {
  const { page } = await editing({ 'a.ts': 'class A {\n  one() {}\n\n  two() {}\n}\n' });
  await toStart(page);
  for (const key of ['ArrowDown', 'ArrowDown']) await page.keyboard.press(key);
  await page.evaluate(() => {
    for (const letter of '\nthree() {\nreturn [\n1') document.execCommand('insertText', false, letter);
  });
  const lines = ['  three() {', '    return [', '      1', '    ]', '  }', '  two() {}'];
  await expect.poll(() => shown(page).then((all) => all.slice(3, 9))).toEqual(lines);
});

test('panes that show one file share its text and its undo, each at its own place', async () => {
  const lines = Array.from({ length: 200 }, (_, at) => `line ${at}${at ? '' : ' and on'.repeat(12)}`).join('\n');
  const { page } = await editing({ 'a.txt': lines, 'b.txt': 'b\n' });
  await toStart(page);
  await page.keyboard.press('End');
  await page.getByTitle('Split Right').first().click();
  const pane = (at: number) => page.locator('[data-pane-group]').nth(at);
  // Half as wide it has no room for the caret, but one sees how the lines begin.
  await pane(1).locator('.view-line', { hasText: 'line 3' }).first().waitFor();
  expect(
    await pane(1)
      .locator('.lines-content')
      .evaluate((text) => text.style.left),
  ).toBe('0px');
  await pane(1).locator('.view-line', { hasText: 'line 3' }).first().click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('typed');
  await expect.poll(() => pane(0).locator('.view-lines').innerText()).toContain('typed');
  await pane(0).locator('.view-line').first().click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => pane(1).locator('.view-lines').innerText()).not.toContain('typed');

  await page.keyboard.press('Control+End');
  await expect.poll(() => pane(0).locator('.view-lines').innerText()).toContain('199');
  await pane(0).locator('.tab', { hasText: 'b.txt' }).locator('.select').click();
  await expect.poll(() => pane(0).locator('.view-lines').innerText()).toContain('b');
  await pane(0).locator('.tab', { hasText: 'a.txt' }).locator('.select').click();
  await expect.poll(() => pane(0).locator('.active-line-number').innerText()).toBe('200');
  expect(await pane(1).locator('.view-lines').innerText()).toContain('line\u00a00');
});

test('a person types while a program rewrites the file, and every letter of both stays', async () => {
  const { page, path, read } = await editing({ 'shared.md': 'first\n\nlast\n' });
  // Reads the file right before it writes, in place and by a new file in turn.
  const script = `
    const { readFileSync, renameSync, writeFileSync } = require('node:fs');
    const file = process.argv[1];
    for (let n = 0, until = Date.now() + 30_000; Date.now() < until; n++) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 100 + 200 * Math.random());
      const text = readFileSync(file, 'utf8') + 'theirs ' + n + '\\n';
      if (n % 2) writeFileSync(file, text);
      else writeFileSync(file + '.new', text), renameSync(file + '.new', file);
      console.log(n);
    }`;
  const other = spawn(process.execPath, ['-e', script, path('shared.md')], { stdio: ['ignore', 'pipe', 'inherit'] });
  let written = -1;
  other.stdout.on('data', (lines) => (written = Number(String(lines).trim().split('\n').at(-1))));
  // Where the other one writes too.
  await toStart(page);
  await page.keyboard.press('Control+End');
  const words: string[] = [];
  while (other.exitCode === null) {
    const word = ` word${words.length}`;
    await page.keyboard.type(word, { delay: 40 });
    words.push(word);
    // Long enough to be saved now and then.
    if (words.length % 8 === 0) await page.waitForTimeout(1_300);
  }
  await expect.poll(() => unsaved(page)).toBe(0);
  const text = read('shared.md');
  // One does not write into the other's words.
  expect(text).toContain(words.join(''));
  const theirs = Array.from({ length: written + 1 }, (_, n) => `theirs ${n}\n`);
  expect(theirs.filter((line) => !text.includes(line))).toEqual([]);
  expect(written).toBeGreaterThan(50);
});

test('a line stays as it was typed while a formatter and a linter work on it, and is as they left it once one leaves it', async () => {
  const { page, path, read } = await editing({ 'a.js': 'one();\n' });
  await toStart(page);
  await page.keyboard.type('let a = 1\n');
  await page.keyboard.press('ArrowLeft');
  await expect.poll(() => read('a.js')).toBe('let a = 1\none();\n');
  writeFileSync(path('a.js'), 'let a = 1;\none();\ntwo();\n');
  await expect.poll(() => shown(page)).toEqual(['let a = 1', 'one();', 'two();', '']);
  writeFileSync(path('a.js'), 'const a = 1;\none();\ntwo();\n');
  // There is nothing to be seen of it yet.
  await page.waitForTimeout(1_000);
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => shown(page)).toEqual(['const a = 1;', 'one();', 'two();', '']);
  expect(await unsaved(page)).toBe(0);
});

test('the blame column stays before the code, and the caret behind it, wherever one types and whatever moves', async () => {
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=Ada', '-c', 'user.email=a@b', ...args]);
  const prepare = (folder: string) => {
    git(folder, 'init', '-q');
    git(folder, 'add', '.');
    git(folder, 'commit', '-qm', 'Begin');
    writeFileSync(join(folder, 'code.ts'), 'const one = 1;\n\tconst more = 1;\n');
    git(folder, 'commit', '-qam', 'More', '--author', '山田太郎 <a@b>');
  };
  const { page } = await editing({ 'code.ts': 'const one = 1;\n' }, { prepare });
  await toStart(page);
  /** Where the code of both lines begins. */
  const starts = async () => {
    const words = page.locator('.view-line span', { hasText: /^const$/ });
    const lefts = await words.evaluateAll((all) => all.map((word) => word.getBoundingClientRect().left));
    return lefts.sort((one, other) => one - other);
  };
  const indentation = async () => {
    const [one, more] = await starts();
    return Math.round(more! - one!);
  };
  const width = await indentation();
  await page.locator('.view-line').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Annotate with Git Blame' }).click();
  await page.locator('.tarvik-blame', { hasText: 'Ada' }).waitFor();
  expect(await indentation()).toBe(width);
  const caret = () => page.locator('.cursors-layer .cursor').evaluate((drawn) => drawn.getBoundingClientRect().left);
  await page.keyboard.press('Control+Home');
  const [start] = (await starts()) as [number, number];
  await expect.poll(caret).toBeCloseTo(start, 0);
  await page.keyboard.press('Control+End');
  await expect.poll(caret).toBeCloseTo(start, 0);

  /** As soon as they are drawn, before git has answered: lines that do not begin with their one entry. */
  const crooked = () =>
    page.evaluate(async () => {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      return [...document.querySelectorAll('.view-line')]
        .filter(
          (line) =>
            line.querySelectorAll('.tarvik-blame').length !== 1 || !line.querySelector('.tarvik-blame:first-child'),
        )
        .map((line) => line.textContent);
    });
  await page.keyboard.type('two();\n');
  await page.keyboard.press('Control+Home');
  await page.keyboard.press('Alt+ArrowDown');
  expect(await crooked()).toEqual([]);
  await page.locator('.view-line', { hasText: 'two' }).click({ modifiers: ['Alt'] });
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  expect(await crooked()).toEqual([]);
});

test('the blame column says of each line whose it is, after every save and commit', async () => {
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=Ada', '-c', 'user.email=a@b', ...args]);
  const commit = (folder: string) => {
    git(folder, 'add', '.');
    git(folder, 'commit', '-qm', 'Go on');
  };
  const prepare = (folder: string) => (git(folder, 'init', '-q'), commit(folder));
  const { page, path } = await editing({ 'a.txt': 'one\ntwo\nthree\nfour\nfive\nsix\nseven' }, { prepare });
  await toStart(page);
  await page.locator('.view-line').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Annotate with Git Blame' }).click();
  await page.locator('.tarvik-blame', { hasText: 'Ada' }).first().waitFor();
  const typed = async () =>
    (await shown(page)).flatMap((line) =>
      line.includes('Uncommitted') ? [line.replace('Uncommitted', '').trim()] : [],
    );
  await page.keyboard.press('Control+Home');
  await page.keyboard.press('End');
  await page.keyboard.type('\nnew');
  await expect.poll(typed).toEqual(['new']);
  // The column is as wide as it will be, and few of its lines change from here on.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('\nnewer');
  await expect.poll(typed).toEqual(['new', 'newer']);
  await page.keyboard.press('Home');
  await page.keyboard.press('Backspace');
  await expect.poll(typed).toEqual(['new', 'twonewer']);
  await page.keyboard.press('Control+Home');
  await page.keyboard.press('Delete');
  await expect.poll(typed).toEqual(['ne', 'new', 'twonewer']);
  commit(path('.'));
  await expect.poll(async () => (await shown(page)).filter((line) => line.includes('Ada')).length).toBe(8);
});

test('a file keeps its undo under a new name, and its place over a reload', async () => {
  const lines = Array.from({ length: 200 }, (_, at) => `line ${at}`).join('\n');
  const { page, path, read } = await editing({ 'src/a.txt': lines });
  await toStart(page);
  await page.keyboard.type('typed');
  await page.keyboard.press('Alt+F1');
  await page.locator('.tree-root .row', { has: page.getByText('src', { exact: true }) }).click();
  await page.keyboard.press('Shift+F6');
  await page.locator('.tree-root input').fill('lib');
  await page.keyboard.press('Enter');
  await expect.poll(() => existsSync(path('lib/a.txt'))).toBe(true);
  await page.locator('.view-line', { hasText: 'typedline 0' }).click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => read('lib/a.txt')).toBe(lines);

  await page.keyboard.press('Control+End');
  await page.locator('.view-line', { hasText: 'line 199' }).waitFor();
  await page.reload();
  await page.locator('.view-line', { hasText: 'line 199' }).waitFor();
  await expect.poll(() => page.locator('.active-line-number').innerText()).toBe('200');
});

test('a page that is closed while one types has sent every letter', async () => {
  const { page, read } = await editing({ 'a.txt': 'a\n', 'b.txt': 'b\n' });
  for (const name of ['a.txt', 'b.txt']) {
    await front(page, name);
    await toStart(page);
    await page.keyboard.type('typed ');
  }
  const asked = new Promise((resolve) => page.once('dialog', (question) => resolve(question.accept())));
  await page.close({ runBeforeUnload: true });
  await asked;
  await expect.poll(() => read('a.txt') + read('b.txt')).toBe('typed a\ntyped b\n');
});

test('what was found in markdown is in sight beside its preview, however its lines wrap', async () => {
  const notes = `${`${'a word and '.repeat(30)}\n`.repeat(200)}the needle\n${'an end\n'.repeat(200)}`;
  const { page } = await editing({ 'a.txt': 'first\n', 'notes.md': notes });
  await page.setViewportSize({ width: 1000, height: 820 });
  await page.keyboard.press('Control+Shift+F');
  await page.getByRole('combobox', { name: 'Find in files' }).fill('the needle');
  await page.getByRole('dialog').getByText('notes.md').waitFor();
  await page.keyboard.press('Enter');
  const code = page.locator('.slot:not(.hidden) .monaco-editor');
  await expect.poll(async () => (await code.boundingBox())!.width).toBeLessThan(400);
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
  expect(await shown(page)).toContain('the needle');
});

test('code wears the colours of the house, and a word is a keyword only where it is one', async () => {
  const KEYWORD = 'rgb(226, 144, 113)';
  const CALLED = 'rgb(127, 176, 216)';
  const TEXT = 'rgb(197, 200, 206)';
  const NUMBER = 'rgb(216, 164, 106)';
  const STRING = 'rgb(143, 197, 138)';
  const cases: [name: string, text: string, colours: Record<string, string[]>][] = [
    [
      'a.kt',
      'package harbor.data\ndata class Job(val open: Int)\nfun send() { if (open) jobs.get(0xFF) }\n',
      { [KEYWORD]: ['package', 'data', 'class', 'val', 'fun', 'if'], [CALLED]: ['send', 'get'], [NUMBER]: ['0xFF'] },
    ],
    [
      'a.ts',
      'const type = get(map.delete(from));\nif (type) import("a");\n',
      { [KEYWORD]: ['const', 'if', 'import'], [CALLED]: ['get', 'delete'], [STRING]: ['"a"'] },
    ],
    ['a.json', '{"a": "b", "c": null}\n', { [CALLED]: ['"a"', '"c"'], [STRING]: ['"b"'], [KEYWORD]: ['null'] }],
    ['a.sql', "select id from jobs where id = 'a'\n", { [KEYWORD]: ['select', 'from', 'where'], [STRING]: ["'a'"] }],
  ];
  const { page } = await editing(Object.fromEntries(cases.map(([name, text]) => [name, text])));
  for (const [name, , colours] of cases) {
    await front(page, name);
    // In one go: a line that is drawn anew in between has no colour.
    const words = () =>
      page.evaluate(() => {
        const found: Record<string, string[]> = {};
        for (const span of document.querySelectorAll('.slot:not(.hidden) .view-line span span'))
          (found[getComputedStyle(span).color] ??= []).push(span.textContent!.trim());
        return found;
      });
    await expect.poll(words).toMatchObject(colours);
    const { [TEXT]: _, 'rgb(183, 187, 194)': __, ...others } = await words();
    expect(Object.keys(others).sort()).toEqual(Object.keys(colours).sort());
  }
});
