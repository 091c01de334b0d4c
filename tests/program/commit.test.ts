import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

class Project {
  readonly root = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-commit-')));

  constructor(files: Record<string, string>) {
    this.git('init', '--quiet', '--initial-branch=main');
    this.git('config', 'user.name', 'Ada');
    this.git('config', 'user.email', 'ada@example.test');
    this.write(files);
    this.git('add', '--all');
    this.git('commit', '--quiet', '--message', 'First');
  }

  git(...args: string[]): string {
    return execFileSync('git', args, { cwd: this.root, encoding: 'utf8', stdio: 'pipe' });
  }

  write(files: Record<string, string>): void {
    for (const [path, text] of Object.entries(files)) writeFileSync(join(this.root, path), text);
  }

  read(path: string): string {
    return readFileSync(join(this.root, path), 'utf8');
  }

  index(path: string): string | null {
    return this.git('ls-files', '--', path) === '' ? null : this.git('show', `:${path}`);
  }

  hook(name: string, script: string): void {
    const path = join(this.root, '.git/hooks', name);
    mkdirSync(join(this.root, '.git/hooks'), { recursive: true });
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
  }
}

const row = (page: Page, section: string, name: string) =>
  page.locator('.changes section', { hasText: section }).locator('.change', { hasText: name });

/** Opens a file's diff from the commit window. */
async function openDiff(page: Page, section: string, name: string) {
  await row(page, section, name).locator('.open').click();
  const bar = page.locator('.diff .bar', { hasText: section === 'Staged' ? 'HEAD' : 'Working tree' });
  await bar.locator('.path', { hasText: name }).waitFor();
}

const arrow = (page: Page, side: 'left' | 'right') => page.locator(`.diff .tarvik-diff-take-${side}`);

/** Waits until the window has said this in passing, however short it stood there. */
async function hasSaid(page: Page, words: string) {
  await expect.poll(() => page.evaluate(() => (window as unknown as { said: string }).said)).toContain(words);
}

async function showCommit(page: Page) {
  await page.evaluate(() => {
    const heard = window as unknown as { said: string };
    heard.said = '';
    const listen = () => (heard.said += document.querySelector('.statusbar .flash')?.textContent ?? '');
    new MutationObserver(listen).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  await page.getByTitle('Commit', { exact: true }).click();
  await page.locator('.change').first().waitFor();
}

test('each change is staged, unstaged and reverted alone, to the byte, and every step is taken back', async () => {
  const lines = (end: string, change: Record<number, string> = {}) =>
    Array.from({ length: 20 }, (_, at) => change[at] ?? `line ${at}`).join(end);
  const both = { 2: 'near the top', 17: 'near the bottom' };
  const files: Record<string, (change?: Record<number, string>) => string> = {
    'plain.txt': (change) => `${lines('\n', change)}\n`,
    'open-end.txt': (change) => lines('\n', change),
    'old-mac.txt': (change) => `${lines('\r', change)}\r`,
    'windows.txt': (change) => `\ufeff${lines('\r\n', change)}\r\n`,
  };
  const project = new Project(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, text()])));
  project.write(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, text(both)])));
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);

  for (const [name, text] of Object.entries(files)) {
    await openDiff(page, 'Changes', name);
    await expect.poll(() => arrow(page, 'right').count()).toBe(2);
    await arrow(page, 'right').first().click();
    await expect.poll(() => project.index(name), { message: name }).toBe(text({ 2: both[2] }));
    expect(project.read(name)).toBe(text(both));
    await expect.poll(() => arrow(page, 'right').count()).toBe(1);

    // Reverted in the file itself, which is saved a moment later.
    await arrow(page, 'left').click();
    await expect.poll(() => project.read(name), { message: name }).toBe(text({ 2: both[2] }));
    expect(project.index(name)).toBe(text({ 2: both[2] }));
    // The keyboard is where the change has just gone: the next undo is about it.
    await page.keyboard.press('Control+z');
    await expect.poll(() => project.read(name), { message: name }).toBe(text(both));
    await page.keyboard.press('Control+Shift+z');
    await expect.poll(() => project.read(name), { message: name }).toBe(text({ 2: both[2] }));

    await openDiff(page, 'Staged', name);
    await arrow(page, 'left').click();
    await expect.poll(() => project.index(name), { message: name }).toBe(text());
    await page.keyboard.press('Control+z');
    await expect.poll(() => project.index(name), { message: name }).toBe(text({ 2: both[2] }));
  }
});

