import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { answerWith, startProgram } from './harness.ts';

const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.test', ...args], {
    cwd,
    encoding: 'utf8',
    stdio: 'pipe',
  }).trim();

function commit(folder: string, file: string): void {
  writeFileSync(join(folder, file), `${file}\n`);
  git(folder, 'add', '--all');
  git(folder, 'commit', '--quiet', '--message', `Write ${file}`);
}

/** A project with a remote, and somebody else's clone of it. */
function makeProject() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-project-')));
  const project = join(folder, 'harbor');
  mkdirSync(project);
  git(folder, 'init', '--quiet', '--bare', '--initial-branch=main', 'remote.git');
  git(project, 'init', '--quiet', '--initial-branch=main');
  for (const key of ['name', 'email']) git(project, 'config', `user.${key}`, 'ada');
  commit(project, 'README.md');
  git(project, 'branch', 'feature/login');
  git(project, 'remote', 'add', 'origin', join(folder, 'remote.git'));
  git(project, 'push', '--quiet', '--set-upstream', 'origin', 'main');
  git(folder, 'clone', '--quiet', 'remote.git', 'elsewhere');
  return { project, elsewhere: join(folder, 'elsewhere') };
}

test('the branch button follows the checkout, switches branches and reaches the remote', async () => {
  const { project, elsewhere } = makeProject();
  const { page } = await startProgram({ folder: project });
  const widget = page.locator('.branch-widget .widget');
  const report = page.locator('.remote');
  const shown = async () => (await widget.textContent())!.trim().replace(/\s+/g, ' ');
  const shows = (text: string) => expect.poll(shown).toBe(text);
  const remote = async (command: string) => {
    await widget.click();
    await page.locator('.menu-actions').getByText(command).click();
    await report.locator('.dismiss').waitFor();
    return report.locator('.what').textContent();
  };
  await shows('main');
  writeFileSync(join(project, 'new.txt'), 'written elsewhere');
  await widget.getByTitle('1 changed').waitFor();
  git(project, 'switch', '--quiet', '--create', 'made-in-a-terminal');
  await shows('made-in-a-terminal');

  await widget.click();
  await page.locator('.entry', { hasText: 'login' }).click();
  await page.getByRole('menuitem', { name: 'Checkout feature/login' }).click();
  await shows('feature/login');
  commit(project, 'login.txt');
  expect(await remote('Push')).toBe('Pushed, and feature/login now tracks origin');

  git(elsewhere, 'fetch', '--quiet');
  git(elsewhere, 'switch', '--quiet', 'feature/login');
  commit(elsewhere, 'theirs.txt');
  git(elsewhere, 'push', '--quiet');
  expect(await remote('Fetch')).toBe('Fetched: 1 behind, 0 ahead');
  await shows('feature/login ↓1');
  expect(await remote('Pull')).toBe('Pulled');

  commit(elsewhere, 'more.txt');
  git(elsewhere, 'push', '--quiet');
  commit(project, 'ours.txt');
  expect(await remote('Push')).toBe('The remote has work this branch does not. Pull before pushing.');
  await report.getByText('Details').click();
  expect(await report.locator('pre').textContent()).toContain('[rejected]');
  // Nobody here has seen what a forced push would replace: it would be refused as well.
  expect(await report.getByText('Force Push').count()).toBe(0);
  await report.getByText('Pull', { exact: true }).press('Enter');
  await report.getByText('Merge', { exact: true }).press('Enter');
  await shows('feature/login ↑2');
  expect(await remote('Push')).toBe('Pushed');
});

