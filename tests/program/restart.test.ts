import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import type { Leave } from '../../src/shared/wire.ts';
import { startProgram } from './harness.ts';

const until = <Value>(check: () => Promise<Value>) => vi.waitFor(check, { timeout: 60_000, interval: 50 });

/** Where the panes and docks stand, to the pixel, and the tabs in them. */
async function arrangement(page: Page) {
  return page.evaluate(() => {
    const boxes = [...document.querySelectorAll('[data-pane-group], .side-slot')].map((region) => {
      const { left, top, width, height } = region.getBoundingClientRect();
      const tabs = [...region.querySelectorAll('[data-tab-index]')].map((tab) => tab.textContent!.trim());
      return { box: [left, top, width, height].map(Math.round), tabs };
    });
    return boxes;
  });
}

const shells = (page: Page) => page.evaluate(() => (globalThis as any).tarvik.terminal.list());
const activity = (page: Page) => page.evaluate(() => (globalThis as any).tarvik.terminal.activity());

const drag = async (page: Page, seam: string, by: number) => {
  const box = (await page.locator(seam).first().boundingBox())!;
  await page.mouse.move(box.x + 2, box.y + 40);
  await page.mouse.down();
  await page.mouse.move(box.x + 2 + by, box.y + 40, { steps: 5 });
  await page.mouse.up();
};

test('a reload and a restart bring back the window as it was left, a reload with the same shells', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-restart-'));
  const program = await startProgram({ folder });
  const { page } = program;
  await until(async () => expect(await page.locator('.xterm-rows').innerText()).toMatch(/[#$]/));

  await page.locator('.xterm-helper-textarea').focus();
  await page.keyboard.type('echo left-$((6*7)); sleep 1234\n');
  await until(async () => expect(await page.locator('.xterm-rows').innerText()).toContain('left-42'));
  await page.getByTitle('Split Right').first().click();
  await page.getByTitle('New Terminal').last().click();
  await until(async () => expect(await page.locator('.xterm-rows').count()).toBe(2));
  await page.locator('.xterm-helper-textarea').last().focus();
  await page.keyboard.type('mkdir deep; cd deep\n');
  const stands = (page: Page) => until(async () => expect(JSON.stringify(await activity(page))).toContain('/deep"'));
  await stands(page);
  await drag(page, '.canvas > .splitter.x', 60);
  await drag(page, '.editor-slot .splitter.x', -90);
  const left = await arrangement(page);
  const running = await shells(page);
  expect(left[0]!.box[2]).toBe(252 + 60);

  await page.reload();
  await until(async () => expect(await arrangement(page)).toEqual(left));
  await until(async () => expect(await page.locator('.xterm-rows').first().innerText()).toContain('left-42'));
  expect(await shells(page)).toEqual(running);
  expect(JSON.stringify(await activity(page))).toContain('sleep');

  await program.quit();
  const next = await program.open(await program.start());
  await until(async () => expect(await arrangement(next)).toEqual(left));
  await until(async () => expect(await shells(next)).toHaveLength(2));
  await stands(next);
});

test('who starts it again while it ends finds the same window, with what was being written', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-again-'));
  const program = await startProgram({ folder });
  const { page } = program;
  await until(async () => expect(await page.locator('.xterm-rows').innerText()).toMatch(/[#$]/));
  // It has to be killed, which takes a while.
  await page.locator('.xterm-helper-textarea').focus();
  await page.keyboard.type(`trap "" HUP TERM; sleep 1234\n`);
  await until(async () => expect(JSON.stringify(await activity(page))).toContain('"sleep"'));
  await page.getByTitle('Split Right').first().click();
  const left = await arrangement(page);
  await page.evaluate(() => (globalThis as any).tarvik.keeper.keep('tarvik.chats.draft.a', 'half a'));
  // Nor has a busy page saved all before the next program could be there.
  await page.evaluate(() =>
    addEventListener('leave', (event) =>
      (event as CustomEvent<Leave>).detail.waitUntil(new Promise((saved) => setTimeout(saved, 3_000))),
    ),
  );

  const ended = once(program.process, 'exit');
  program.process.kill('SIGTERM');
  const next = await program.open(await program.start());
  await ended;
  await until(async () => expect(await arrangement(next)).toEqual(left));
  expect(await next.evaluate(() => (globalThis as any).tarvik.keeper.texts({}))).toMatchObject({
    'tarvik.chats.draft.a': 'half a',
  });
});

test('a window shows its sections before any script runs, and they stay where they are', async () => {
  const program = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'tarvik-sketch-')) });
  const { context } = program;
  await program.page.getByTitle('Split Right').first().click();
  await drag(program.page, '.editor-slot .splitter.x', -90);
  await program.quit();

  const address = await program.start();
  const page = await context.newPage();
  let letGo = () => {};
  const held = new Promise<void>((resolve) => (letGo = resolve));
  await page.route('**/.facts.js', async (route) => (await held, route.continue()));
  await page.goto(address, { waitUntil: 'commit' });
  const sections = (found: string) =>
    page.locator(found).evaluateAll((elements) =>
      elements
        .map((element) => {
          const { left, top, width, height } = element.getBoundingClientRect();
          const { backgroundColor, borderRadius } = getComputedStyle(element);
          return [left, top, width, height].map(Math.round).concat(parseInt(borderRadius)).join() + backgroundColor;
        })
        .sort(),
    );
  // Four panes and docks, and the field of the search.
  await until(async () => expect((await sections('#sketch > i')).length).toBeGreaterThan(3));
  const early = await sections('#sketch > i');
  letGo();
  await until(async () => expect(await sections('.pane, .tool-window, .search')).toEqual(early));
  expect(await page.locator('#sketch').count()).toBe(0);
});