test('F7 leads through every change of every file, however quickly it is pressed and whatever was staged on the way', async () => {
  const lines = Array.from({ length: 20 }, (_, at) => `${at}`);
  const text = (...changed: number[]) => lines.map((line, at) => (changed.includes(at) ? 'new' : line)).join('\n');
  const names = ['a.txt', 'b.txt', 'c.txt'];
  const project = new Project(Object.fromEntries(names.map((name) => [name, text()])));
  project.write(Object.fromEntries(names.map((name) => [name, text(5, 15)])));
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);
  const place = page.locator('.diff .bar', { has: page.locator('.counter', { hasText: /./ }) });
  const isAt = async (name: string, count: string) =>
    expect.poll(() => place.allInnerTexts()).toEqual([expect.stringMatching(`${name}[^]*${count}`)]);

  // What is staged to its end is no longer among the changes; the review goes on from there all the same.
  await openDiff(page, 'Changes', 'a.txt');
  await isAt('a.txt', '2 changes');
  await arrow(page, 'right').first().click();
  await isAt('a.txt', '1 change');
  await arrow(page, 'right').click();
  await isAt('a.txt', 'No changes');
  await row(page, 'Staged', 'a.txt').waitFor();

  await page.evaluate(() => {
    const seen = ((window as unknown as { seen: Set<string> }).seen = new Set<string>());
    const look = () => {
      const text = (part: string) => document.querySelector(`.diff .${part}`)?.textContent ?? '';
      seen.add(`${text('path')} ${text('counter')}`);
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  while (!(await page.locator('.diff .path', { hasText: 'c.txt' }).isVisible())) await page.keyboard.press('F7');
  await isAt('c.txt', '1 / 2');
  const seen = await page.evaluate(() => [...(window as unknown as { seen: Set<string> }).seen]);
  expect(seen).toEqual(expect.arrayContaining(['b.txt 1 / 2', 'b.txt 2 / 2', 'c.txt 1 / 2']));

  // Back to a diff that is open already: the keys are there at once, and the last change comes first.
  await openDiff(page, 'Changes', 'b.txt');
  await openDiff(page, 'Changes', 'c.txt');
  await page.keyboard.press('Shift+F7');
  await isAt('b.txt', '2 / 2');
});

test('what a diff was shown with goes with it: its keys, and no other editor loses its suggestions', async () => {
  const project = new Project({ 'a.txt': 'one\n', 'b.css': 'a {\n}\n' });
  project.write({ 'a.txt': 'two\n' });
  const { page } = await startProgram({ folder: project.root });
  const front = (name: string) => page.locator('.tab.active').getByText(name, { exact: true }).waitFor();
  const open = async (name: string) => {
    await page.keyboard.press('Control+Shift+N');
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
    await front(name);
    await page.locator('.slot:not(.hidden) .view-line').first().click();
  };
  await page.locator('.tab').first().waitFor();
  await open('b.css');
  await showCommit(page);
  await openDiff(page, 'Changes', 'a.txt');
  await expect.poll(() => arrow(page, 'right').count()).toBe(1);
  await page.locator('.diff .modified-in-monaco-diff-editor .view-line').first().click();
  await page.keyboard.press('F4');
  await front('a.txt');
  await open('b.css');
  for (const key of ['F4', 'F7', 'End', 'Enter']) await page.keyboard.press(key);
  await page.keyboard.type('colo');
  await page.keyboard.press('Control+Space');
  await page.locator('.suggest-widget .monaco-list-row', { hasText: 'color' }).first().waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+S');
  await expect.poll(() => project.read('b.css')).toContain('colo');
  expect(project.read('a.txt')).toBe('two\n');
});

test('the only change of a new or deleted file is the file; ticks and their undo keep what was chosen by line', async () => {
  const project = new Project({ 'a.png': 'picture', 'gone.txt': 'one\n', 'half.txt': 'a\nb\nc\n' });
  rmSync(join(project.root, 'gone.txt'));
  project.write({ 'a.png': 'another', 'new.txt': 'new\n', 'half.txt': 'A\nb\nC\n', 'y.txt': 'y\n' });
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);

  // What an agent wrote and nobody wants goes as a whole, and comes back.
  await openDiff(page, 'Unversioned', 'y.txt');
  await arrow(page, 'left').click();
  await page.frameLocator('iframe').getByRole('button', { name: 'Move to Trash' }).press('Enter');
  await expect.poll(() => existsSync(join(project.root, 'y.txt'))).toBe(false);
  await page.locator('.changes h3').first().click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => project.read('y.txt')).toBe('y\n');

  await row(page, 'Changes', 'a.png').locator('.open').click();
  await page.locator('.media-diff').waitFor();
  await page.keyboard.press('F7');
  await page.locator('.diff .path', { hasText: 'gone.txt' }).waitFor();
  await arrow(page, 'right').click();
  await expect.poll(() => project.index('gone.txt')).toBeNull();
  await openDiff(page, 'Unversioned', 'new.txt');
  await arrow(page, 'right').click();
  await expect.poll(() => project.index('new.txt')).toBe('new\n');
  await openDiff(page, 'Staged', 'new.txt');
  await arrow(page, 'left').click();
  await expect.poll(() => project.index('new.txt')).toBeNull();
  expect(project.read('new.txt')).toBe('new\n');

  await openDiff(page, 'Changes', 'half.txt');
  await arrow(page, 'right').first().click();
  await expect.poll(() => project.index('half.txt')).toBe('A\nb\nc\n');
  const box = row(page, 'Changes', 'half.txt').getByRole('checkbox');
  await expect.poll(() => box.evaluate((node) => (node as HTMLInputElement).indeterminate)).toBe(true);
  await box.click();
  await expect.poll(() => project.index('half.txt')).toBe('A\nb\nC\n');
  await page.locator('.changes h3').first().click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => project.index('half.txt')).toBe('A\nb\nc\n');

  // Others delete the file while its diff is open: there is nothing left to stage.
  await openDiff(page, 'Unversioned', 'new.txt');
  await arrow(page, 'right').waitFor();
  rmSync(join(project.root, 'new.txt'));
  await page.locator('.diff .counter', { hasText: 'No changes' }).waitFor();
  await arrow(page, 'right').waitFor({ state: 'detached' });
});

