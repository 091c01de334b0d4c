import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { TestProgram } from './harness.ts';

const FILES = {
  'src/apple.txt': 'a red apple\nanother apple\n',
  'src/application.txt': 'apply here\n',
  'src/pear.txt': 'a pear beside the apple\n',
  'src/fence.txt': 'old',
  'src/plum.txt': 'plums at the fence\n',
  'src/late.txt': 'late',
  'src/next.txt': 'next',
  'src/lines.txt': 'one\ntwo\nthree',
  'src/found.txt': 'wanted and found',
  'src/third.txt': 'third',
  'src/names.css': ':root { --old: red; }\na { color: var(--old); }',
  'src/drawing.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  'one/twin.txt': '',
  'two/twin.txt': '',
};

const program = new TestProgram();
let page: Page;

beforeAll(async () => {
  const project = join(program.root, 'project');
  for (const [name, text] of Object.entries(FILES)) {
    mkdirSync(dirname(join(project, name)), { recursive: true });
    writeFileSync(join(project, name), text);
  }
  program.options.folder = project;
  ({ page } = await program.launch());
  await page.locator('.tab').waitFor();
});
afterAll(() => program.end());

/** Nothing lies over the window. */
beforeEach(() => page.keyboard.press('Escape'));

const dialog = () => page.getByRole('dialog');
const frontTab = () => page.locator('.tab.active .name').textContent();

async function openPlum() {
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type('plum');
  await page.getByRole('option', { name: 'plum.txt' }).waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(frontTab).toBe('plum.txt');
}

test('shortcuts go by the letters of the layout, and digits by their place', async () => {
  const keyboard = await page.context().newCDPSession(page);
  const press = async (code: string, key: string, modifiers: number) => {
    for (const type of ['rawKeyDown', 'keyUp'] as const) {
      await keyboard.send('Input.dispatchKeyEvent', { type, code, key, modifiers });
    }
  };
  const [alt, controlAndShift] = [1, 10];
  // A French keyboard: A stands where others have Q, and digits need Shift.
  await press('KeyQ', 'A', controlAndShift);
  await dialog().getByPlaceholder('Find action').waitFor();
  await page.keyboard.press('Escape');
  await dialog().waitFor({ state: 'detached' });
  const panel = page.locator('.bottom-slot');
  await press('Digit3', '"', alt);
  await panel.getByPlaceholder('Find in files').waitFor();
  await press('Digit3', '"', alt);
  await panel.waitFor({ state: 'detached' });
});

test('an undo too many in a field takes nothing back in the text behind it', async () => {
  await openPlum();
  await page.locator('.monaco-editor .view-lines').click();
  await page.keyboard.type('written');
  await page.keyboard.press('Alt+3');
  const field = page.locator('.bottom-slot').getByPlaceholder('Find in files');
  await field.fill('');
  await field.pressSequentially('word');
  for (let press = 0; press < 4; press++) await page.keyboard.press('Control+z');
  await expect.poll(() => field.inputValue()).toBe('');
  expect(await field.evaluate((element) => element === document.activeElement)).toBe(true);
  const text = () => page.locator('.monaco-editor .view-lines').textContent();
  expect(await text()).toContain('written');
  await page.keyboard.press('Alt+3');
  await page.locator('.monaco-editor .view-lines').click();
  await page.keyboard.press('Control+z');
  await expect.poll(text).not.toContain('written');
});

test('what one deleted in a field comes back there, also when one has written in a text since', async () => {
  await openPlum();
  const text = page.locator('.monaco-editor .view-lines');
  await page.keyboard.press('Alt+3');
  const field = page.locator('.bottom-slot').getByPlaceholder('Find in files');
  await field.fill('');
  await field.pressSequentially('word');
  await field.press('Control+a');
  await field.press('Delete');
  await text.click();
  await page.keyboard.type('since');
  await expect.poll(() => text.textContent()).toContain('since');
  await field.click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => field.inputValue()).toBe('word');
  await page.keyboard.press('Alt+3');
  await text.click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => text.textContent()).not.toContain('since');
});

test('Enter waits for the answer to what was typed last', async () => {
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type('pe');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Backspace');
  await page.keyboard.type('applic');
  await page.keyboard.press('Enter');
  await expect.poll(frontTab).toBe('application.txt');

  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('apple');
  await dialog().getByText('3 · 2 files').waitFor();
  await page.keyboard.press('Control+A');
  await page.keyboard.type('pear');
  await page.keyboard.press('Enter');
  await expect.poll(frontTab).toBe('pear.txt');
});

