import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { answerWith, startProgram } from './harness.ts';

/** A repository with worktrees, and in its main checkout an agent that waits for a "Yes". */
async function besideAQuestion(...worktrees: string[]) {
  const folder = join(mkdtempSync(join(tmpdir(), 'tarvik-keys-')), 'shop');
  mkdirSync(folder);
  writeFileSync(join(folder, 'a.txt'), 'first\n');
  const identity = ['-c', 'user.name=A', '-c', 'user.email=a@b.c'];
  const git = (...args: string[]) => execFileSync('git', [...identity, ...args], { cwd: folder });
  git('init', '-q', '-b', 'main');
  git('add', '.');
  git('commit', '-qm', 'One');
  for (const name of worktrees) git('worktree', 'add', '-q', `../${name}`, '-b', name);
  const program = await startProgram({
    folder,
    prepare({ home, profile }) {
      makePrograms(join(home, 'bin'), home);
      writeFileSync(join(profile, 'worktree-agent.json'), '{ "on": false }');
    },
  });
  const { page, home } = program;
  const heard = () => {
    const file = join(home, '.claude/heard.jsonl');
    return existsSync(file) ? readFileSync(file, 'utf8') : '';
  };
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const goTo = (name: string) => page.locator('.workspaces .open', { hasText: name }).click();
  await inShell(page);
  await page.keyboard.type('claude\n');
  await page.locator('.xterm-rows', { hasText: '? for shortcuts' }).waitFor();
  await page.keyboard.type('ask Push by force? Yes / No\n');
  await page.locator('.worktree + *', { hasText: 'Push by force?' }).first().waitFor();
  const agent = (await where(page))!;
  return { page, program, folder, git, press, goTo, agent, heard, isAnswered: () => heard().includes('"chose"') };
}

/** The shell that has the keyboard, or else the name of what has it. */
const where = (page: Page) =>
  page.evaluate(() => {
    const { activeElement } = document;
    const shell = activeElement?.closest<HTMLElement>('[data-session]')?.dataset.session;
    return shell ?? activeElement?.getAttribute('aria-label');
  });
const inShell = (page: Page) => expect.poll(() => where(page)).toMatch(/^term-/);
const outside = (page: Page) => expect.poll(() => where(page)).toMatch(/does not have the keyboard/);

/** From now on the window comes to a folder when it is told to. */
async function holdWindow(page: Page) {
  await page.evaluate(() => {
    const { tarvik } = window as unknown as { tarvik: Record<string, (folder: string) => Promise<unknown>> };
    const open = tarvik['openFolder']!;
    tarvik['openFolder'] = async (folder) => {
      await new Promise<void>((resolve) => Object.assign(window, { letCome: resolve }));
      return open(folder);
    };
  });
  return () => page.evaluate(() => (window as unknown as { letCome(): void }).letCome());
}

test('a shell that ends, or whose folder goes, leads nobody into an agent', async () => {
  const { page, git, press, goTo, agent, isAnswered } = await besideAQuestion('two', 'three');
  const newShell = async () => {
    await expect.poll(() => where(page)).not.toBe(agent);
    await inShell(page);
  };
  const ends: [string, () => Promise<unknown>][] = [
    ['before it', () => page.getByTitle('New Terminal').first().click()],
    [
      'beside it',
      () =>
        page
          .getByTitle('Split Right')
          .first()
          .click()
          .then(() => page.getByText('New Terminal').click()),
    ],
  ];
  for (const [place, open] of ends) {
    await open();
    await newShell();
    await press('Control+D');
    await page.keyboard.type('git status\n');
    await outside(page);
    await press('Enter');
    await page.getByText('Press Tab').waitFor();
    expect([place, isAnswered()]).toEqual([place, false]);
    await press('Tab');
    await expect.poll(() => where(page)).toBe(agent);
  }
  for (const name of ['two', 'three']) {
    await goTo(name);
    await newShell();
    await page.locator('[data-place=worktrees] [aria-busy=true]').waitFor({ state: 'detached' });
    const shell = await where(page);
    git('worktree', 'remove', '--force', `../${name}`);
    // It comes along: whoever types there types on.
    while (!(await page.locator('.tab', { hasText: 'main' }).count())) await press('x', 'Enter');
    await press('Enter');
    expect([await where(page), isAnswered()]).toEqual([shell, false]);
    await goTo('main');
    await expect.poll(() => where(page)).toBe(agent);
  }
  await press('Enter');
  await expect.poll(isAnswered).toBe(true);
});