test('a commit: refused by a hook it keeps the message, done it can be taken back until the branch moves', async () => {
  const project = new Project({ 'a.txt': 'a\n', 'b.txt': 'b\n' });
  project.hook('pre-commit', 'test ! -e block || { echo "\\033[31mNot today\\033[0m"; exit 1; }');
  project.write({ 'a.txt': 'A\n', block: '' });
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);
  const message = page.getByPlaceholder('Commit message');
  const commit = page.locator('.composer').getByRole('button', { name: 'Commit', exact: true });
  await row(page, 'Changes', 'a.txt').getByRole('checkbox').click();
  await row(page, 'Staged', 'a.txt').waitFor();
  await message.fill('Change a');
  await commit.click();
  await page.locator('.remote.failed', { hasText: 'Not today' }).waitFor();
  expect(await message.inputValue()).toBe('Change a');

  rmSync(join(project.root, 'block'));
  await commit.click();
  await expect.poll(() => project.git('log', '-1', '--format=%s')).toBe('Change a\n');
  await expect.poll(() => message.inputValue()).toBe('');
  await page.locator('.changes h3').first().click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => project.git('log', '-1', '--format=%s')).toBe('First\n');
  expect(project.index('a.txt')).toBe('A\n');
  await expect.poll(() => message.inputValue()).toBe('Change a');

  await commit.click();
  await expect.poll(() => project.git('log', '-1', '--format=%s')).toBe('Change a\n');
  await expect.poll(() => message.inputValue()).toBe('');
  project.git('commit', '--quiet', '--allow-empty', '--message', 'By an agent');
  await page.locator('.changes h3').first().click();
  await page.keyboard.press('Control+z');
  await hasSaid(page, 'the branch has moved since');
  expect(project.git('log', '-1', '--format=%s')).toBe('By an agent\n');

  await page.getByText('Amend last commit').click();
  await expect.poll(() => message.inputValue()).toBe('By an agent');
  project.git('commit', '--quiet', '--allow-empty', '--message', 'By another agent');
  await commit.click();
  await hasSaid(page, 'Somebody has committed since');
  expect(project.git('log', '-1', '--format=%s')).toBe('By another agent\n');
  // The message that came with the first tick must not become the other commit's.
  await page.getByText('Amend last commit').click();
  await expect.poll(() => message.inputValue()).toBe('By another agent');
  await page.getByText('Amend last commit').click();

  // Git would take into the commit what is staged while its hooks run: a tick waits for its end.
  project.hook('pre-commit', 'touch .git/waits; while [ ! -e .git/go ]; do sleep 0.05; done');
  project.write({ 'b.txt': 'B\n' });
  await message.fill('Only a');
  project.write({ 'a.txt': 'AA\n' });
  await row(page, 'Changes', 'a.txt').getByRole('checkbox').click();
  await row(page, 'Staged', 'a.txt').waitFor();
  await commit.click();
  await expect.poll(() => existsSync(join(project.root, '.git/waits'))).toBe(true);
  // The last tick has moved it: a click takes it once it can have been seen there.
  await page.waitForTimeout(700);
  await row(page, 'Changes', 'b.txt').getByRole('checkbox').click();
  await hasSaid(page, 'A commit is running');
  project.write({ '.git/go': '' });
  await expect.poll(() => project.git('show', '--format=%s', '--name-only')).toBe('Only a\n\na.txt\n');
  await row(page, 'Staged', 'b.txt').waitFor();
});

