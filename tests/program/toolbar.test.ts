import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { startProgram } from './harness.ts';

const APP = `plugins { id 'com.android.application' }
android {
  flavorDimensions 'tier'
  productFlavors { free { dimension 'tier' } paid { dimension 'tier' } }
}`;

test('the toolbar chooses where and what to run, and arranges the panes', async () => {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.connect('R5CT', { model: 'Pixel_9' });
  tools.defineEmulator('Tablet');
  tools.defineEmulator('Medium_Phone_API_36.1');
  let folder = '';
  const { page } = await startProgram({
    env: tools.env,
    prepare({ home, profile }) {
      folder = join(home, 'harbor');
      mkdirSync(join(folder, 'app'), { recursive: true });
      writeFileSync(join(folder, 'settings.gradle'), "include ':app'\n");
      writeFileSync(join(folder, 'app/build.gradle'), APP);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
    },
  });
  await page.locator('.project-row').click();

  const device = page.locator('.device-menu');
  const named = (menu: string) => page.locator(`.${menu} .widget-label`).textContent();
  await expect.poll(() => named('device-menu')).toBe('Pixel 9');
  await device.locator('.widget').click();
  const emulator = join(tools.folder, 'sdk/emulator/emulator');
  chmodSync(emulator, 0o644);
  const start = device.getByTitle('Start Tablet', { exact: true });
  await start.click();
  await device.locator('.widget').click();
  await device.getByRole('alert').waitFor();
  chmodSync(emulator, 0o755);
  await start.click();
  await expect.poll(() => named('device-menu')).toBe('Tablet');
  await device.locator('.widget .dot.ok').waitFor();
  await device.locator('.widget').click();
  expect(await device.getByRole('alert').count()).toBe(0);
  await device.getByRole('button', { name: 'Stop' }).click();
  await start.waitFor();

  // Emulators often differ only at their ends.
  await page.setViewportSize({ width: 1_000, height: 700 });
  await device.getByRole('menuitemradio', { name: 'Medium Phone API 36.1' }).click();
  expect(await device.locator('.widget-label .end').innerText()).toBe('API 36.1');

  const variant = page.locator('.variant-menu');
  await variant.locator('.widget').click();
  await page.keyboard.type('release PAID');
  await page.keyboard.press('Enter');
  await expect.poll(() => named('variant-menu')).toBe('paidRelease');
  await variant.locator('.widget').click();
  expect(await variant.locator('.row .label').allTextContents()).toEqual([
    'paidRelease',
    'freeDebug',
    'freeRelease',
    'paidDebug',
    'Reread build files',
  ]);
  await page.keyboard.type('nothing like it');
  await variant.getByText('No variant matches').waitFor();
  await page.keyboard.press('Escape');
  expect(await variant.locator('.row').count()).toBe(5);
  await page.keyboard.press('Escape');
  await variant.locator('.row').first().waitFor({ state: 'detached' });
  const pick = async (words: string) => {
    await variant.locator('.widget').click();
    await page.keyboard.type(words);
    await page.keyboard.press('Enter');
  };
  await pick('paid release');
  await pick('free debug');
  await expect.poll(() => named('variant-menu')).toBe('freeDebug');
  // The usual one is an Enter away.
  await pick('');
  await expect.poll(() => named('variant-menu')).toBe('paidRelease');

  const layout = page.getByRole('button', { name: 'Window layout' });
  const panes = page.locator('.pane');
  await layout.click();
  await page.getByRole('button', { name: 'Four panes, 2 by 2' }).click();
  await expect.poll(() => panes.count()).toBe(4);
  await layout.click();
  await page.getByRole('menuitem', { name: 'Close Pane' }).click();
  await expect.poll(() => panes.count()).toBe(3);
});