test('what is in no file when everything ends is there again, and takes the next letter', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kept-'));
  const file = join(folder, 'plan.txt');
  writeFileSync(file, 'first');
  const program = await startProgram({ folder });
  let { page } = program;
  const text = () => page.locator('.view-line').first().innerText();
  await page.locator('.tab').first().waitFor();
  await page.keyboard.press('Control+Shift+N');
  await page.keyboard.type('plan');
  await page.getByRole('option', { name: 'plan.txt' }).waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(text).toBe('first');
  rmSync(file);
  await page.getByText('Deleted on disk').waitFor();
  await page.keyboard.type('my-');
  // It answers once all that was typed is on disk.
  const kept = () => page.evaluate((file) => tarvik.keeper.versions(file), file);
  await expect.poll(kept).toMatchObject([{ baseline: 'first', content: 'my-first' }]);

  program.process.kill('SIGKILL');
  await once(program.process, 'exit');
  await page.close();
  page = await program.open(await program.start());
  await expect.poll(text).toBe('my-first');
  // Its line of news offers "Save", and is there before the text.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');
  await page.keyboard.press('Home');
  await page.keyboard.type('still-');
  await expect.poll(text).toBe('still-my-first');

  // Nobody is asked: it would stay, with a question.
  expect(await program.quit()).toBe(0);
  page = await program.open(await program.start());
  await expect.poll(text).toBe('still-my-first');
  expect(existsSync(file)).toBe(false);
});

test('after a power cut two projects find their tabs and what was begun there, whichever is opened first', async () => {
  const names = ['harbour', 'lighthouse'];
  const root = mkdtempSync(join(tmpdir(), 'two-'));
  const [folder, other] = names.map((name) => join(root, name)) as [string, string];
  for (const one of [folder, other]) {
    execFileSync('git', ['init', '-q', one]);
    for (const name of ['plan.txt', 'list.txt']) writeFileSync(join(one, name), 'first');
  }
  const first = await startProgram({
    folder,
    prepare({ profile }) {
      const file = join(profile, 'settings.json');
      const settings = { ...JSON.parse(readFileSync(file, 'utf8')), 'tarvik.autosave': 'off' };
      writeFileSync(file, JSON.stringify(settings));
    },
  });
  const second = await startProgram({ folder: other, env: { TARVIK_USER_DATA: first.profile } });
  const programs = [first, second];
  const tabs = (page: Page) => page.locator('[data-tab-index]').allInnerTexts();
  const message = (page: Page) => page.getByLabel('Commit message');
  const text = (page: Page) => page.locator('.view-line').first();
  for (const [at, { page }] of programs.entries()) {
    await page.locator('.tab').first().waitFor();
    for (const name of ['list', 'plan']) {
      await page.keyboard.press('Control+Shift+N');
      await page.keyboard.type(name);
      await page.getByRole('option', { name: `${name}.txt` }).waitFor();
      await page.keyboard.press('Enter');
      await page.locator('.tab.active', { hasText: `${name}.txt` }).waitFor();
    }
    await text(page).click();
    await page.keyboard.press('Home');
    await page.keyboard.type(`${names[at]} `);
    await page.getByTitle('Commit', { exact: true }).click();
    await message(page).fill(`Build the ${names[at]}`);
    const isKept = async () => JSON.stringify(await page.evaluate(() => tarvik.keeper.texts({}))).includes('Build the');
    await expect.poll(isKept).toBe(true);
  }
  const before = await Promise.all(programs.map(({ page }) => tabs(page)));
  await expect.poll(() => readFileSync(join(first.profile, 'foreign-window.json'), 'utf8')).toContain('plan.txt');
  for (const { process } of programs) process.kill('SIGKILL');
  await Promise.all(programs.map(({ process }) => process.exitCode ?? process.signalCode ?? once(process, 'exit')));

  for (const at of [1, 0]) {
    const page = await programs[at]!.open(await programs[at]!.start());
    await expect.poll(() => tabs(page)).toEqual(before[at]);
    await expect.poll(() => text(page).innerText()).toMatch(new RegExp(`^${names[at]}.first$`));
    if (!(await message(page).isVisible())) await page.getByTitle('Commit', { exact: true }).click();
    await expect.poll(() => message(page).inputValue()).toBe(`Build the ${names[at]}`);
  }
});