test('a rollback keeps files that no commit holds, and comes back unless somebody wrote since', async () => {
  const project = new Project({ 'a.txt': 'a\n', 'b.txt': 'b\n' });
  project.write({ 'a.txt': 'A\n', 'added.txt': 'added\n' });
  project.git('add', '--all');
  project.write({ 'b.txt': 'B\n' });
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);
  const rollBack = async () => {
    await row(page, 'Staged', 'a.txt').click({ button: 'right' });
    await page.getByText(/^Rollback/).click();
    await page.frameLocator('iframe').getByRole('button', { name: 'Rollback' }).click();
    await expect.poll(() => project.read('a.txt')).toBe('a\n');
  };
  // The key takes what is staged.
  for (const [section, name, key] of [
    ['Staged', 'a.txt', true],
    ['Changes', 'b.txt', false],
  ] as const) {
    await row(page, section, name).click({ button: 'right' });
    expect((await page.locator('.menu .item', { hasText: 'Rollback' }).textContent())!.includes('Alt')).toBe(key);
    await page.keyboard.press('Escape');
  }
  await rollBack();
  expect(project.read('added.txt')).toBe('added\n');
  await page.reload();
  await showCommit(page);
  await page.locator('.changes h3').first().click();
  await page.keyboard.press('Control+z');
  await expect.poll(() => project.read('a.txt')).toBe('A\n');

  project.git('add', '--all');
  await page.getByTitle('Refresh status').click();
  await rollBack();
  project.write({ 'a.txt': 'by an agent\n' });
  await page.locator('.changes h3').first().click();
  await page.keyboard.press('Control+z');
  await hasSaid(page, 'was changed since');
  expect(project.read('a.txt')).toBe('by an agent\n');

  // It only leaves the index: there is nothing to ask about.
  project.git('add', 'added.txt');
  await page.getByTitle('Refresh status').click();
  await row(page, 'Staged', 'added.txt').click({ button: 'right' });
  await page.getByText(/^Rollback/).click();
  await row(page, 'Unversioned files', 'added.txt').waitFor();
});