test('what is typed right before a pull survives it, and so does what a colleague wrote', async () => {
  const { project, elsewhere } = makeProject();
  const { page } = await startProgram({ folder: project });
  const lines = (from: string) => from.split('\n').filter((line) => /^[-+][^-+]/.test(line));
  writeFileSync(join(elsewhere, 'README.md'), 'README.md\nTheirs\n');
  git(elsewhere, 'commit', '--quiet', '--all', '--message', 'Theirs');
  git(elsewhere, 'push', '--quiet');

  await page.locator('.branch-widget .widget').waitFor();
  await page.keyboard.press('Alt+1');
  await page.locator('.tree-root .row', { hasText: 'README.md' }).dblclick();
  const pull = async () => {
    await page.locator('.branch-widget .widget').click();
    await page.locator('.menu-actions').getByText('Pull').click();
    await page.locator('.remote .dismiss').waitFor();
    return page.locator('.remote .what').textContent();
  };
  const text = page.locator('.monaco-editor .view-lines');
  await text.click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('Ours ');
  expect(await pull()).toBe('Uncommitted changes here would be overwritten. Commit or stash them first.');
  expect(lines(git(project, 'diff'))).toEqual(['-README.md', '+Ours README.md']);

  git(project, 'commit', '--quiet', '--all', '--message', 'Ours');
  git(project, 'config', 'pull.rebase', 'true');
  await text.click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('All ');
  expect(await pull()).toContain('Uncommitted changes');
  expect(lines(git(project, 'diff'))).toEqual(['-Ours README.md', '+All Ours README.md']);
});

test('a commit, a push and a message in each of two worktrees go on side by side', async () => {
  const { project } = makeProject();
  const folders: Record<string, string> = { main: project, topic: join(project, '../topic') };
  git(project, 'worktree', 'add', '--quiet', '-b', 'topic', folders.topic!);
  const inGit = (branch: string, file: string) => join(git(folders[branch]!, 'rev-parse', '--absolute-git-dir'), file);
  // Each hook says that it runs, and goes on when it is told to.
  for (const hook of ['pre-commit', 'pre-push']) {
    const wait = `dir=$(git rev-parse --git-dir); touch "$dir/${hook}"; until [ -e "$dir/${hook}-go" ]; do sleep 0.05; done`;
    writeFileSync(join(project, '.git/hooks', hook), `#!/bin/sh\n${wait}\n`, { mode: 0o755 });
  }
  for (const folder of Object.values(folders)) writeFileSync(join(folder, 'new.txt'), 'new\n');
  const { page } = await startProgram({ folder: project });
  await page.locator('.worktree').nth(1).waitFor();
  await page.getByTitle('Commit', { exact: true }).click();
  const message = page.getByPlaceholder('Commit message');
  const widget = page.locator('.branch-widget .widget');
  const go = async (branch: string) => {
    await page.locator('.item', { hasText: branch }).locator('.open').click();
    await page.locator('.item.active', { hasText: branch }).waitFor();
    await message.waitFor();
  };
  const hookRuns = (branch: string, hook: string) => expect.poll(() => existsSync(inGit(branch, hook))).toBe(true);
  const letGo = (branch: string, hook: string) => writeFileSync(inGit(branch, `${hook}-go`), '');

  for (const branch of ['main', 'topic']) {
    await go(branch);
    await expect.poll(() => widget.textContent()).toContain(branch);
    await page.locator('.change', { hasText: 'new.txt' }).getByRole('checkbox').click();
    await page.locator('.changes section', { hasText: 'Staged' }).waitFor();
    await message.fill(`Made in ${branch}`);
    await page.getByRole('button', { name: 'Commit & Push' }).click();
    await hookRuns(branch, 'pre-commit');
    await message.fill(`Next in ${branch}`);
  }
  // The window is in the other one when the first goes on.
  letGo('main', 'pre-commit');
  await hookRuns('main', 'pre-push');
  letGo('topic', 'pre-commit');
  await hookRuns('topic', 'pre-push');
  await expect.poll(() => widget.textContent()).toContain('Pushing');
  letGo('topic', 'pre-push');
  await expect.poll(() => widget.textContent()).toContain('topic');
  expect(await message.inputValue()).toBe('Next in topic');
  await go('main');
  await expect.poll(() => widget.textContent()).toContain('Pushing');
  expect(await message.inputValue()).toBe('Next in main');
  // The next one is pushed behind it.
  writeFileSync(join(project, 'next.txt'), 'next\n');
  await page.locator('.change', { hasText: 'next.txt' }).getByRole('checkbox').click();
  await page.locator('.changes section', { hasText: 'Staged' }).waitFor();
  await page.getByRole('button', { name: 'Commit & Push' }).click();
  await expect.poll(() => git(project, 'log', '-1', '--format=%s')).toBe('Next in main');
  letGo('main', 'pre-push');
  await expect.poll(() => widget.textContent()).toContain('main');
  const pushed = (branch: string) => git(join(project, '../remote.git'), 'log', '-1', '--format=%s', branch);
  await expect.poll(() => ['main', 'topic'].map(pushed)).toEqual(['Next in main', 'Made in topic']);
});

