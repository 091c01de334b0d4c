import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { machineWithoutTools } from '../../src/core/workspace/scratch-programs.ts';
import { startProgram } from './harness.ts';

test('where neither an SDK nor an agent is installed, that is said, and nothing is started that is not there', async () => {
  const project = scratchRepository(join(scratchFolder(), 'harbor'));
  project.commit('first', {
    'settings.gradle': "include ':app'\n",
    'app/build.gradle': "plugins { id 'com.android.application' }\nandroid { namespace 'dev.harbor' }\n",
  });
  const PATH = machineWithoutTools();
  const { page } = await startProgram({
    folder: project.root,
    env: { PATH, ANDROID_HOME: '', ANDROID_SDK_ROOT: '' },
    // The login shell is asked too, and the system's profile names the folders that hold everything.
    prepare: ({ home }) => writeFileSync(join(home, '.profile'), `PATH='${PATH}'\n`),
  });
  await page.getByRole('button', { name: 'Run debug' }).click();
  await page.getByRole('region', { name: 'Devices' }).getByText('The Android SDK is not installed').waitFor();

  await page.getByRole('button', { name: 'New worktree' }).click();
  const form = page.getByRole('dialog', { name: 'New worktree' });
  await form.getByText('No agent').waitFor();
  await form.getByLabel('Branch name').fill('fix/queue');
  await page.keyboard.press('Enter');
  await page.locator('.branch-widget', { hasText: 'fix/queue' }).waitFor();
  await page.locator('.xterm:visible').click();
  const shell = page.locator('.xterm-rows:visible');
  await page.keyboard.type('echo here-$((6*7))\n');
  await expect.poll(() => shell.innerText()).toContain('here-42');
  expect(await shell.innerText()).not.toContain('not found');
});