test('a conflict is settled region by region, and what an agent writes meanwhile is not written over unseen', async () => {
  const text = (first: string, second: string) => `\ufeffmark\r\n${first}\r\n1\r\n2\r\n3\r\n4\r\n${second}\r\n`;
  const project = new Project({ 'a.txt': text('top', 'end'), 'old.txt': 'old\n', 'name.txt': 'name\n' });
  project.git('checkout', '--quiet', '-b', 'side');
  project.git('mv', 'name.txt', 'theirs.txt');
  project.write({ 'a.txt': text('their top', 'their end') });
  rmSync(join(project.root, 'old.txt'));
  project.git('commit', '--quiet', '--all', '--message', 'Side');
  project.git('checkout', '--quiet', 'main');
  project.git('mv', 'name.txt', 'ours.txt');
  project.write({ 'a.txt': text('our top', 'our end'), 'old.txt': 'changed\n' });
  project.git('commit', '--quiet', '--all', '--message', 'Main');
  expect(() => project.git('-c', 'merge.conflictStyle=diff3', 'merge', 'side')).toThrow();

  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);
  await page.locator('.banner', { hasText: 'Merge in progress' }).waitFor();
  await row(page, 'Merge conflicts', 'a.txt').click({ button: 'right' });
  await page.getByText('Commit File…').click();
  await row(page, 'Merge conflicts', 'a.txt').getByText('Resolve').click();
  const merge = page.locator('.merge');
  await merge.getByText('Conflict 1 of 2').waitFor();
  await merge.getByText('Accept Left').click();
  await merge.getByText('Conflict 1 of 1').waitFor();
  await merge.getByText('Accept Right').click();
  await merge.getByText('Resolved', { exact: true }).waitFor();
  expect(project.git('ls-files', '--unmerged', 'a.txt')).not.toBe('');

  const theirs = `${project.read('a.txt')}by an agent\r\n`;
  project.write({ 'a.txt': theirs });
  // Two quick presses are one: nobody has read the warning yet.
  await merge.getByText('Mark Resolved').dblclick();
  await hasSaid(page, 'has changed on disk');
  expect(project.read('a.txt')).toBe(theirs);
  await page.waitForTimeout(1_600);
  await merge.getByText('Mark Resolved').click();
  await expect.poll(() => project.read('a.txt')).toBe(text('our top', 'their end'));
  await merge.waitFor({ state: 'detached' });
  // Renamed on both sides, a file is there under both names until one is dropped.
  for (const [file, answer] of [
    ['old.txt', 'Delete File'],
    ['ours.txt', 'Delete File'],
    ['theirs.txt', 'Keep File'],
    ['name.txt', 'Mark Resolved'],
  ] as const) {
    await row(page, 'Merge conflicts', file).getByText('Resolve').click();
    await merge.locator('.path', { hasText: file }).waitFor();
    await merge.getByText(answer).click();
    await row(page, 'Merge conflicts', file).waitFor({ state: 'detached' });
  }
  await page.locator('.banner').getByRole('button', { name: 'Continue' }).click();
  await expect.poll(() => existsSync(join(project.root, '.git/MERGE_HEAD'))).toBe(false);
  expect(project.git('show', 'HEAD:a.txt')).toBe(text('our top', 'their end'));
  expect(project.git('ls-tree', '--name-only', 'HEAD')).toBe('a.txt\ntheirs.txt\n');
});

test('words typed after "Push…" push nothing, and none of them is lost', async () => {
  const project = new Project({ 'a.txt': 'one\n' });
  project.write({ 'a.txt': 'two\n' });
  const remote = mkdtempSync(join(tmpdir(), 'tarvik-remote-'));
  project.git('init', '--quiet', '--bare', remote);
  project.git('remote', 'add', 'origin', remote);
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);
  const message = page.getByPlaceholder('Commit message');
  const push = page.locator('.outgoing').getByRole('button', { name: 'Push' });
  const hasKeyboard = () => push.evaluate((button) => button === document.activeElement);

  await message.focus();
  await page.keyboard.press('Control+Shift+K');
  await page.keyboard.type('typed at once, ', { delay: 30 });
  await page.locator('.tab').first().click();
  await page.keyboard.press('Control+Shift+K');
  await expect.poll(hasKeyboard).toBe(true);
  await page.keyboard.type('and a bit later');
  expect(await message.inputValue()).toBe('typed at once, and a bit later');
  expect(await page.locator('.remote').count()).toBe(0);
  expect(project.git('ls-remote', 'origin')).toBe('');

  await push.press('Enter');
  await expect.poll(() => project.git('ls-remote', 'origin')).toContain('refs/heads/main');
});