test('whoever goes on typing after Enter means the file that opens', async () => {
  const text = () => page.locator('.view-lines').innerText();
  for (const [name, words] of [
    ['fence', 'New words, '],
    // It is open by now.
    ['apple', 'some'],
    ['fence', 'and more '],
  ]) {
    await page.keyboard.press('Control+Shift+N');
    await page.keyboard.type(`${name}.txt\n${words}`);
    await expect.poll(text).toContain(words!.replaceAll(' ', '\xa0'));
  }
  expect(await text()).toBe('New words, and more old'.replaceAll(' ', '\xa0'));
});

test('what is typed for several files on their way arrives in each of them', async () => {
  const text = () => page.locator('.view-lines').innerText();
  await page.keyboard.press('Control+Shift+N');
  // In one go: what is found for a part of it may be the same, and the answer to the whole still be on its way.
  await page.getByPlaceholder('Search files by name').fill('late.txt');
  await page.getByRole('option', { name: 'late.txt' }).waitFor();
  program.process.kill('SIGSTOP');
  try {
    await page.keyboard.type('\nfirst\tword ');
    await page.keyboard.press('Control+Shift+N');
    await page.keyboard.type('next.txt\nand caf');
    // As a dead key does.
    const keyboard = await page.context().newCDPSession(page);
    await keyboard.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
    await keyboard.send('Input.insertText', { text: 'é' });
    await page.keyboard.type('s ');
  } finally {
    program.process.kill('SIGCONT');
  }
  await expect.poll(text).toBe('and\xa0cafés\xa0next');
  await page.locator('.tab', { hasText: 'late.txt' }).click();
  await expect.poll(text).toMatch(/^first\s+word\slate$/);
});

test('a letter that was begun with a dead key while its file was on its way is ended in it', async () => {
  const text = page.locator('.view-lines');
  writeFileSync(join(program.options.folder!, 'soon.txt'), ' soon');
  await page.keyboard.press('Control+Shift+N');
  await page.getByPlaceholder('Search files by name').fill('soon.txt');
  await page.getByRole('option', { name: 'soon.txt' }).waitFor();
  program.process.kill('SIGSTOP');
  const keyboard = await page.context().newCDPSession(page);
  try {
    await page.keyboard.type('\ncaf');
    await keyboard.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 });
  } finally {
    program.process.kill('SIGCONT');
  }
  await text.getByText('soon').waitFor();
  await keyboard.send('Input.insertText', { text: 'é' });
  await expect.poll(() => text.innerText()).toBe('café\xa0soon');
});

test('an accent that waits for its letter keeps the keyboard where it was pressed until that comes', async () => {
  writeFileSync(join(program.options.folder!, 'later.txt'), ' later');
  await page.keyboard.press('Control+Shift+N');
  await page.getByPlaceholder('Search files by name').fill('later.txt');
  await page.getByRole('option', { name: 'later.txt' }).waitFor();
  program.process.kill('SIGSTOP');
  const keyboard = await page.context().newCDPSession(page);
  try {
    await page.keyboard.type('\ncaf');
    await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Dead', code: 'Equal' });
  } finally {
    program.process.kill('SIGCONT');
  }
  await page.locator('.view-lines').getByText('later').waitFor();
  expect(await page.evaluate(() => document.activeElement?.matches('[data-ahead]'))).toBe(true);
  await page.keyboard.type('é');
  await expect.poll(() => page.locator('.view-lines').innerText()).toBe('café\xa0later');
});

test('who goes on typing in front of a picture does not open it as text', async () => {
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type('drawing.svg\n');
  const asText = page.getByRole('button', { name: 'Open as text' });
  await asText.waitFor();
  await page.keyboard.type('words and more');
  await page.keyboard.press('Control+Shift+N');
  await dialog().first().waitFor();
  expect(await asText.count()).toBe(1);
});

