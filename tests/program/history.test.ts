import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { answerWith, startProgram } from './harness.ts';

const commit = (page: Page, subject: string) => page.locator('.log .commit', { hasText: subject });

async function choose(page: Page, subject: string, item: string) {
  await commit(page, subject).click({ button: 'right' });
  await page.locator('.menu .item', { hasText: item }).click();
}

test('history is rewritten from the log and from the branch menu, and every branch and byte comes back', async () => {
  const project = scratchRepository();
  project.git('config', 'user.name', 'Ada');
  project.git('config', 'user.email', 'ada@example.test');
  project.commit('Base', { a: 'base\n', b: 'base\n' });
  project.git('branch', 'topic');
  project.commit('One', { a: 'one\n' });
  project.commit('<b>Two</b>', { b: 'two\n' });
  project.git('switch', '--quiet', 'topic');
  project.commit('Topic', { a: 'topic\n' });
  project.git('switch', '--quiet', 'main');
  const before = project.everything();
  const subjects = () => project.git('log', '--format=%s').split('\n');
  const { page } = await startProgram({ folder: project.root });
  const undo = async () => {
    await page.locator('.log .author').first().click();
    await page.keyboard.press('Control+z');
    await expect.poll(() => project.everything()).toEqual(before);
  };
  await page.getByTitle('Git', { exact: true }).click();

  await choose(page, 'One', 'Interactively Rebase');
  const plan = page.locator('.sheet.rebase');
  await plan.getByText('Rebase 2 commits on main').waitFor();
  await plan.locator('.step', { hasText: 'One' }).getByText('Drop').click();
  await plan.getByText('1 of 2 kept').waitFor();
  await plan.getByText('Start Rebase').click();
  await expect.poll(subjects).toEqual(['<b>Two</b>', 'Base']);
  await expect.poll(() => commit(page, 'One').count()).toBe(0);
  await page.getByText('Rebase done').waitFor();
  await page.reload();
  await page.getByTitle('Git', { exact: true }).click();
  await undo();

  await choose(page, 'Base', 'Squash commits after');
  const message = page.locator('.dialog textarea');
  await expect.poll(() => message.inputValue()).toBe('<b>Two</b>\n\n- One');
  await message.fill('Both');
  await page.keyboard.press('Control+Enter');
  await expect.poll(subjects).toEqual(['Both', 'Base']);
  await page.getByText('Squash done').waitFor();
  await undo();

  await page.locator('.branch-widget .widget').click();
  await page.locator('.entry[title=topic]').click();
  await page.getByText('Merge topic into main').click();
  await page.locator('.banner', { hasText: 'Merge in progress' }).waitFor();
  await page.locator('.banner').getByRole('button', { name: 'Abort' }).click();
  await expect.poll(() => project.everything()).toEqual(before);
  await page.locator('.banner').waitFor({ state: 'detached' });

  project.write('b', 'in no commit\n');
  await choose(page, 'Base', 'Reset and discard');
  await page.frameLocator('iframe').getByRole('button', { name: 'Reset' }).click();
  await page.getByText('Reset (hard) done').waitFor();
  const undoAfterReload = async () => {
    await page.reload();
    await page.getByTitle('Git', { exact: true }).click();
    await page.locator('.log .author').first().click();
    await page.keyboard.press('Control+z');
  };
  await undoAfterReload();
  // The file is back before the page has heard of it.
  await page.getByText('Undid reset (hard)').waitFor();
  expect(project.read('b')).toBe('in no commit\n');
  await undoAfterReload();
  await page.getByText('Nothing to undo').waitFor();
});

