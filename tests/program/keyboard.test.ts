import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { GLOBAL_ACTIONS, PALETTE_ACTIONS } from '../../src/renderer/keymap/actions.ts';
import { startProgram } from './harness.ts';

const FILES = {
  'a.txt': 'first\n',
  'b.txt': 'second\n',
  'c.txt': 'third\n',
  'package.json': '{"scripts":{"hi":"echo hi"}}',
};

/** The program on a folder of its own, opened from the welcome screen by keyboard. */
async function atWork(isRepository = false) {
  let folder = '';
  const { page, process: program } = await startProgram({
    prepare({ home, profile }) {
      folder = join(home, 'harbor');
      mkdirSync(folder);
      for (const [name, text] of Object.entries(FILES)) writeFileSync(join(folder, name), text);
      const git = (...args: string[]) => execFileSync('git', args, { cwd: folder });
      if (isRepository) {
        git('init', '-q', '-b', 'main');
        git('add', 'package.json');
        const commit = ['-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-q', '--allow-empty'];
        git(...commit, '-m', 'One');
        git(...commit, '-m', 'Two');
        git('worktree', 'add', '-q', '../harbor-two', '-b', 'two');
      }
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
    },
  });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await page.locator('.project-row:focus').waitFor();
  await press('Enter');
  await at(page, 'pane shell');
  return { page, press, folder, program, read: (name: string) => readFileSync(join(folder, name), 'utf8') };
}

/** Where the keyboard is: a place, and in a pane what it shows. */
const where = (page: Page) =>
  page.evaluate(() => {
    const { activeElement } = document;
    if (!activeElement || activeElement === document.body) return 'nowhere';
    if (activeElement.closest('dialog')) return 'dialog';
    const place = activeElement.closest<HTMLElement>('[data-place]')?.dataset.place;
    if (!place?.startsWith('pane:')) return place ?? 'around';
    const kinds = { shell: '.terminal', text: '.monaco-editor' };
    const shown = Object.entries(kinds).find(([, kind]) => activeElement.closest(kind));
    return `pane ${shown?.[0] ?? ''}`.trim();
  });
const at = (page: Page, place: string) => expect.poll(() => where(page)).toBe(place);

async function open(page: Page, name: string) {
  await page.keyboard.press('Control+Shift+N');
  await page.getByRole('dialog', { name: 'Search files by name' }).waitFor();
  await page.keyboard.type(name);
  await page.getByRole('option', { name }).first().waitFor();
  // Pressed twice it opens the file all the same, and writes nothing into it.
  const { keyboard } = page;
  await Promise.all([keyboard.down('Enter'), keyboard.up('Enter'), keyboard.down('Enter'), keyboard.up('Enter')]);
  await page.locator('.tab.active', { hasText: name }).waitFor();
  await at(page, 'pane text');
}