test('whoever goes to an agent is there at once', async () => {
  const { page, press, goTo, agent, isAnswered } = await besideAQuestion('two');
  const inNewShell = async () => {
    await page.getByTitle('New Terminal').first().click();
    await expect.poll(() => where(page)).not.toBe(agent);
    await inShell(page);
  };
  const other = async () => {
    await goTo('two');
    await page.locator('.branch-widget .widget', { hasText: 'two' }).waitFor();
    await inShell(page);
  };
  const tab = page.locator('.tab .select', { hasText: 'main' });
  const cross = page.locator('.tab.active').getByTitle(/^Close/);
  const ways: [string, () => Promise<unknown>, () => Promise<unknown>][] = [
    ['the key that closes what is before it', inNewShell, () => press('Control+F4')],
    ['the cross of what is before it', inNewShell, () => cross.click()],
    ['its tab', inNewShell, () => tab.click()],
    ['its card', other, () => goTo('main')],
    ['out of a tool window', () => press('Alt+0'), () => press('Escape')],
    ['a closed dialog', () => press('Control+Alt+s'), () => press('Escape')],
    ['a new page', async () => {}, () => page.reload()],
  ];
  for (const [way, leave, come] of ways) {
    await leave();
    await come();
    await expect.poll(() => where(page), { message: way, timeout: 10_000 }).toBe(agent);
  }
  expect(isAnswered()).toBe(false);
  // Nothing moves, and nothing asks.
  await press('Enter');
  await expect.poll(isAnswered).toBe(true);
  await page.locator('.workspaces .question').waitFor({ state: 'detached' });
  await page.locator('.workspaces .open', { hasText: 'main' }).press('Enter');
  await expect.poll(() => where(page)).toBe(agent);
});

test('the key that leads to an agent neither answers nor stops it, held or pressed twice', async () => {
  const { page, press, goTo, agent, heard, isAnswered } = await besideAQuestion('two');
  const card = page.locator('.workspaces .open', { hasText: 'main' });
  const keyboard = await page.context().newCDPSession(page);
  /** At one moment, however long the window takes to hear it. */
  const pressQuickly = async (...keys: ('Enter' | 'Escape')[]) => {
    const timestamp = Date.now() / 1_000;
    for (const key of keys) {
      const about = { key, code: key, windowsVirtualKeyCode: key === 'Enter' ? 13 : 27, timestamp };
      await keyboard.send('Input.dispatchKeyEvent', {
        type: 'keyDown',
        ...about,
        ...(key === 'Enter' && { text: '\r' }),
      });
      await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp', ...about });
    }
  };
  const ways: [string, () => Promise<unknown>][] = [
    ['twice', () => pressQuickly('Enter', 'Enter')],
    ['held', () => Promise.all(Array.from({ length: 20 }, () => page.keyboard.down('Enter')))],
  ];
  await card.evaluate((button) => {
    button.addEventListener('click', () => (button.dataset.presses = `${button.dataset.presses ?? ''}.`));
  });
  for (const [way, enter] of ways) {
    await goTo('two');
    await page.locator('.branch-widget .widget', { hasText: 'two' }).waitFor();
    await inShell(page);
    await card.evaluate((button) => (button.dataset.presses = ''));
    await card.focus();
    await enter();
    if (way === 'held') expect(await card.getAttribute('data-presses')).toBe('.');
    await expect.poll(() => where(page), { message: way }).toBe(agent);
    // As long as the key is down.
    if (way === 'held') await page.keyboard.down('Enter').then(() => page.keyboard.up('Enter'));
    await press('Shift');
    expect([way, isAnswered()]).toEqual([way, false]);
  }
  await press('Alt+0');
  await expect.poll(() => where(page)).not.toBe(agent);
  // Nor does an Enter right behind it: whoever has looked goes down to "No" first.
  await pressQuickly('Escape', 'Escape', 'Enter');
  await expect.poll(() => where(page)).toBe(agent);
  await press('ArrowDown', 'Enter');
  await expect.poll(isAnswered).toBe(true);
  expect(heard()).toContain('"chose":"No"');
  expect(heard()).not.toContain('"stopped"');
});