test('nothing is done to a branch that an agent has switched to, nor to typed text without a yes', async () => {
  const project = scratchRepository();
  project.commit('Base', { a: 'base\n' });
  project.git('branch', 'topic');
  project.commit('One', { a: 'one\n' });
  project.git('switch', '--quiet', 'topic');
  project.commit('Topic', { b: 'topic\n' });
  project.git('switch', '--quiet', 'main');
  const { page } = await startProgram({
    folder: project.root,
    prepare({ profile }) {
      const file = join(profile, 'settings.json');
      const settings = { ...JSON.parse(readFileSync(file, 'utf8')), 'tarvik.autosave': 'off' };
      writeFileSync(file, JSON.stringify(settings));
    },
  });
  const widget = page.locator('.branch-widget .widget');
  const report = page.locator('.remote');
  await widget.click();
  await page.locator('.entry[title=topic]').click();
  const merge = page.getByText('Merge topic into main');
  await merge.waitFor();
  project.git('switch', '--quiet', '--create', 'prod');
  const before = project.everything();
  await expect.poll(() => widget.textContent()).toContain('prod');
  await merge.click();
  await report.getByText('By now prod is checked out, and not main').waitFor();
  expect(project.everything()).toEqual(before);

  await page.getByTitle('Git', { exact: true }).click();
  await page.keyboard.press('Alt+1');
  await page.locator('.tree-root .row', { hasText: 'a' }).first().dblclick();
  const text = page.locator('.monaco-editor .view-lines');
  await text.click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('typed ');
  const ask = async (answer: string) => {
    await choose(page, 'Base', 'Reset and discard');
    const question = page.frameLocator('iframe');
    await question.getByText('Reset and discard the changes to this file?').waitFor();
    await answerWith(question.getByRole('button', { name: answer, exact: true }));
  };
  await ask('Cancel');
  expect(await text.textContent()).toContain('typed');
  expect(project.everything()).toEqual(before);
  await ask('Reset');
  await page.getByText('Reset (hard) done').waitFor();
  await expect.poll(() => text.textContent()).toBe('base');
  await commit(page, 'Base').click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => project.read('a')).toBe('typed one\n');
});

test('a rebase goes on when Tarvik ends, waits for nobody, and leaves no remark in what is committed in a shell', async () => {
  const project = scratchRepository();
  project.git('config', 'user.name', 'Ada');
  project.git('config', 'user.email', 'ada@example.test');
  project.commit('Base', { a: 'base' });
  project.git('switch', '--quiet', '--create', 'topic');
  for (const name of ['one', 'two', 'three']) project.commit(name, { [name]: name });
  project.commit('clashes', { a: 'topic' });
  project.git('switch', '--quiet', 'main');
  project.commit('Main', { a: 'main' });
  project.git('switch', '--quiet', 'topic');
  const waits = 'echo; touch .git/waits; until [ -e .git/go-on ]; do sleep 0.05; done';
  writeFileSync(join(project.root, '.git/hooks/post-commit'), `#!/bin/sh\n${waits}\n`, { mode: 0o755 });
  const program = await startProgram({ folder: project.root });
  const { page } = program;

  await page.locator('.branch-widget .widget').click();
  await page.locator('.entry[title=main]').click();
  await page.getByText('Rebase topic onto main').click();
  await expect.poll(() => existsSync(join(project.root, '.git/waits'))).toBe(true);
  await program.quit();
  const again = await program.open(await program.start());
  await again.getByTitle('Commit', { exact: true }).first().click();
  await again.locator('.banner', { hasText: 'Rebase in progress' }).getByRole('button', { name: 'Abort' }).click();
  await again.getByText('Git is still at work on this rebase').first().waitFor();
  project.write('.git/go-on', '');
  await expect.poll(() => readdirSync(join(project.root, '.git')).join()).not.toContain('tarvik');
  expect(project.git('log', '--format=%s').split('\n')).toEqual(['three', 'two', 'one', 'Main', 'Base']);

  project.write('a', 'settled');
  project.git('add', 'a');
  project.git('-c', 'core.editor=true', 'commit', '--quiet');
  expect(project.git('log', '-1', '--format=%B').trim()).toBe('clashes');
});
