import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { findChromium, startProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

test('a browser of the person pastes without being asked, and says what it refuses', async () => {
  const { page, context } = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'paste-')) });
  const other = await context.newPage();
  await other.setContent('<input value="echo from-$((6*7))-elsewhere">');
  await other.locator('input').focus();
  await other.keyboard.press('Control+a');
  await other.keyboard.press('Control+c');
  await other.close();

  const lines = page.locator('.xterm-rows');
  await expect.poll(() => lines.innerText()).toMatch(/[#$]/);
  await page.locator('.xterm-helper-textarea').focus();
  await page.keyboard.press('Control+Shift+V');
  await expect.poll(() => lines.innerText()).toContain('echo from-');
  await page.keyboard.press('Enter');
  await expect.poll(() => lines.innerText()).toContain('from-42-elsewhere');

  // Whatever has no event to read from has to ask the browser.
  await expect
    .poll(() => page.evaluate(() => tarvik.clipboard.readForPaste().catch((error) => String(error))))
    .toContain('The browser keeps the clipboard to itself.');
});

test('another browser has the same settings and shows the folder that is open', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'second-'));
  const program = await startProgram({ folder });
  const { page, context } = program;
  await expect.poll(() => page.title()).toMatch(/second-.*, Tarvik/);
  await page.evaluate(() => {
    localStorage.setItem('tarvik.theme', 'light');
    dispatchEvent(new Event('blur'));
  });
  await page.evaluate(() => tarvik.about());
  // Whoever had the port before may have put it there.
  await page.evaluate(() => localStorage.setItem('tarvik.reviewOverall', '{"/":"planted"}'));
  await page.reload();
  await expect.poll(() => page.title()).toMatch(/second-.*, Tarvik/);
  expect(JSON.stringify(await page.evaluate(() => tarvik.keeper.texts({})))).not.toContain('planted');
  const second = await (await context.browser()!.newContext()).newPage();
  await second.goto(program.address!);
  await expect.poll(() => second.title()).toBe(await page.title());
  await expect.poll(() => second.evaluate(() => document.documentElement.dataset.theme)).toBe('light');
  // Whoever has been shown the window is not shown it again in the next.
  expect(await second.evaluate(() => localStorage['tarvik.tour.seen'])).toContain('worktrees');
  await expect.poll(() => second.locator('body').innerText()).toContain('second-');
});

test('a browser that loses its pipe, as one from a store does, leaves the window to any other', async () => {
  const programs = mkdtempSync(join(tmpdir(), 'store-'));
  writeFileSync(join(programs, 'chromium'), `#!/bin/sh\nexec ${findChromium()} "$@" 3<&- 4>&-\n`);
  chmodSync(join(programs, 'chromium'), 0o755);
  const env = { PATH: `${programs}:${process.env.PATH}`, WAYLAND_DISPLAY: 'wayland-none' };
  const program = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'left-')), env });
  const { page, output, profile } = program;
  expect(output).toMatch(/^\S+chromium did not open a window\.\n.*pipe.*\nOpen http:/);
  const { origin, port } = new URL(page.url());
  expect(port).toBe(readFileSync(join(profile, 'port'), 'utf8'));
  await expect.poll(() => page.locator('.xterm-rows').innerText()).toMatch(/[#$]/);
  expect(await page.evaluate(() => document.documentElement.dataset.window)).toBe('foreign');
  const stranger = await (await program.context.browser()!.newContext()).newPage();
  expect((await stranger.goto(`${origin}/index.html`))!.status()).toBe(403);
});
