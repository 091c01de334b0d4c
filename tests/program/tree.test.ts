import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

const FILES = {
  'src/main.ts': 'export {};\n',
  'src/util.ts': '1;\n',
  'notes.md': '# Notes\n',
  'todo.txt': 'Nothing\n',
};

/** The program on a folder with these files, its tree shown from the keyboard. */
async function inTree() {
  let folder = '';
  const { page } = await startProgram({
    prepare({ home, profile }) {
      folder = join(home, 'harbor');
      mkdirSync(join(folder, 'src'), { recursive: true });
      for (const [name, text] of Object.entries(FILES)) writeFileSync(join(folder, name), text);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
    },
  });
  await page.locator('.project-row').click();
  await page.locator('.tab').first().waitFor();
  await page.keyboard.press('Alt+1');
  await row(page, 'src').waitFor();
  /** Everything on disk, as the tree is to follow it. */
  const onDisk = () => readdirSync(folder, { recursive: true }).map(String).sort();
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  return { page, folder, onDisk, press, read };
}

const row = (page: Page, name: string) =>
  page.locator('.tree-root .row', { has: page.getByText(name, { exact: true }) });
const chosen = (page: Page) => page.locator('.tree-root .selected .name').textContent();

test('files come, change their names and places, go and come back by keyboard alone', async () => {
  const { page, onDisk, press, read } = await inTree();
  const before = onDisk();
  const says = (text: string) => page.locator('.statusbar', { hasText: text }).waitFor();
  const undo = async () => {
    await press('Control+Z');
    await says('Undid');
    expect(onDisk()).toEqual(before);
  };

  await press('ArrowDown', 'ArrowRight');
  await row(page, 'main.ts').waitFor();
  await press('ArrowDown', 'F2');
  await page.keyboard.type('app');
  await press('Enter');
  await expect.poll(onDisk).toEqual(['notes.md', 'src', 'src/app.ts', 'src/util.ts', 'todo.txt']);
  await expect.poll(() => chosen(page)).toBe('app.ts');
  await undo();

  await expect.poll(() => chosen(page)).toBe('main.ts');
  await press('Control+D');
  await says('Duplicated');
  expect(onDisk()).toEqual([...before, 'src/main copy.ts'].sort());
  await undo();

  await row(page, 'main copy.ts').waitFor({ state: 'detached' });
  await press('Escape', 'Alt+1', 'ArrowUp', 'Control+X', 'Escape', 'Alt+1', 'ArrowDown', 'Control+V');
  await says('Moved');
  expect(onDisk()).toEqual(['notes.md', 'src', 'src/main.ts', 'src/todo.txt', 'src/util.ts']);
  await undo();

  await press('Escape', 'Alt+1', 'ArrowUp', 'Delete');
  const asked = page.frameLocator('iframe');
  await asked.getByText('Delete file "todo.txt"?').waitFor();
  await asked.getByRole('button', { name: 'Move to Trash' }).press('Enter');
  await says('Moved to trash');
  expect(onDisk()).toEqual(before.filter((name) => name !== 'todo.txt'));
  await undo();
  expect(read('todo.txt')).toBe(FILES['todo.txt']);

  await press('Control+N');
  await page.keyboard.type('fresh.ts');
  await press('Enter');
  await page.locator('.monaco-editor.focused').waitFor();
  await page.keyboard.type('let a = 1;');
  await press('Control+S');
  await expect.poll(() => read('fresh.ts')).toBe('let a = 1;');
  // What was written there since is no part of having made it.
  await press('Alt+1', 'Control+Z');
  await says('fresh.ts has been written to since it was made, so it stays.');
  expect(read('fresh.ts')).toBe('let a = 1;');
});

