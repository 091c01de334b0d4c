import { readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { Scratch, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { startProgram } from './harness.ts';

const png = (width: number) =>
  sharp({ create: { width, height: 8, channels: 3, background: 'navy' } })
    .png()
    .toBuffer();

/** Stands in the middle of a merge: a text with three conflicts far from each other, a picture and a link. */
async function conflicted(): Promise<Scratch> {
  const project = scratchRepository();
  const between = (name: string) => Array.from({ length: 40 }, (_, at) => `${name} ${at}`);
  const text = (word: string, first: string[] = []) =>
    [
      ...first,
      ...between('a'),
      `${word} 1`,
      ...between('b'),
      `${word} 2`,
      ...between('c'),
      `${word} 3`,
      'end',
      '',
    ].join('\n');
  const version = async (word: string, width: number, first?: string[]) => {
    rmSync(join(project.root, 'link'), { force: true });
    symlinkSync(`../${word}`, join(project.root, 'link'));
    project.commit(word, { 'a.txt': text(word, first), 'logo.png': await png(width) });
  };
  await version('base', 10);
  project.git('switch', '--quiet', '--create', 'topic');
  await version('theirs', 30, between('new'));
  project.git('switch', '--quiet', 'main');
  await version('ours', 20);
  expect(() => project.git('merge', 'topic')).toThrow();
  return project;
}

const resolve = (page: Page, name: string) =>
  page.locator('.change.conflict', { hasText: name }).getByText('Resolve').click();

/** The words of the conflict in question that can be read in each pane. */
const inQuestion = (page: Page) =>
  page.evaluate(() =>
    ['ours', 'result', 'theirs'].map((name) => {
      const pane = document.querySelector(`.merge .pane.${name} .code`)!;
      const { top, bottom } = pane.getBoundingClientRect();
      const marks = [...pane.querySelectorAll('.view-overlays .tarvik-conflict-current')].map(
        (mark) => mark.getBoundingClientRect().top,
      );
      const lines = [...pane.querySelectorAll('.view-line')].map((line) => ({
        text: line.textContent!.replaceAll('\u00a0', ' '),
        place: line.getBoundingClientRect(),
      }));
      return lines
        .filter(({ place }) => marks.includes(place.top) && place.top >= top && place.bottom <= bottom)
        .sort((a, b) => a.place.top - b.place.top)
        .map(({ text }) => text)
        .filter((text) => /^(ours|theirs) /.test(text))
        .join();
    }),
  );

test('one sees on both sides what one decides, undo takes a decision back, and a link is settled as a link', async () => {
  const project = await conflicted();
  const behindLink = join(project.root, '../ours');
  writeFileSync(behindLink, 'nobody has committed this');
  const { page } = await startProgram({ folder: project.root });
  await page.getByTitle('Commit', { exact: true }).first().click();
  await resolve(page, 'a.txt');
  const merge = page.locator('.merge');
  const asks = async (count: string, number: number) => {
    await merge.getByText(count, { exact: true }).waitFor();
    const [ours, theirs] = [`ours ${number}`, `theirs ${number}`];
    await expect.poll(() => inQuestion(page)).toEqual([ours, `${ours},${theirs}`, theirs]);
  };
  await asks('Conflict 1 of 3', 1);
  const height = async (name: string) => (await merge.locator(`.pane.${name}`).boundingBox())!.height;
  expect(await height('ours')).toBeLessThan((await height('result')) / 2);

  // A small laptop, with Commit, the history and the tabs of a day.
  await page.setViewportSize({ width: 1000, height: 700 });
  await page.getByTitle('Git', { exact: true }).click();
  const tabs = page.getByRole('tab');
  for (let at = 2; at < 8; at++) {
    await page.getByTitle('New Terminal').click();
    await expect.poll(() => tabs.count()).toBe(at + 1);
  }
  await tabs.filter({ hasText: 'a.txt' }).click();
  await asks('Conflict 1 of 3', 1);
  await page.getByTitle('Git', { exact: true }).click();
  await page.setViewportSize({ width: 1280, height: 820 });

  await merge.getByText('Accept Left').click();
  await asks('Conflict 1 of 2', 2);
  // A panel takes the lower half of the editor, and gives it back.
  for (let press = 0; press < 2; press++) {
    await page.locator('.stripe-button[title^="Ledgra"]').click();
    await expect.poll(() => page.getByText('No output').count()).toBe(1 - press);
    await asks('Conflict 1 of 2', 2);
  }
  await merge.getByLabel('Next conflict').click();
  await asks('Conflict 2 of 2', 3);
  // In a double click the second one would be for a conflict that nobody has read.
  await merge.getByText('Accept Right').dblclick();
  await asks('Conflict 1 of 1', 2);
  await page.keyboard.press('Control+z');
  await asks('Conflict 2 of 2', 3);
  await page.keyboard.press('Enter');
  await asks('Conflict 1 of 1', 2);

  // In the result Tab is for the text, until Escape.
  const result = merge.locator('.pane.result');
  const line = result.locator('.view-line', { hasText: 'ours 2' });
  await line.click();
  await page.keyboard.press('Home');
  await page.keyboard.press('Tab');
  await expect.poll(() => line.textContent()).toMatch(/^\s+ours/);
  await page.keyboard.press('Control+z');
  await expect.poll(() => line.textContent()).toMatch(/^ours/);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Shift+Tab');
  await expect.poll(() => result.locator(':focus').count()).toBe(0);

  // A laptop with a full panel leaves the editor hardly any room.
  await page.setViewportSize({ width: 900, height: 300 });
  await merge.getByLabel('Next conflict').click();
  await merge.getByText('Both', { exact: true }).click();
  await page.setViewportSize({ width: 1280, height: 820 });
  await merge.getByText('Mark Resolved').click();
  await merge.waitFor({ state: 'detached' });
  expect(project.read('a.txt').match(/^(ours|theirs|[<=>]{7}).*$/gm)).toEqual([
    'ours 1',
    'ours 2',
    'theirs 2',
    'theirs 3',
  ]);

  await resolve(page, 'link');
  await page.getByText('../theirs').waitFor();
  await page.getByText('Take Theirs').click();
  // Fails for what is no link.
  await expect.poll(() => readlinkSync(join(project.root, 'link'))).toBe('../theirs');
  await expect.poll(() => project.git('diff', '--name-only', '--diff-filter=U')).toBe('logo.png');
  expect(readFileSync(behindLink, 'utf8')).toBe('nobody has committed this');
});

test('pictures in conflict are seen side by side, and an open one follows its file', async () => {
  const project = await conflicted();
  const { page } = await startProgram({ folder: project.root });
  const widths = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLImageElement>(':is(.whole-merge, .media-diff, .media) img')].map(
        (img) => img.naturalWidth,
      ),
    );
  await page.getByTitle('Commit', { exact: true }).first().click();
  await resolve(page, 'logo.png');
  await expect.poll(widths).toEqual([20, 30]);
  await page.getByText('Take Theirs').click();
  // In the index first, and then on disk.
  await expect.poll(() => project.git('status', '--porcelain', 'logo.png')).toBe('M  logo.png');

  // Until the list has heard of it, the row leads to the conflict that is no more.
  const row = page.locator('.changes .change', { hasText: 'logo.png' });
  await vi.waitFor(
    async () => {
      await row.locator('.open').click();
      await expect.poll(widths, { timeout: 3_000 }).toEqual([20, 30]);
    },
    { timeout: 60_000 },
  );
  project.write('logo.png', await png(40));
  await page
    .locator('section', { hasText: 'Changes' })
    .locator('.change', { hasText: 'logo.png' })
    .locator('.open')
    .click();
  await expect.poll(widths).toEqual([30, 40]);
  project.write('logo.png', await png(50));
  await expect.poll(widths).toEqual([30, 50]);

  await page.getByTitle('Project', { exact: true }).click();
  await page.locator('.tree-root .row', { hasText: 'logo.png' }).click();
  await expect.poll(widths).toEqual([50]);
  project.write('logo.png', await png(60));
  await expect.poll(widths).toEqual([60]);
});

test('a worktree that moves takes along the diffs that are open, and what was chosen in a merge', async () => {
  const project = await conflicted();
  project.git('merge', '--abort');
  project.git('worktree', 'add', '--quiet', '../tree', '-b', 'tree');
  const tree = new Scratch(join(project.root, '../tree'));
  expect(() => tree.git('merge', 'topic')).toThrow();
  tree.write('new.txt', 'new');
  const { page } = await startProgram({ folder: tree.root });
  await page.getByTitle('Commit', { exact: true }).first().click();
  await resolve(page, 'a.txt');
  await page.getByText('Accept Left').click();
  await page.getByText('Conflict 1 of 2').waitFor();
  await page.locator('.changes .change', { hasText: 'new.txt' }).click();
  await page.locator('.diff .modified .view-line', { hasText: 'new' }).waitFor();

  project.git('worktree', 'move', '../tree', '../moved');
  await page.getByText('tree was moved').waitFor();
  await page.locator('.diff .modified .view-line', { hasText: 'new' }).waitFor();
  await page.getByRole('tab', { name: 'a.txt' }).click();
  await page.getByText('Conflict 1 of 2').waitFor();
});
