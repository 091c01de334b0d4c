import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

test('what the tour speaks of is in the window, however many worktrees there are', async () => {
  const { page } = await startProgram({
    newcomer: true,
    prepare: ({ home, profile }) => {
      const folder = join(home, 'shop');
      const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'pipe' });
      mkdirSync(folder);
      git('init', '--quiet');
      git('-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '--quiet', '--allow-empty', '--message', 'Begin');
      for (let number = 1; number <= 20; number++)
        git('worktree', 'add', '--quiet', join(home, `trees/tree-${number}`));
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
    },
  });
  await page.locator('.project-row').first().click();
  const card = page.locator('.tour [role="dialog"]');
  const { height } = page.viewportSize()!;
  for (const title of ['Projects', 'Worktrees', 'New worktree']) {
    await card.getByText(title, { exact: true }).waitFor();
    const lit = async () => {
      const spot = (await page.locator('.tour .spot').boundingBox())!;
      return spot.height > 20 && spot.y > 0 && spot.y + spot.height < height;
    };
    await expect.poll(lit).toBe(true);
    await page.keyboard.press('ArrowRight');
  }
});

test('somebody new is shown the window once, and nothing that they type answers it', async () => {
  const { page } = await startProgram({
    newcomer: true,
    env: { SHELL: '/bin/bash' },
    prepare: ({ home, profile }) => {
      const projects = ['shop', 'notes'].map((name) => join(home, name));
      for (const project of projects) mkdirSync(project);
      execFileSync('git', ['init', '-q', projects[0]!]);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify(projects));
    },
  });
  const shell = page.locator('.xterm-rows').first();
  // Somebody is at work from the start, also where the first shell takes long to come.
  let isAtWork = true;
  const work = (async () => {
    for (; isAtWork; await page.waitForTimeout(300)) await page.keyboard.press('Control');
  })();
  await page.locator('.project-row').first().click();
  await page.locator('[data-session]').click();
  isAtWork = false;
  // With that key still down the first letter would be a shortcut.
  await work;
  const card = page.locator('.tour [role="dialog"]');
  const words = 'echo somebody is still typing and types on';
  await page.keyboard.type(words, { delay: 90 });
  await expect.poll(() => shell.innerText()).toContain(words);
  expect(await card.count()).toBe(0);

  // Nor does what they type without looking up, and nothing of it is lost.
  await card.getByText('Projects', { exact: true }).waitFor();
  await page.keyboard.type(' quite blind', { delay: 60 });
  await expect.poll(() => shell.innerText()).toContain(`${words} quite blind`);

  await card.getByText('Projects', { exact: true }).waitFor();
  await page.keyboard.press('Control+Shift+A');
  await page.getByPlaceholder('Find action').waitFor();
  await page.keyboard.press('Escape');

  await card.getByText('Projects', { exact: true }).waitFor();
  await page.keyboard.press('Enter');
  await card.getByText('Worktrees', { exact: true }).waitFor();
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowLeft');
  await card.getByRole('button', { name: 'Next' }).click();
  await page.keyboard.press('ArrowRight');
  await card.getByText('Inside files').waitFor();
  await page.keyboard.press('Escape');
  await card.waitFor({ state: 'detached' });
  // Back where one was.
  await page.keyboard.type('!');
  await expect.poll(() => shell.innerText()).toContain(`${words} quite blind!`);

  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('show tour');
  await page.keyboard.press('Enter');
  await card.getByText('Projects', { exact: true }).waitFor();
  await card.getByRole('button', { name: 'Skip' }).click();
  await page.reload();
  await page.locator('.statusbar').waitFor();
  expect(await page.evaluate(() => localStorage['tarvik.tour.seen'])).toContain('worktrees');
});