test('the keyboard stays where the person acts, from file to tree, dialog and shell', async () => {
  const { page, press, folder, read } = await atWork();
  await page.keyboard.type('echo typed-$((6*7))\n');
  await page.getByText('typed-42').first().waitFor();
  await open(page, 'b.txt');
  await open(page, 'a.txt');
  await page.keyboard.type('0');
  await expect.poll(() => read('a.txt')).toBe('0first\n');
  await press('Control+Z');
  await expect.poll(() => read('a.txt')).toBe('first\n');

  // Whoever looks for a match from the find bar goes to the match, and not back to the bar.
  await press('Control+f');
  await at(page, 'pane');
  await press('Control+Shift+f');
  await at(page, 'dialog');
  await page.keyboard.type('first');
  await page.getByRole('option', { name: 'first' }).waitFor();
  await press('Enter');
  await at(page, 'pane text');

  // A new name for the file in front, and then keys meant for the tree.
  await press('Alt+1');
  await at(page, 'files');
  await press('ArrowDown', 'F2', 'Control+A');
  await page.keyboard.type('a1.txt');
  await press('Enter');
  await expect.poll(() => existsSync(join(folder, 'a1.txt'))).toBe(true);
  await at(page, 'files');
  await expect.poll(() => page.locator('.tree-root .selected .name').innerText()).toBe('a1.txt');
  await press('Delete');
  await page.frameLocator('iframe').locator('button:focus').waitFor();
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('IFRAME');
  await press('Enter');
  await expect.poll(() => existsSync(join(folder, 'a1.txt'))).toBe(false);
  await at(page, 'files');
  // Pressed twice, however long the machine takes for it: the second one is not for the next file.
  await page.evaluate(() =>
    Object.defineProperty(KeyboardEvent.prototype, 'timeStamp', { value: 0, configurable: true }),
  );
  await press('Enter');
  await page.evaluate(() => Reflect.deleteProperty(KeyboardEvent.prototype, 'timeStamp'));
  await at(page, 'files');
  expect(await page.locator('.tab .name').allInnerTexts()).toEqual(['Local 1', 'b.txt']);
  // The next one is chosen, and the deletion can be taken back from here.
  await expect.poll(() => page.locator('.tree-root .selected .name').innerText()).toBe('b.txt');
  await press('Control+Z');
  await expect.poll(() => existsSync(join(folder, 'a1.txt')) && read('a1.txt')).toBe('first\n');
  expect(read('b.txt')).toBe('second\n');

  // Out of a tool window to where one was; its key leads back, and closes it once one is there.
  await press('Escape');
  await at(page, 'pane text');
  await press('Alt+1');
  await at(page, 'files');
  await press('Alt+1');
  await at(page, 'pane text');
  expect(await page.locator('.tree-root').count()).toBe(0);
  await press('Alt+4');
  await at(page, 'run');
  await press('Alt+4');
  await at(page, 'pane text');

  // A shell gives the window its keys, and can be closed from inside.
  await press('Alt+F12');
  await at(page, 'pane shell');
  await press('Control+Alt+s');
  await at(page, 'dialog');
  await press('Control+F4', 'Escape');
  await at(page, 'pane shell');
  await press('Control+F4');
  await at(page, 'pane text');
  expect(await page.locator('.tab .name').allInnerTexts()).toEqual(['b.txt']);

  // A click on a button of the frame is no move to it.
  await page
    .getByTitle(/^Settings/)
    .first()
    .click();
  await at(page, 'dialog');
  await press('Escape');
  await at(page, 'pane text');
  // Also where the dialog has lost it: what was pressed there last cannot be pressed again.
  await page
    .getByTitle(/^Settings/)
    .first()
    .click();
  await page.getByRole('dialog').getByText('Keymap', { exact: true }).click();
  await page.getByTitle('Remove the shortcut').first().click({ force: true });
  await page.getByRole('button', { name: 'Reset all' }).click();
  await press('Escape');
  await at(page, 'pane text');

  // Tasks: arrows walk, and a run leaves the keyboard on its row.
  await press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await press('Enter');
  await at(page, 'tasks');
  await press('Enter');
  await page.locator('.bottom-slot').getByText('hi', { exact: true }).first().waitFor();
  await at(page, 'tasks');
});

test('what one goes on typing when a shell has ended is for no text', async () => {
  const { page, press, read } = await atWork();
  await open(page, 'a.txt');
  await press('Alt+F12');
  await at(page, 'pane shell');
  // Somebody who makes no pause, however busy the machine is.
  const typing = await page.evaluate(() =>
    Number(setInterval(() => dispatchEvent(new KeyboardEvent('keydown', { key: 'F24' })), 50)),
  );
  await press('Control+D');
  await at(page, 'pane');
  await press('Control+D', 'x');
  await page.evaluate((clock) => clearInterval(clock), typing);
  await at(page, 'pane text');
  await press('y');
  await expect.poll(() => read('a.txt')).toBe('yfirst\n');
});