test('whoever quits in the middle of staging has staged, and a kill leaves no repository locked', async () => {
  const { project } = makeProject();
  const slow = join(project, '../slow');
  mkdirSync(slow);
  const real = execFileSync('/bin/sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim();
  const script = `#!/bin/sh\ncase "$*" in *hash-object*) sleep 1;; esac\nexec ${real} "$@"\n`;
  writeFileSync(join(slow, 'git'), script, { mode: 0o755 });
  const PATH = `${slow}:${process.env.PATH}`;
  const program = await startProgram({
    folder: project,
    // Both before the login shell was asked and after.
    env: { PATH },
    prepare: ({ home }) => writeFileSync(join(home, '.profile'), `PATH='${PATH}'\n`),
  });
  const lock = join(project, '.git/index.lock');
  const stage = async (page: Page, content: string, expected: string) => {
    const texts = { content, expected };
    await page.locator('.branch-widget .widget').waitFor();
    void page
      .evaluate(
        ({ content, expected }) => (globalThis as any).tarvik.git.stageContent('README.md', content, expected),
        texts,
      )
      .catch(() => {});
    await expect.poll(() => existsSync(lock)).toBe(true);
  };
  await stage(program.page, 'half\n', 'README.md\n');
  await program.quit();
  expect([existsSync(lock), git(project, 'show', ':README.md')]).toEqual([false, 'half']);

  await stage(await program.open(await program.start()), 'whole\n', 'half\n');
  const ended = once(program.process, 'exit');
  program.process.kill('SIGKILL');
  await ended;
  expect(existsSync(lock)).toBe(true);
  await program.open(await program.start());
  await expect.poll(() => existsSync(lock)).toBe(false);
  git(project, 'add', '--all');
});

test('a remote that never answers does not outlive the program', async () => {
  const { project } = makeProject();
  const server = createServer();
  onTestFinished(() => void server.close());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const asked = new Promise<Socket>((resolve) => server.on('connection', resolve));
  git(project, 'remote', 'set-url', 'origin', `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.git`);

  const program = await startProgram({ folder: project });
  await program.page.locator('.branch-widget .widget').click();
  await program.page.locator('.menu-actions').getByText('Fetch').click();
  const socket = await asked;
  const ended = new Promise((resolve) => socket.on('close', resolve).on('error', resolve).resume());
  await program.quit();
  await ended;
});

test('what an unpacked repository names for its files runs once somebody has read and allowed it', async () => {
  const { project } = makeProject();
  const trace = join(project, '.git/ran');
  const command = `touch ${trace}; tr a-z A-Z`;
  writeFileSync(join(project, '.gitattributes'), 'LOUD filter=loud\n');
  commit(project, 'LOUD');
  git(project, 'config', 'filter.loud.clean', command);
  writeFileSync(join(project, 'LOUD'), 'loud\n');

  const { page } = await startProgram({ folder: project });
  const changed = page.locator('.branch-widget .widget').getByTitle('1 changed');
  const dialogs = page.frameLocator('iframe');
  await changed.waitFor();
  await dialogs.getByText(command).waitFor();
  expect(existsSync(trace)).toBe(false);
  await answerWith(dialogs.getByRole('button', { name: 'Run', exact: true }));
  await changed.waitFor({ state: 'detached' });
  expect(existsSync(trace)).toBe(true);
});
