import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { startProgram } from './harness.ts';

test('whoever listens hears what a shell prints, which task failed, and what an agent asks', async () => {
  const { page } = await startProgram({
    prepare({ home, profile }) {
      const folder = join(home, 'harbor');
      execFileSync('git', ['init', '--quiet', '--initial-branch', 'main', folder]);
      writeFileSync(join(folder, 'package.json'), '{ "scripts": { "check": "exit 1" } }');
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
      // Agents run here only where a test starts them.
      writeFileSync(join(profile, 'worktree-agent.json'), '{ "on": false }');
      makePrograms(join(home, 'bin'), home);
    },
  });
  await page.locator('.project-row').click();
  const shell = page.locator('.xterm-accessibility .live-region');
  await page.locator('.xterm').click();
  await page.keyboard.type('echo heard-$((6*7))\n');
  await shell.filter({ hasText: 'heard-42' }).waitFor({ state: 'attached' });

  // Each tab has a button to close it: which one is it?
  await page.getByRole('button', { name: 'Close Local 1' }).waitFor();

  const news = page.getByRole('log', { name: 'News' });
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await page.locator('.result', { hasText: 'Show Tasks' }).waitFor();
  await page.keyboard.press('Enter');
  await page.locator('.task', { hasText: 'check' }).locator('.run').click();
  await news.getByText('check failed').waitFor();
  // Away from it, nobody hears what it goes on printing.
  expect(await shell.count()).toBe(0);

  await page.locator('.xterm').first().click();
  await page.keyboard.type('claude\n');
  await page.locator('.tab .agent-mark.claude').waitFor();
  await page.locator('.xterm-rows', { hasText: 'for shortcuts' }).waitFor();
  await page.keyboard.type('ask Push by force? Yes / No\n');
  await news.getByText('Claude Code asks in main').waitFor();
  await page.locator('.stripe-button[title="Workspaces"]').click();
  const choice = page.getByRole('button', { name: '1. Yes' });
  await choice.waitFor();
  // None of this takes room in the window, which would then scroll.
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);
  const described = await choice.evaluate(
    (button) => document.getElementById(button.getAttribute('aria-describedby')!)!.innerText,
  );
  expect(described).toContain('Push by force?');
});
