import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { startProgram } from './harness.ts';

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const servers = (page: Page) => page.getByRole('dialog', { name: 'MCP servers' });
const rows = (page: Page) => servers(page).locator('.server').allInnerTexts();

test('servers are switched, connected and signed in to from a chat; its model and effort are what it starts with', async () => {
  const { page, context, home } = await startProgram({
    folder: mkdtempSync(join(tmpdir(), 'tarvik-chats-')),
    prepare({ home }) {
      makePrograms(join(home, 'bin'), home);
      const mcpServers = { docs: {}, mail: { play: { signIn: true } }, slow: { play: { takes: 1_000 } } };
      writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers }));
    },
  });
  await page.getByTitle('Chats', { exact: true }).click();
  await button(page, 'MCP servers').click();
  await expect
    .poll(() => rows(page))
    .toEqual(['docs\nUser · 2 tools', 'mail\nUser · Needs sign-in', 'slow\nUser · 2 tools']);
  await page.getByRole('switch', { name: 'Turn off docs' }).click();
  await page.getByRole('switch', { name: 'Turn on docs' }).waitFor();
  // It is on its way, also when the page that asked for it has gone.
  await page.reload();
  await page.getByTitle('Chats', { exact: true }).click();
  await button(page, 'MCP servers').click();
  await expect.poll(() => rows(page)).toContain('docs\nUser · Off');

  await servers(page).getByTitle('mail', { exact: true }).click();
  const [signIn] = await Promise.all([context.waitForEvent('page'), button(page, 'Sign in').click()]);
  await servers(page).getByText('Finish signing in in the browser, then check again.').waitFor();
  await signIn.getByText('Sign in to mail').click();
  await signIn.getByText('You can close this page.').waitFor();
  await signIn.close();
  await button(page, 'All servers').click();
  await button(page, 'Check again').click();
  await expect.poll(() => rows(page)).toContain('mail\nUser · 2 tools');
  await page.keyboard.press('Escape');

  await page.getByTitle('Model', { exact: true }).click();
  await page.getByRole('menuitemradio', { name: /^Sonnet/ }).click();
  await page.getByTitle('Model', { exact: true }).click();
  await page.getByRole('radio', { name: 'High' }).click();
  await page.keyboard.press('Escape');
  await page.locator('.composer textarea').fill('say Hello');
  await page.keyboard.press('Enter');
  await page.locator('.reply').waitFor();
  const heard = readFileSync(join(home, '.claude/heard.jsonl'), 'utf8');
  expect(heard).toContain('"--model","sonnet","--effort","high"');
});
