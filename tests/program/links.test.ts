import { readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { Scratch, scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { startProgram } from './harness.ts';

const shown = (page: Page) => page.locator('.slot:not(.hidden) .view-line');

async function typeInto(page: Page, name: string, text: string) {
  await page.locator('.tree-root .row', { hasText: name }).click();
  await page.locator('.tab.active', { hasText: name }).waitFor();
  await shown(page).first().click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type(text);
}

test('what is typed goes through no link that came since, over a crash too, until its place was read and meant', async () => {
  const project = scratchRepository();
  const login = join(realpathSync(scratchFolder()), 'login.sh');
  writeFileSync(login, 'export A=1\n');
  for (const name of ['a.txt', 'folder/b.txt']) project.write(name, 'one\ntwo\n');
  const program = await startProgram({ folder: project.root });
  const { page } = program;
  await page.getByTitle('Project', { exact: true }).click();
  await typeInto(page, 'a.txt', 'x');
  rmSync(join(project.root, 'a.txt'));
  symlinkSync(login, join(project.root, 'a.txt'));
  await page.keyboard.type('y');
  await page.getByText(`A link leads to ${login} now.`).waitFor();
  // By then the typed text is kept.
  await page.waitForTimeout(2_000);
  program.process.kill('SIGKILL');

  const next = await program.open(await program.start());
  await next.getByText(`A link leads to ${login} now.`).waitFor();
  await shown(next).first().click();
  // Long before the last press: on a busy machine the words have gone by then.
  const hasText = `Save once more to write to ${login}: a.txt leads there now.`;
  const told = next.locator('.statusbar .flash', { hasText }).waitFor();
  await next.keyboard.down('Control');
  // Held down, it is one press.
  for (let times = 0; times < 30; times++) {
    await next.keyboard.down('s');
    await next.waitForTimeout(50);
  }
  await next.keyboard.up('s');
  await next.keyboard.up('Control');
  await told;
  expect(readFileSync(login, 'utf8')).toBe('export A=1\n');
  await next.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(login, 'utf8')).toBe('export A=1\nxyone\ntwo\n');
});

test('a file is saved where its worktree has moved, also through a link of its own', async () => {
  const project = scratchRepository();
  project.write('CLAUDE.md', 'one\n');
  project.write('a.txt', 'one\n');
  symlinkSync('CLAUDE.md', join(project.root, 'AGENTS.md'));
  project.commit('first');
  project.git('worktree', 'add', '--quiet', '../tree');
  const tree = new Scratch(realpathSync(join(project.root, '../tree')));
  const { page } = await startProgram({ folder: tree.root });
  await page.getByTitle('Project', { exact: true }).click();
  for (const name of ['a.txt', 'AGENTS.md']) await typeInto(page, name, '1');
  project.git('worktree', 'move', '../tree', '../moved');
  await page.getByText('tree was moved').waitFor();
  for (const name of ['a.txt', 'AGENTS.md']) await typeInto(page, name, '2');
  const read = (name: string) => readFileSync(join(project.root, '../moved', name), 'utf8');
  await expect.poll(() => [read('a.txt'), read('CLAUDE.md')]).toEqual(['21one\n', '21one\n']);
});