test('what comes late takes no word from whoever writes elsewhere by now', async () => {
  const { page, press, read } = await atWork(true);
  // The commit window is there for each checkout, and has the keyboard for none of them.
  await press('Alt+0');
  const message = page.getByRole('textbox', { name: 'Commit message' });
  await message.waitFor();
  const checkout = (name: string) => page.locator('.workspaces .open', { hasText: name });
  for (const name of ['two', 'main']) {
    await checkout(name).click();
    await page.locator('.branch-widget .widget', { hasText: name }).waitFor();
    await message.waitFor();
    await at(page, 'pane shell');
    await page.keyboard.type('some words');
    expect(await message.inputValue()).toBe('');
    await at(page, 'pane shell');
  }

  // A shell that was asked for before one went back to the text.
  await open(page, 'a.txt');
  await page.evaluate(() => {
    type Calls = Record<string, (...args: unknown[]) => Promise<unknown>>;
    const { terminal } = (window as unknown as { tarvik: { terminal: Calls } }).tarvik;
    const held = new Promise<void>((resolve) => Object.assign(window, { letCome: resolve }));
    const create = terminal.create!;
    terminal.create = (...args) => held.then(() => create(...args));
  });
  await page.getByTitle('New Terminal').first().click();
  await page.locator('.monaco-editor .view-line').first().click();
  await press('Home');
  await page.keyboard.type('to be ');
  await page.evaluate(() => (window as unknown as { letCome(): void }).letCome());
  await expect.poll(() => page.locator('.tab').count()).toBe(3);
  await page.keyboard.type('continued ');
  await at(page, 'pane text');
  await expect.poll(() => read('a.txt')).toBe('to be continued first\n');
});

test('a checkout, a change and a commit are reached by arrows, and Tab leaves each list at once', async () => {
  const { page, press } = await atWork(true);
  const focused = () => page.evaluate(() => document.activeElement!.textContent!.replace(/\s+/g, ' ').trim());
  await page.locator('.workspaces .open', { hasText: 'two' }).waitFor();
  await press('Alt+2');
  await expect.poll(focused).toBe('main');
  await press('ArrowDown');
  expect(await focused()).toBe('two');

  // Whoever goes back to a text and writes on means that text.
  await open(page, 'c.txt');
  const widget = (name: string) => page.locator('.branch-widget .widget', { hasText: name });
  await press('Alt+2', 'ArrowDown', 'Enter');
  await widget('two').waitFor();
  await at(page, 'pane shell');
  await press('Alt+2');
  await expect.poll(focused).toBe('two');
  await press('ArrowUp', 'Enter');
  await page.keyboard.type('our ');
  await widget('main').waitFor();
  await expect.poll(() => page.locator('.view-lines').innerText()).toBe('our\xa0third');
  await press('Control+Z', 'Control+Z', 'Control+F4');
  await at(page, 'pane shell');

  await press('Alt+0');
  await page.locator('.changes .open', { hasText: 'c.txt' }).waitFor();
  await at(page, 'commit');
  await page.locator('.changes').focus();
  await page.keyboard.type('Write');
  const message = page.getByRole('textbox', { name: 'Commit message' });
  expect(await message.inputValue()).toBe('Write');
  await page.locator('.changes').focus();
  await press('ArrowDown', 'End');
  expect(await focused()).toMatch(/^c\.txt/);
  // Past "Push", which the branch offers there, to the message and on to "Commit".
  const isIn = (field: Locator) =>
    expect.poll(() => field.evaluate((node) => node === document.activeElement)).toBe(true);
  await press('Tab');
  await isIn(message);
  await page.keyboard.type(' the first two');
  const box = (name: string) => page.getByRole('checkbox', { name });
  await box('a.txt, add to git').focus();
  await press('Space');
  await isIn(box('b.txt, add to git'));
  await press('Space');
  await isIn(box('c.txt, add to git'));
  await press('Tab', 'Tab', 'Tab', 'Tab');
  expect(await focused()).toBe('Commit');

  // A hand that slips reloads nothing; whoever means it finds the message again.
  await message.click();
  await press('Control+R', 'Control+Shift+A');
  await page.getByRole('dialog', { name: 'Find action' }).waitFor();
  await page.keyboard.type('Reload Window');
  await Promise.all([page.waitForEvent('load'), press('Enter')]);
  await at(page, 'pane shell');
  await press('Alt+0');
  await expect.poll(() => message.inputValue()).toBe('Write the first two');

  // Whoever looks at the branches while they write a message goes on with it.
  await message.click();
  await page.locator('.branch-widget .widget').click();
  await page.locator('.branch-popup').waitFor();
  await press('Escape');
  await isIn(message);

  // A key that leads to a list shows where, after a click too: at what is chosen there.
  await press('Alt+9');
  await page.locator('button.commit', { hasText: 'One' }).click();
  await press('Alt+9', 'Alt+9');
  await expect.poll(() => page.locator('button.commit:focus-visible .subject').allInnerTexts()).toEqual(['One']);
});

