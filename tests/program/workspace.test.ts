import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { scratchProject } from '../../src/core/workspace/scratch-project.ts';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

const FLAVOURS = (names: string[]) => `
  plugins { id("com.android.application") }
  android {
    flavorDimensions += "tier"
    productFlavors { ${names.map((name) => `create("${name}") { }`).join('; ')} }
  }`;

const PROJECT = {
  'settings.gradle.kts': 'include(":app")',
  'app/build.gradle.kts': FLAVOURS(['free', 'paid']),
  gradlew: '#!/bin/sh\necho "Task $1 for ${ANDROID_SERIAL:-any device}"\n',
};

test('an Android project is known with its variants, tasks and devices, and follows its build files', async () => {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.defineEmulator('Pixel_9');
  const folder = scratchProject(PROJECT);
  const program = await startProgram({
    folder,
    env: { ...tools.env, PATH: `${join(tools.folder, 'bin')}:${process.env['PATH']}` },
  });
  const { page } = program;
  const log = () => page.evaluate(() => document.querySelector('.log .console .xterm-rows')?.textContent ?? '');
  const runTask = (line: string) => page.click(`.task:has(.cmd:text-is("${line}")) .run`);

  await page.locator('.device-menu .widget').waitFor();
  // As a window that shows the screens of devices will ask.
  await page.evaluate(() => tarvik.setEmulatorsInside(true));
  await page.click('.device-menu .widget');
  await page.click('[title^="Start Pixel 9 without"]');
  await page.keyboard.press('Escape');
  await expect.poll(() => page.getAttribute('.device-menu .dot', 'class')).toContain('ok');
  expect(tools.calls().find((call) => call.startsWith('emulator'))).toContain(
    '-avd Pixel_9 -no-snapshot-load -no-window',
  );

  await page.click('.variant-menu .widget');
  await page.click('.variant-menu .row:has(.label:text-is("paidRelease"))');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await page.keyboard.press('Enter');
  await runTask('./gradlew :app:assemblePaidRelease');
  await expect.poll(log).toContain('Task :app:assemblePaidRelease for emulator-5554');

  writeFileSync(join(folder, 'app/build.gradle.kts'), FLAVOURS(['free']));
  await page.click('button:text-is("Sync")');
  await expect.poll(() => page.textContent('.statusbar')).toMatch(/Synced: 2 variants|Dependencies resolved/);
  await expect.poll(log).toContain('Task dependencies');
  await expect.poll(() => page.textContent('.variant-menu .widget-label')).toBe('freeDebug');

  await program.quit();
  expect(tools.calls()).toContain('adb -s emulator-5554 emu kill');
});