test('what was found moves to the panel with the row that was chosen', async () => {
  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('apple');
  await dialog().getByText('3 · 2 files').waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Control+Enter');
  const panel = page.locator('.find');
  await expect.poll(() => panel.locator('.match.selected .line').innerText()).toBe('2');
  expect(await panel.locator('.file .fname').allInnerTexts()).toEqual(['apple.txt', 'pear.txt']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect.poll(frontTab).toBe('pear.txt');

  await panel.getByPlaceholder('File mask').fill('!pear*');
  await expect.poll(() => panel.locator('.fname').allInnerTexts()).toEqual(['apple.txt']);
  await panel.getByTitle('Regular expression').click();
  await panel.getByPlaceholder('Find in files').fill('apple(');
  await panel.getByText('not a valid expression').waitFor();
  expect(await panel.getByPlaceholder('Find in files').getAttribute('aria-invalid')).toBe('true');
});

test('a match is edited where it was found, and never over what somebody else wrote', async () => {
  const file = join(program.options.folder!, 'src/plum.txt');
  const text = () => readFileSync(file, 'utf8');
  await page.keyboard.press('Control+Shift+F');
  await dialog().getByPlaceholder('File mask').fill('');
  await dialog().getByPlaceholder('Find in files').fill('plums');
  // A newer answer would close the preview of an older one.
  await dialog().getByText('1 · 1 file').waitFor();
  await dialog().locator('.row', { hasText: 'plums' }).click();
  const preview = dialog().locator('.preview');
  await preview.locator('.view-line', { hasText: 'plums' }).click();
  await page.keyboard.press('Home');
  await page.keyboard.type('Here: ');
  await expect.poll(text).toBe('Here: plums at the fence\n');

  // Both write: what can stand together does, and the rest is neither written over nor let go.
  await page.keyboard.type('and ');
  writeFileSync(file, 'Here: plums at the fence\nan agent was here\n');
  await expect.poll(text).toBe('Here: and plums at the fence\nan agent was here\n');
  await page.keyboard.type('now ');
  writeFileSync(file, 'There: plums\n');
  await preview.getByText('Changed on disk, and unsaved here').waitFor();
  await page.keyboard.press('Escape');
  await dialog().waitFor({ state: 'detached' });
  expect(text()).toBe('There: plums\n');
  await page.locator('.tab', { hasText: 'plum.txt' }).locator('.select').click();
  await page.locator('.view-line', { hasText: 'Here: and now plums' }).waitFor();
  await page.getByRole('status').getByRole('button', { name: 'Save' }).click();
  await expect.poll(text).toContain('Here: and now plums');
  await page.keyboard.press('Control+F4');
});

test('Control+Tab goes back to the tab used before, and further while Control is held', async () => {
  await page.locator('.new-tab').click();
  await page.locator('.new-tab').click();
  await expect.poll(frontTab).toBe('Local 3');
  await page.keyboard.press('Control+Tab');
  await expect.poll(frontTab).toBe('Local 2');

  await page.keyboard.down('Control');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  const [, , third] = await page.locator('.switcher .name').allInnerTexts();
  expect(await page.locator('.switcher .picked .name').innerText()).toBe(third);
  await page.keyboard.up('Control');
  await expect.poll(frontTab).toBe(third);
});

test('a path that an agent prints opens at its line; one that may mean several files asks which', async () => {
  const agent = join(program.root, 'claude');
  writeFileSync(agent, '#!/bin/sh\necho "Look at apple.txt:2 and twin.txt"\nsleep 1000\n');
  chmodSync(agent, 0o755);
  await page.locator('.new-tab').click();
  await page.locator('.xterm-screen:visible').click();
  await page.keyboard.type(`${agent}\n`);
  const line = page.locator('.xterm-rows:visible > div', { hasText: 'Look at' }).last();
  const { x, y, height } = (await line.boundingBox())!;
  const column = await line.evaluate((row) => row.firstElementChild!.getBoundingClientRect().width / 32);
  const pointAt = async (place: number) => {
    await page.mouse.move(x + 300, y + 200);
    await page.mouse.move(x + column * (place + 0.5), y + height / 2);
  };
  // Nothing is a link before the window has noticed the agent.
  const onLink = () => page.locator('.xterm-cursor-pointer').count();
  await expect.poll(async () => (await pointAt(28), await onLink()), { interval: 500 }).toBe(1);
  await dialog().getByRole('button', { name: 'Open' }).nth(1).click();
  await expect.poll(frontTab).toBe('twin.txt');
  expect(await page.locator('.tab.active .select').getAttribute('title')).toContain('/two/twin.txt');

  await page.locator('.tab .select', { hasText: 'Local' }).last().click();
  await expect.poll(async () => (await pointAt(10), await onLink())).toBe(1);
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(frontTab).toBe('apple.txt');
  await expect.poll(() => page.locator('.active-line-number:visible').innerText()).toBe('2');
});

test('what is pressed for files that have not been found yet is pressed there, in its order', async () => {
  const text = () => page.locator('.view-lines').innerText();
  const press = (...keys: string[]) =>
    keys.reduce((done, key) => done.then(() => page.keyboard.press(key)), Promise.resolve());
  await page.keyboard.press('Control+Shift+N');
  program.process.kill('SIGSTOP');
  try {
    await page.keyboard.type('lines.txt\n');
    await press('Control+G');
    await page.keyboard.type('2\nTo ');
    await press('ArrowDown', 'End');
    await page.keyboard.type(' Men');
    await press('Control+Shift+F');
    await page.keyboard.type('wanted\n');
    await page.keyboard.type('Lost');
    await press('Control+Shift+N');
    await page.keyboard.type('third.txt\nThe ');
  } finally {
    program.process.kill('SIGCONT');
  }
  await expect.poll(text).toBe('The\xa0third');
  await page.locator('.tab', { hasText: 'found.txt' }).click();
  await expect.poll(text).toBe('Lost\xa0and\xa0found');
  await page.locator('.tab', { hasText: 'lines.txt' }).click();
  await expect.poll(text).toBe('one\nTo\xa0two\nthree\xa0Men');
});

test('a new name that is typed at once goes into its field', async () => {
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type('names.css\n');
  await expect.poll(frontTab).toBe('names.css');
  await page.keyboard.press('Control+Home');
  for (let step = 0; step < 10; step++) await page.keyboard.press('ArrowRight');
  // What knows the names of such a file comes after its text.
  const field = page.locator('.rename-box input:visible');
  await expect.poll(async () => (await page.keyboard.press('Shift+F6'), await field.count())).toBe(1);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Shift+F6');
  await page.keyboard.type('--new\n/**/');
  const text = () => page.locator('.view-lines').innerText();
  await expect.poll(text).toBe(':root { --new/**/: red; }\na { color: var(--new); }'.replaceAll(' ', '\xa0'));
});

test('an editor action has the key that was pressed for it, also on a German keyboard, and none once that is cleared', async () => {
  const keyboard = await page.context().newCDPSession(page);
  /** Control and "ü": to the browser it has the number that others give to another key. */
  const press = async () => {
    const key = { code: 'BracketLeft', key: 'ü', modifiers: 2, windowsVirtualKeyCode: 186 };
    for (const type of ['rawKeyDown', 'keyUp'] as const)
      await keyboard.send('Input.dispatchKeyEvent', { type, ...key });
  };
  const inKeymap = async (act: (row: Locator) => Promise<unknown>) => {
    await page.keyboard.press('Control+Alt+S');
    await dialog().getByRole('button', { name: 'Keymap' }).click();
    await dialog().getByPlaceholder('Filter').fill('Duplicate Line');
    await act(dialog().locator('.row', { hasText: 'Duplicate Line' }));
    await page.keyboard.press('Escape');
    await dialog().waitFor({ state: 'detached' });
  };
  await openPlum();
  const lines = page.locator('.view-line', { hasText: 'plums' });
  await expect.poll(() => lines.count()).toBe(1);

  await inKeymap(async (row) => {
    await row.locator('button.keys').click();
    await press();
    await row.getByText('Ctrl+[').waitFor();
  });
  await page.locator('.monaco-editor .view-line').first().click();
  await press();
  await expect.poll(() => lines.count()).toBe(2);
  await page.keyboard.press('Control+D');

  await inKeymap((row) => row.getByRole('button', { name: 'Clear' }).click());
  await page.locator('.monaco-editor .view-line').first().click();
  await press();
  await page.keyboard.press('Control+D');
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await expect.poll(() => lines.first().innerText()).toMatch(/!$/);
  expect(await lines.count()).toBe(2);
});

test('of two actions with one key the same one runs in a text and beside it', async () => {
  await openPlum();
  await page.evaluate(() => localStorage.setItem('tarvik.keymap', '{"search.goToFile":["ctrl+shift+a"]}'));
  await page.reload();
  await page.locator('.monaco-editor textarea').first().focus();
  for (const place of ['text', 'tree']) {
    if (place === 'tree') await page.keyboard.press('Alt+1');
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.tagName))
      .toBe(place === 'tree' ? 'DIV' : 'TEXTAREA');
    await page.keyboard.press('Control+Shift+A');
    await dialog().getByPlaceholder('Search files by name').waitFor();
    await page.keyboard.press('Escape');
    await dialog().waitFor({ state: 'detached' });
  }
});

test('a split shows the text where one stands in it, and the next letter goes there', async () => {
  await page.locator('.tab', { hasText: 'plum.txt' }).first().click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('here');
  await page.keyboard.press('Control+Backslash');
  await expect.poll(() => page.locator('.monaco-editor[role="code"]').count()).toBe(2);
  const second = page.locator('[data-pane-group]').nth(1);
  await second.locator('textarea:focus').waitFor();
  await page.keyboard.type('!');
  await second.locator('.view-line', { hasText: /here!$/ }).waitFor();
});