test('a second Shift+Escape, a closed menu and a report that comes under a dialog leave the shell its keys', async () => {
  const { page, press, folder } = await atWork(true);
  const shell = page.locator('.xterm-rows').first();
  // It shows each key that reaches it.
  await page.keyboard.type('cat -v\n');
  await page.keyboard.type('here\n');
  await expect.poll(() => shell.innerText()).toMatch(/here\s+here/);
  await press('Shift+Escape', 'Shift+Escape', 'Shift+Escape');
  await at(page, 'pane shell');

  await page.locator('.tab').click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await press('x', 'Tab');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await at(page, 'pane shell');

  const gate = join(folder, 'go');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  git('remote', 'add', 'origin', folder);
  git('config', 'remote.origin.uploadpack', `sh -c 'until [ -e "${gate}" ]; do sleep 0.1; done; exit 1'`);
  git('config', 'branch.main.remote', 'origin');
  git('config', 'branch.main.merge', 'refs/heads/main');
  await press('Control+Alt+s');
  await at(page, 'dialog');
  await press('Escape');
  await at(page, 'pane shell');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Fetch');
  await press('Enter');
  const below = await page
    .locator('.report', { hasText: 'Fetching…' })
    .evaluateHandle((report) => report.closest(':popover-open'));
  await press('Control+Alt+s');
  await at(page, 'dialog');
  writeFileSync(gate, '');
  const dismiss = page.locator('.report.failed').getByTitle('Dismiss');
  await dismiss.waitFor();
  // What was open before the dialog lies below it; what opened since would lie above.
  expect(await below.evaluate((open) => open!.contains(document.querySelector('.report.failed')))).toBe(true);
  await press('Escape');
  await dismiss.click();
  await dismiss.waitFor({ state: 'detached' });
  await at(page, 'pane shell');
  await page.keyboard.type('after\n');
  await expect.poll(() => shell.innerText()).toMatch(/here\s+here\s+after\s+after/);
});

test('no action of the palette leaves the keyboard nowhere', async () => {
  const { page, press } = await atWork();
  await open(page, 'a.txt');
  const lost: string[] = [];
  for (const { title } of [...GLOBAL_ACTIONS, ...PALETTE_ACTIONS]) {
    const palette = page.getByRole('dialog', { name: 'Find action' });
    await vi.waitFor(async () => {
      // Out of a field for a name, which keeps its keys, or of a dialog that came late.
      await press('Escape', 'Control+Shift+A');
      await palette.waitFor({ timeout: 3_000 });
    }, 60_000);
    await page.keyboard.type(title);
    await press('Enter');
    // An action that has nothing to do here cannot be chosen, and one opens this dialog again.
    await vi.waitFor(async () => {
      if (await palette.isVisible()) await press('Escape');
      await palette.waitFor({ state: 'detached', timeout: 3_000 });
    }, 60_000);
    try {
      await expect.poll(() => where(page), { timeout: 5_000 }).not.toBe('nowhere');
    } catch {
      lost.push(title);
    }
    // Whatever it opened closes again.
    while ((await where(page)) === 'dialog') await press('Escape');
  }
  expect(lost).toEqual([]);
}, 600_000);