test('whoever has gone on before the window is there writes on, in what they meant', async () => {
  const { page, press, goTo, agent, isAnswered } = await besideAQuestion('two', 'three');
  await page.getByTitle('New Terminal').first().click();
  await expect.poll(() => where(page)).not.toBe(agent);
  await press('Alt+0');
  const message = page.getByRole('textbox', { name: 'Commit message' });
  await message.waitFor();
  const letCome = await holdWindow(page);
  const comes = async (name: string) => {
    await letCome();
    await page.locator('.branch-widget .widget', { hasText: name }).waitFor();
  };

  const acts: [string, string, () => Promise<unknown>][] = [
    ['two', 'by a click', () => message.click()],
    ['main', 'by a shortcut', () => press('Alt+0')],
  ];
  for (const [name, how, act] of acts) {
    await goTo(name);
    await act();
    await page.keyboard.type('Push ', { delay: 10 });
    const arrived = comes(name);
    await page.keyboard.type(`${how}, \nand more`, { delay: 10 });
    await arrived;
    await expect.poll(() => message.inputValue()).toBe(`Push ${how}, \nand more`);
    expect([how, await where(page), isAnswered()]).toEqual([how, 'Commit message', false]);
  }

  // Nobody knows yet what has changed in the one from which they go on.
  await page.evaluate(() => {
    type Requests = { git: { status(): Promise<unknown> } };
    const { tarvik } = window as unknown as { tarvik: { at(root: string): Requests } };
    const at = tarvik.at;
    tarvik.at = (root) => {
      const requests = at(root);
      if (root.endsWith('three')) requests.git.status = () => new Promise(() => {});
      return requests;
    };
  });
  await goTo('three');
  await letCome();
  await page.locator('[data-ahead][aria-label="Commit message"]').waitFor({ state: 'attached' });
  await goTo('two');
  await press('Alt+0');
  await page.keyboard.type('. Then ', { delay: 10 });
  await comes('two');
  await page.keyboard.type('pull', { delay: 10 });
  await expect.poll(() => message.inputValue()).toBe('Push by a click, \nand more. Then pull');

  // What one writes and clicks in what is shown ahead is meant for that: the agent, though a shell was left before it.
  await goTo('main');
  await expect.poll(() => where(page)).toBe(agent);
  await page.locator('.statusbar').click({ position: { x: 500, y: 5 } });
  await comes('main');
  await expect.poll(() => where(page)).toBe(agent);
  expect(isAnswered()).toBe(false);
});

test('what one types for a worktree that cannot be opened answers no agent', async () => {
  const { page, folder, press, goTo, isAnswered } = await besideAQuestion('two');
  const letCome = await holdWindow(page);
  await goTo('two');
  await page.keyboard.type('Look at ');
  renameSync(join(folder, '../two'), join(folder, '../elsewhere'));
  await letCome();
  while (!(await page.locator('.xterm').count())) await press('x', 'Enter');
  await press('x', 'Enter');
  await outside(page);
  await press('Enter');
  await page.getByText('Press Tab').waitFor();
  expect(isAnswered()).toBe(false);
});

test('a card answers only once all that one agrees to has been in sight', async () => {
  const { page, press, goTo } = await besideAQuestion('two');
  await press('Enter');
  await page.locator('.xterm-rows', { hasText: 'You chose' }).waitFor();
  const parts = Array.from({ length: 130 }, (_, at) => `part${at}`).join(' ');
  await page.keyboard.type(`ask Bash command | echo ${parts} ; rm -r out ; echo done | Go on? Yes / No\n`);
  const asked = page.locator('.question', { hasText: 'part129' });
  await asked.waitFor();
  await goTo('two');
  const yes = asked.locator('.choice', { hasText: 'Yes' });
  /** In heights of what is in sight. */
  const scrolled = () => asked.locator('.asked > div').evaluate((box) => box.scrollTop / box.clientHeight);
  const pressed = async () => {
    await yes.dblclick();
    return scrolled();
  };
  expect(await scrolled()).toBe(0);
  // What has just moved takes no click at first.
  await expect.poll(pressed, { interval: 1_000 }).toBeGreaterThan(0);
  // Pressed twice at once, it leaves nothing out.
  expect(await scrolled()).toBeLessThan(1);
  await answerWith(yes);
});
