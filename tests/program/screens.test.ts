import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { startProgram } from './harness.ts';

const APP = `plugins { id 'com.android.application' }\nandroid {}\n`;
const VIDEO = readFileSync(join(import.meta.dirname, '../../src/core/workspace/fake-tools/screen.mp4'));

/** The program at an app, with a phone on a cable. */
async function startWithPhone() {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.connect('R5', { model: 'Pixel_9' });
  const program = await startProgram({
    env: tools.env,
    prepare({ home, profile }) {
      const folder = join(home, 'harbor');
      mkdirSync(join(folder, 'app'), { recursive: true });
      writeFileSync(join(folder, 'settings.gradle'), "include ':app'\n");
      writeFileSync(join(folder, 'app/build.gradle'), APP);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
    },
  });
  await program.page.locator('.project-row').click();
  const desktop = join(program.home, 'Desktop');
  return { tools, program, page: program.page, desktop };
}

async function showPhone(page: Page) {
  await page.locator('[data-device-toggle]').click();
  await page.locator('[data-pick]').getByRole('button', { name: 'Show' }).click();
  await page.locator('.screen:visible').waitFor();
}

/** The number that the phone paints into each of its pictures. */
const numberShown = (page: Page) =>
  page.locator('.screen:visible').evaluate((canvas) => {
    const { data } = (canvas as HTMLCanvasElement).getContext('2d')!.getImageData(0, 9, 360, 1);
    return [0, 1, 2, 3, 4, 5].reduce((number, bit) => number * 2 + Number(data[(115 + bit * 26) * 4]! < 120), 0);
  });

test('a phone is watched and driven, also after its cable was pulled and the page loaded anew', async () => {
  const { tools, page } = await startWithPhone();
  await showPhone(page);
  // Each input brings one picture more: also the last of them must show, though none follows it.
  expect(await numberShown(page)).toBe(0);
  const screen = page.locator('.screen:visible');
  const { width, height } = (await screen.boundingBox())!;
  await screen.click({ position: { x: width / 4, y: height / 2 } });
  await page.keyboard.type("a'b");
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Home' }).click();
  const typed = [
    'R5 <tap> <90> <400>',
    'R5 <text> <a>',
    "R5 <text> <'>",
    'R5 <text> <b>',
    'R5 <keyevent> <66>',
    'R5 <keyevent> <3>',
  ];
  await expect.poll(() => tools.typed(), { timeout: 20_000 }).toEqual(typed);
  await expect.poll(() => numberShown(page), { timeout: 20_000 }).toBeGreaterThan(0);

  tools.disconnect('R5');
  const away = page.getByText('Reconnecting to Pixel 9…');
  await away.waitFor();
  tools.connect('R5', { model: 'Pixel_9' });
  await away.waitFor({ state: 'detached' });

  tools.screen('torn');
  const frames = async () => Number(await page.locator('.stage').getAttribute('data-frames'));
  const before = await frames();
  await expect.poll(frames, { timeout: 30_000 }).toBeGreaterThan(before + 100);

  await page.reload();
  await showPhone(page);
  await page.getByRole('button', { name: 'Close Pixel 9' }).click();
  await page.locator('.device-section').waitFor({ state: 'detached' });
}, 180_000);

test('a screenshot and videos lie on the desktop, also after a reload and at the end', async () => {
  const { program, page, desktop } = await startWithPhone();
  await showPhone(page);
  const videos = () => readdirSync(desktop).filter((name) => name.endsWith('.mp4'));
  const whole = (name: string) => readFileSync(join(desktop, name)).equals(VIDEO);
  const record = page.locator('.mirror').getByRole('button', { name: 'Record the screen' });
  await record.click();
  await page.locator('.device-menu').getByTitle('Recording the screen').waitFor();
  await page.locator('.mirror').getByRole('button', { name: 'Stop recording' }).click();
  await page.getByText('Recording saved to').waitFor();
  expect(videos().map(whole)).toEqual([true]);

  await record.click();
  await page.locator('.device-menu').getByTitle('Recording the screen').waitFor();
  await page.reload();
  await expect.poll(() => videos().filter(whole).length, { timeout: 30_000 }).toBe(2);

  await showPhone(page);
  await record.click();
  await page.locator('.device-menu').getByTitle('Recording the screen').waitFor();
  await program.quit();
  expect(videos().map(whole)).toEqual([true, true, true]);
}, 180_000);