test('a click leaves the keys to the tree; Enter, F4 and a double click go into the text', async () => {
  const { page, folder, press, read } = await inTree();
  const isAt = (kind: string) => page.locator(kind).and(page.locator(':focus, :focus-within')).waitFor();
  await row(page, 'notes.md').click();
  await page.locator('.view-line', { hasText: '# Notes' }).waitFor();
  await isAt('.tree-root');
  await press('Control+C', 'Control+X', 'Control+D');
  await expect.poll(() => existsSync(join(folder, 'notes copy.md'))).toBe(true);
  await expect.poll(() => chosen(page)).toBe('notes copy.md');
  await press('Delete');
  await page.frameLocator('iframe').getByRole('button', { name: 'Move to Trash' }).press('Enter');
  await expect.poll(() => existsSync(join(folder, 'notes copy.md'))).toBe(false);
  expect(read('notes.md')).toBe(FILES['notes.md']);

  for (const enter of [() => press('F4'), () => press('Enter'), () => row(page, 'todo.txt').dblclick()]) {
    await row(page, 'todo.txt').click();
    await isAt('.tree-root');
    await enter();
    await isAt('.monaco-editor');
  }
  await page.keyboard.type('!');
  await press('Control+S');
  await expect.poll(() => read('todo.txt')).toContain('!');
});

test('the choice moves by a name that is typed, and by the keys of any list', async () => {
  const { page, folder, press } = await inTree();
  symlinkSync('/', join(folder, 'way out'));
  await row(page, 'way out').waitFor();
  // Nothing is chosen yet: the first row wears the ring.
  await press('ContextMenu');
  await page.getByRole('menuitem', { name: 'Rename' }).waitFor();
  await press('Escape', 'Escape', 'Alt+1', 'ArrowRight');
  await row(page, 'main.ts').waitFor();
  const steps = { End: 'todo.txt', Home: 'src', n: 'notes.md', PageUp: 'src', PageDown: 'todo.txt' };
  for (const [key, name] of Object.entries(steps)) {
    await press(key);
    expect([key, await chosen(page)]).toEqual([key, name]);
  }
  await press('Escape', 'Alt+1');
  // A letter too many is taken back; nothing is deleted by it.
  await page.keyboard.type('wax');
  await press('Backspace');
  await page.keyboard.type('y ou');
  expect(await chosen(page)).toBe('way out');
  expect(await page.locator('dialog.dialogs[open]').count()).toBe(0);

  await press('Delete');
  await page.frameLocator('iframe').getByRole('button', { name: 'Move to Trash' }).press('Enter');
  await expect.poll(() => readdirSync(folder)).not.toContain('way out');
  await press('Control+Z');
  await expect.poll(() => readlinkSync(join(folder, 'way out'))).toBe('/');
});

test('a name that was given up stays given up, and one that was left is taken', async () => {
  const { page, folder, press } = await inTree();
  const rename = async (name: string, typed: string) => {
    await row(page, name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Rename…' }).click();
    await page.keyboard.type(typed);
  };
  await rename('notes.md', 'given-up');
  await press('Escape');
  await page.locator('footer.statusbar').click();
  await rename('todo.txt', 'left');
  await page.locator('footer.statusbar').click();
  await expect.poll(() => existsSync(join(folder, 'left.txt'))).toBe(true);
  expect(readdirSync(folder).sort()).toEqual(['left.txt', 'notes.md', 'src']);
});

test('a file that is dragged opens where it is dropped, and a press that hardly moves is a click', async () => {
  const { page } = await inTree();
  const tabs = () => page.locator('.tab .name').allTextContents();
  const press = async (name: string, by: number) => {
    const box = (await row(page, name).boundingBox())!;
    await page.mouse.move(box.x + 40, box.y + 10);
    await page.mouse.down();
    await page.mouse.move(box.x + 40 + by, box.y + 10 + by);
  };
  await press('notes.md', 4);
  await page.mouse.up();
  await expect.poll(tabs).toEqual(['Local 1', 'notes.md']);
  await press('todo.txt', 5);
  await page.mouse.up();
  expect(await page.locator('.tree-root .selected').textContent()).toContain('notes.md');

  await press('todo.txt', 5);
  const second = (await page.locator('.tab', { hasText: 'notes.md' }).boundingBox())!;
  await page.mouse.move(second.x + 4, second.y + 10, { steps: 4 });
  await page.mouse.up();
  await expect.poll(tabs).toEqual(['Local 1', 'todo.txt', 'notes.md']);
});
