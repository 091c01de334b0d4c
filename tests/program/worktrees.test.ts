import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { Scratch, scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

/** A project with worktrees, on a machine where Claude Code is the one that tests play. */
async function openProject(...branches: string[]) {
  const project = scratchRepository(join(scratchFolder(), 'harbor'));
  project.commit('first', { 'notes.txt': 'one\n' });
  const folderOf = (branch: string) => `${project.root}-worktrees/${branch}`;
  for (const branch of branches) project.git('worktree', 'add', '--quiet', '-b', branch, folderOf(branch));
  const programs = join(scratchFolder(), 'bin');
  const { page } = await startProgram({
    folder: project.root,
    env: { PATH: `${programs}:${process.env['PATH']}` },
    prepare({ home }) {
      makePrograms(programs, home);
      mkdirSync(join(home, '.claude'), { recursive: true });
    },
  });
  await page.locator('.worktree').nth(branches.length).waitFor();
  const card = (branch: string) =>
    page.locator('.item', { has: page.locator('.name', { hasText: new RegExp(`^\\s*${branch}\\s*$`) }) });
  const names = async () => (await page.locator('.worktree .name').allTextContents()).map((name) => name.trim());
  return { page, project, folderOf, card, names, box: page.frameLocator('iframe') };
}

async function discard(page: Page, card: Locator) {
  await card.locator('.worktree').click({ button: 'right' });
  await page.locator('.menu .item', { hasText: 'Remove Worktree' }).click();
}

test('nothing is lost by removing a worktree that the developer has not agreed to lose', async () => {
  const { page, project, folderOf, card, names, box } = await openProject('busy', 'safe');
  const folder = folderOf('busy');
  const agree = async () => {
    const button = box.getByRole('button', { name: 'Remove Worktree' });
    await button.waitFor();
    // Longer than a question takes no answer that comes late, as on a busy machine.
    await page.waitForTimeout(800);
    await button.click();
  };
  await page.evaluate(() => localStorage.setItem('tarvik.autosave', 'off'));

  // A worktree with nothing in it goes without a question, its branch stays.
  await discard(page, card('safe'));
  await expect.poll(names).toEqual(['main', 'busy']);
  expect(project.git('branch', '--list', 'safe')).toContain('safe');

  // Somebody writes there while the question is open, from one of the worktree's shells.
  writeFileSync(join(folder, 'draft.txt'), 'a draft');
  await page.evaluate(async (cwd) => {
    const created = await tarvik.terminal.create(cwd);
    if (!created.ok) throw new Error(created.error);
    const waits = 'until [ -e ../asked ]; do sleep 0.1; done';
    tarvik.terminal.write(created.session.id, `${waits}; while :; do date > "made later"; sleep 0.1; done\r`);
  }, folder);
  await discard(page, card('busy'));
  await box.getByText(/It holds 1 changed file, 1 open terminal\./).waitFor();
  writeFileSync(join(folder, '../asked'), '');
  await expect.poll(() => existsSync(join(folder, 'made later'))).toBe(true);
  await agree();
  await box.getByText(/It holds 2 changed files, 1 open terminal\./).waitFor();
  await box.getByRole('button', { name: 'Cancel' }).click();
  expect(new Scratch(folder).read('draft.txt')).toBe('a draft');
  await expect.poll(names).toEqual(['main', 'busy']);

  // The window stands in it, below its top, and leaves before it goes.
  mkdirSync(join(folder, 'deep'));
  await page.evaluate((deep) => tarvik.openFolder(deep), join(folder, 'deep'));
  await page.evaluate((deep) => localStorage.setItem('tarvik.root.last', deep), join(folder, 'deep'));
  await page.reload();
  await page.locator('.item.active', { hasText: 'busy' }).waitFor();
  await discard(page, card('busy'));
  await agree();
  await expect.poll(names).toEqual(['main']);
  await page.locator('.item.active', { hasText: 'main' }).waitFor();
  expect(existsSync(folder)).toBe(false);
});

test('whoever goes to another worktree types in its shell from then on', async () => {
  const { page, card } = await openProject('login', 'signup');
  const go = (branch: string) => card(branch).locator('.open').click();
  const shell = () =>
    page.evaluate(() => document.activeElement?.closest<HTMLElement>('[data-session]')?.dataset.session ?? null);
  await expect.poll(shell).not.toBeNull();
  const main = await shell();
  await go('login');
  await page.keyboard.type('all from the first letter on', { delay: 10 });
  await expect.poll(async () => ![null, main].includes(await shell())).toBe(true);
  await page.locator('.xterm-rows', { hasText: 'all from the first letter on' }).waitFor();

  await page.evaluate(() => {
    // Nobody took it: it fell.
    const fallen = ({ relatedTarget }: FocusEvent) => relatedTarget === null && document.body.append('FALLEN');
    document.addEventListener('focusout', fallen, true);
  });
  await go('main');
  await expect.poll(shell).toBe(main);
  await page.locator('[data-place=worktrees] [aria-busy=true]').waitFor({ state: 'detached' });
  await page.waitForTimeout(500);
  expect(await shell()).toBe(main);
  expect(await page.locator('body').textContent()).not.toContain('FALLEN');

  // A menu that is opened on the way keeps the keyboard from the shell that comes late.
  await go('signup');
  await page.locator('.branch-widget .widget').click();
  await card('signup').locator('.agent-mark').waitFor();
  await page.locator('.branch-popup').waitFor();
  await page.keyboard.type('not-for-the-agent');
  expect(await shell()).toBeNull();
  await page.keyboard.press('Escape');
  await expect.poll(async () => ![null, main].includes(await shell())).toBe(true);
  expect(await page.locator('.xterm-rows').allTextContents()).not.toContainEqual(expect.stringContaining('not-for'));
});

test('worktrees whose long names differ at their ends look different, and are called by their whole names', async () => {
  const alike = 'feature/decode-each-parameter-once-and-name-the-route-';
  const { page, card } = await openProject(`${alike}1`, `${alike}2`);
  const look = async (end: string) =>
    (
      await card(alike + end)
        .locator('.name')
        .screenshot({ animations: 'disabled' })
    ).toString('base64');
  expect((await look('1')) === (await look('2'))).toBe(false);
  await page.getByRole('button', { name: `${alike}1`, exact: true }).waitFor();
});

test('rows are dragged with a real pointer, and Escape puts them back', async () => {
  const { page, card, names } = await openProject('a', 'b', 'c');
  const drag = async (from: string, to: string, before: () => Promise<unknown> = async () => {}) => {
    const [source, target] = [(await card(from).boundingBox())!, (await card(to).boundingBox())!];
    await page.mouse.move(source.x + 60, source.y + 12);
    await page.mouse.down();
    await page.mouse.move(source.x + 60, source.y + 2, { steps: 3 });
    await page.mouse.move(target.x + 60, target.y + 4, { steps: 8 });
    await before();
    await page.mouse.up();
  };
  const isActive = () => page.locator('.item.active .name').textContent();
  await drag('c', 'a', () => page.locator('.drop-line').waitFor());
  await expect.poll(names).toEqual(['main', 'c', 'a', 'b']);
  await drag('b', 'c', () => page.keyboard.press('Escape'));
  await drag('a', 'a');
  await drag('a', 'main');
  await expect.poll(names).toEqual(['main', 'a', 'c', 'b']);
  // Letting go opened nothing.
  expect((await isActive())?.trim()).toBe('main');
});

test('an agent is answered from its card, but not by a click meant for what stood there before', async () => {
  const { page, folderOf, card } = await openProject('first', 'second');
  const start = async (branch: string) => {
    await card(branch).hover();
    await card(branch).locator('.row-history').click();
    await page.getByText('New session').click();
    await card(branch).getByText('agent idle').waitFor();
  };
  const say = (branch: string, text: string) =>
    page.evaluate(
      async ([folder, text]) => {
        const shell = (await tarvik.terminal.list()).find(({ cwd }) => cwd === folder)!;
        tarvik.terminal.write(shell.id, text!);
        setTimeout(() => tarvik.terminal.write(shell.id, '\r'), 300);
      },
      [folderOf(branch), text],
    );
  await start('first');
  await start('second');
  await say('second', 'ask Run the migration? Yes / No');
  const yes = card('second').locator('.choice', { hasText: 'Yes' });
  const no = card('second').locator('.choice', { hasText: 'No' });
  await no.waitFor();

  // The card above grows, and "Yes" comes to where "No" was: while the pointer rests there, and while it is on its way.
  const [one, other] = [(await yes.boundingBox())!, (await no.boundingBox())!];
  const to = [other.x + 20, other.y + 12] as const;
  const grow = (times: number) =>
    page
      .locator('.workspaces')
      .evaluate((panel, by) => (panel.style.paddingTop = `${by}px`), times * (other.y - one.y));
  for (const isThere of [true, false]) {
    await grow(0);
    await page.mouse.move(isThere ? to[0] : to[0] + 300, to[1]);
    await page.waitForTimeout(1_000);
    await grow(1);
    await page.mouse.move(...to, { steps: 3 });
    await page.mouse.down();
    await page.mouse.up();
    await page.waitForTimeout(1_500);
    expect(await yes.count()).toBe(1);
  }

  // Who answers goes on typing where they were.
  const place = () => page.evaluate(() => document.activeElement?.closest<HTMLElement>('[data-place]')?.dataset.place);
  await page.locator('.xterm:visible').last().click();
  const before = await place();
  await no.hover();
  await no.dblclick();
  await expect.poll(() => card('second').locator('.choice').count()).toBe(0);
  expect([before, await place()]).toEqual([expect.stringContaining('pane:'), before]);
  await card('second').getByText(/No/).waitFor();
});

test('an agent whose worktree somebody moves or removes is still met, and ended, in the window', async () => {
  const { page, project, folderOf, card } = await openProject('moved', 'removed', 'deleted');
  for (const branch of ['moved', 'removed', 'deleted']) {
    await card(branch).hover();
    await card(branch).locator('.row-history').click();
    await page.getByText('New session').click();
    await card(branch).getByText('agent idle').waitFor();
  }
  const shells = () => page.evaluate(() => tarvik.terminal.list());
  const before = await shells();
  project.git('worktree', 'move', folderOf('moved'), `${folderOf('moved')}-on`);
  project.git('worktree', 'remove', '--force', folderOf('removed'));
  rmSync(folderOf('deleted'), { recursive: true });

  // Where nothing is left of it, its repository takes it in, under its old name.
  const tab = (name: string) => page.getByRole('tab', { name, exact: true });
  await card('main').locator('.open').click();
  for (const name of ['removed', 'deleted']) await tab(name).and(page.getByTitle('Its folder is gone')).waitFor();
  await card('main').getByText('Its worktree is gone').waitFor();
  // The row that moved has its agent, and starts no other.
  await card('moved').getByText('agent idle').waitFor();
  await card('moved').locator('.open').click();
  await tab('moved').waitFor();
  expect(await shells()).toEqual(before);

  await page.locator('.head').hover();
  await page.getByRole('button', { name: 'Close harbor' }).click();
  await page.getByRole('button', { name: /Close and Stop Agents/ }).click();
  await expect.poll(shells).toEqual([]);
});

test('worktrees that change places keep what is theirs, also while nobody sees their list', async () => {
  const { page, project, folderOf, card } = await openProject('one', 'two');
  const [first, second] = [folderOf('one'), folderOf('two')];
  const textIn = (folder: string) => new Scratch(folder).read('notes.txt');
  const message = page.getByLabel('Commit message');
  await card('one').locator('.open').click();
  await page.locator('.item.active', { hasText: 'one' }).waitFor();
  await page.getByTitle('Commit', { exact: true }).click();
  await message.fill('of the first');
  await page.getByTitle('Project', { exact: true }).click();
  await page.getByText('notes.txt', { exact: true }).dblclick();
  await page.getByTitle(/^Workspaces/).click();
  await page.locator('.worktree').first().waitFor({ state: 'detached' });
  await page.locator('.monaco-editor .view-line', { hasText: 'one' }).click();

  // Both hold the same file, and somebody types all the while.
  const moves = [
    [first, `${first}-aside`],
    [second, first],
    [`${first}-aside`, second],
  ];
  let typed = '';
  for (const word of ['before ', ...Array.from({ length: 30 }, (_, at) => `w${at} `)]) {
    await page.keyboard.type(word, { delay: 20 });
    typed += word;
    if (word === 'before ') for (const [from, to] of moves) project.git('worktree', 'move', from!, to!);
  }
  await expect.poll(() => textIn(second)).toContain(typed);
  expect(textIn(first)).toBe('one\n');
  await page.getByTitle('Commit', { exact: true }).click();
  await expect.poll(() => message.inputValue()).toBe('of the first');

  // The next in a removed one's folder gets nothing of it.
  await page.getByTitle(/^Workspaces/).click();
  project.git('worktree', 'remove', '--force', second);
  project.git('worktree', 'move', first, second);
  await page.locator('.item.active', { hasText: 'main' }).waitFor();
  await card('two').locator('.open').click();
  await page.locator('.item.active', { hasText: 'two' }).waitFor();
  await expect.poll(() => message.inputValue()).toBe('');
  expect(textIn(second)).toBe('one\n');
});