test('a comment stays at its lines, and comes back half written with its tab, after a reload and at the next start', async () => {
  const project = new Project({ 'a.txt': 'one\ntwo\nthree\n' });
  project.write({ 'a.txt': 'one\nTWO\nthree\n' });
  const program = await startProgram({ folder: project.root });
  let { page } = program;
  await showCommit(page);
  await openDiff(page, 'Changes', 'a.txt');
  const code = page.locator('.diff .modified .view-line', { hasText: 'TWO' });
  await code.click();
  await page.keyboard.press('Control+Alt+m');
  const field = page.getByLabel('Comment on line 2');
  await field.fill('Why capitals?');
  // In a narrow window its buttons are not cut off.
  await page.setViewportSize({ width: 1000, height: 700 });
  const rightOf = (what: string) =>
    page.locator(what).evaluate((element) => Math.round(element.getBoundingClientRect().right));
  const over = async () => (await rightOf('[data-review-note]')) - (await rightOf('.diff .modified'));
  await expect.poll(over).toBeLessThanOrEqual(0);
  await page.setViewportSize({ width: 1280, height: 820 });
  await page.locator('.tab', { hasText: 'Local' }).first().click();
  await page.locator('.tab', { hasText: 'a.txt (diff)' }).click();
  await expect.poll(() => field.inputValue()).toBe('Why capitals?');
  await page.keyboard.press('Control+Enter');
  await page.locator('[data-review-note=kept]', { hasText: 'Why capitals?' }).waitFor();
  expect(await page.locator('[data-review-notes]').allTextContents()).toHaveLength(2);

  await page.locator('.diff .modified .view-line', { hasText: 'one' }).click();
  await page.keyboard.press('Home');
  await page.keyboard.type('zero\n');
  const stored = async () =>
    JSON.parse((await page.evaluate(() => tarvik.keeper.texts({})))['tarvik.reviewNotes'] ?? '[]')[0];
  await expect.poll(stored).toMatchObject({ start: 3, end: 3, code: 'TWO', side: 'new', path: 'a.txt' });

  // The sign for another comment stands where the first one has its mark.
  await code.hover();
  await page.locator('.diff .modified .tarvik-note-add').click();
  // The button that removed one of them is gone, and its popup has the keyboard still.
  await page.getByPlaceholder('Leave a comment').fill('And why here?');
  await page.keyboard.press('Control+Enter');
  await page.locator('[data-review-notes="2"]').first().click();
  const review = page.getByRole('dialog', { name: 'Review comments' });
  await review.getByTitle('Remove').first().click();
  await page.locator('[data-review-notes="1"]').first().waitFor();
  await page.keyboard.press('Escape');
  await review.waitFor({ state: 'detached' });

  // Two more, one after the other, and one that shall say something else.
  const comment = async (line: string, words: string) => {
    await page.locator('.diff .modified .view-line', { hasText: line }).click();
    await page.keyboard.press('Control+Alt+m');
    await page.keyboard.type(words);
  };
  await comment('zero', 'Nothing yet');
  await comment('three', 'Half a tho');
  await page.locator('[data-review-note=kept] p').dblclick();
  await page.keyboard.type(' Say.');
  await page.locator('[data-review-notes]').first().click();
  await page.getByLabel('Overall note').fill('Take your time.');
  const written = () =>
    page
      .locator('[data-review-note] textarea')
      .evaluateAll((all) => all.map((field) => (field as HTMLTextAreaElement).value).sort());
  const words = ['And why here? Say.', 'Half a tho', 'Nothing yet'];
  expect(await written()).toEqual(words);
  await page.reload();
  await expect.poll(written).toEqual(words);
  await program.quit();
  await page.close();
  page = await program.open(await program.start());
  await expect.poll(written).toEqual(words);
  await page.locator('[data-review-notes]').first().click();
  expect(await page.getByLabel('Overall note').inputValue()).toBe('Take your time.');
}, 120_000);

test('a comment is written on while the folder of the project is renamed', async () => {
  const project = new Project({ 'a.txt': 'one\ntwo\n' });
  project.write({ 'a.txt': 'one\nTWO\n' });
  const { page } = await startProgram({ folder: project.root });
  await showCommit(page);
  await openDiff(page, 'Changes', 'a.txt');
  await page.locator('.diff .modified .view-line', { hasText: 'TWO' }).click();
  await page.keyboard.press('Control+Alt+m');
  await page.keyboard.type('Why ');
  renameSync(project.root, `${project.root}-now`);
  await expect.poll(() => page.title()).toContain('-now');
  await page.keyboard.type('capitals?');
  expect(await page.getByPlaceholder('Leave a comment').inputValue()).toBe('Why capitals?');
});
