import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import { Scratch } from '../../src/core/git/scratch-repository.ts';
import { FakeTools, GRADLEW } from '../../src/core/workspace/fake-tools.ts';
import { scratchProject } from '../../src/core/workspace/scratch-project.ts';
import { answerWith, startProgram } from './harness.ts';

const PROJECT = {
  'settings.gradle': "include ':app'",
  'app/build.gradle': "plugins { id 'com.android.application' }\nandroid { namespace 'dev.harbor' }",
  gradlew: GRADLEW,
  'Main.kt': 'val x = y',
};

async function openProject(more: Record<string, string> = {}) {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.connect('R5', { model: 'Pixel_9' });
  const folder = scratchProject({ ...PROJECT, ...more });
  const program = await startProgram({
    folder,
    env: { ...tools.env, PATH: `${join(tools.folder, 'bin')}:${process.env['PATH']}` },
  });
  const { page } = program;
  const log = () =>
    page
      .evaluate(() => document.querySelector('.bottom-slot .log .console .xterm-rows')?.textContent ?? '')
      .then((text) => text.replace(/\s+/g, ' '));
  const run = page.locator('.run-group').getByRole('button', { name: 'Run debug on Pixel 9' });
  return { tools, folder, program, page, log, run };
}

/** Makes the project a repository with a worktree on a branch of its own. */
function addWorktree(folder: string, branch: string): string {
  const repository = new Scratch(folder);
  repository.git('init', '--quiet', '--initial-branch', 'main');
  repository.commit('first');
  const worktree = `${folder}-worktrees/${branch}`;
  repository.git('worktree', 'add', '--quiet', '-b', branch, worktree);
  onTestFinished(() => rmSync(`${folder}-worktrees`, { recursive: true }));
  return worktree;
}

test('Run leads to the app’s log; Stop and a reload work in every phase, and the log goes on without a run', async () => {
  const { tools, folder, program, page, log, run } = await openProject();
  const stop = page.locator('.run-group').getByRole('button', { name: 'Stop' });

  writeFileSync(join(folder, 'slow'), '');
  await run.click();
  for (const phase of ['> Task :app:installDebug R5', 'said by 100']) {
    await expect.poll(log).toContain(phase);
    await page.reload();
    await expect.poll(log).toContain(phase);
    // What the last run said was cleared for this one.
    expect(await log()).not.toContain('[stopped]');
    await stop.click();
    await expect.poll(log).toContain('[stopped]');
    rmSync(join(folder, 'slow'), { force: true });
    await run.click();
    // Until then it is the last run's.
    await expect.poll(log).not.toContain('[stopped]');
  }
  await expect.poll(log).toContain('said by 100');
  await stop.click();

  // The app runs on as the run left it: its log begins with the next start.
  const follows = page.locator('.bottom-slot').getByRole('button', { name: 'Stop following dev.harbor.debug' });
  await page.hover('.bottom-slot');
  await follows.waitFor();
  tools.write('process', '200');
  await expect.poll(log).toContain('said by 200');
  await page.reload();
  tools.write('process', '300');
  await run.waitFor();
  await page.click('[title="Ledgra"]');
  await expect.poll(log).toContain('said by 300');
  await page.hover('.bottom-slot');
  await follows.click();
  await follows.waitFor({ state: 'detached' });

  await run.click();
  await expect.poll(log).toContain('said by 100');
  // An earlier run has said the same.
  const newest = () => Number(readFileSync(join(tools.folder, 'reader'), 'utf8'));
  await expect.poll(() => isRunning(newest())).toBe(true);
  const reader = newest();
  // Stop still means the run while its device is unplugged.
  tools.disconnect('R5');
  await page.getByTitle('Builds target Pixel 9').waitFor({ state: 'detached' });
  expect(await stop.count()).toBe(1);
  expect(await program.quit()).toBe(0);
  await expect.poll(() => isRunning(reader)).toBe(false);
});

test('what Gradle wants told apart can be chosen there and then, for the app and for its tests', async () => {
  const { page, log, run } = await openProject({ flavours: 'Demo Prod' });
  await page.getByTitle('Builds produce debug').waitFor();
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await page.keyboard.press('Enter');
  await page.click('.task:has(.cmd:text-is("./gradlew :app:lintDebug")) .run');
  await page.getByRole('button', { name: 'lint prodDebug' }).press('Enter');
  await expect.poll(log).toContain('> Task :app:lintProdDebug');
  expect(await run.count()).toBe(0);
  await page.locator('.run-group').getByRole('button', { name: 'Run prodDebug on Pixel 9' }).click();
  await expect.poll(log).toContain('Log for dev.harbor.prodDebug');
});

test('a name that Gradle has refused is not what Run means in the next launch', async () => {
  const { program, page, run } = await openProject({ flavours: 'Demo Prod' });
  await run.click();
  await page.getByText('Which one instead of debug?').waitFor();
  await page.close();
  await program.quit();
  const next = await program.open(await program.start());
  await next.locator('.run-group').getByRole('button', { name: 'Run demoDebug on Pixel 9' }).waitFor();
  // There may be such a variant by now: whoever means it can choose it.
  await next.getByTitle('Builds produce demoDebug').click();
  await next.getByRole('menuitemradio', { name: 'debug', exact: true }).click();
  await next.reload();
  await next.getByTitle('Builds produce debug').waitFor();
});

test('a further worktree begins with what Gradle has named in another, and with the variant chosen there', async () => {
  const { folder, page, log, run } = await openProject({ flavours: 'Demo Prod' });
  const fix = addWorktree(folder, 'fix');
  await run.click();
  await page.getByRole('button', { name: 'Run prodDebug' }).press('Enter');
  await expect.poll(log).toContain('Log for dev.harbor.prodDebug');

  await page.locator('.worktree', { hasText: 'fix' }).click();
  await page.locator('.item.active', { hasText: 'fix' }).waitFor();
  await page.locator('.run-group').getByRole('button', { name: 'Run prodDebug on Pixel 9' }).click();
  await page.getByRole('button', { name: 'Stop It and Run' }).press('Enter');
  await expect.poll(log).toContain('Log for dev.harbor.prodDebug');
  expect(existsSync(join(fix, 'app/build/outputs/apk/prodDebug'))).toBe(true);
});

test('what a build complains about is one click away', async () => {
  const { folder, page, log, run } = await openProject();
  writeFileSync(join(folder, 'broken'), '');
  await run.click();
  await expect.poll(log).toContain('[failed]');
  const complaint = (await page.getByText('e: file://').boundingBox())!;
  await page.mouse.move(complaint.x + 100, complaint.y + complaint.height / 2, { steps: 3 });
  await page.locator('.bottom-slot .xterm-cursor-pointer').waitFor();
  await page.mouse.click(complaint.x + 100, complaint.y + complaint.height / 2);
  await page.getByRole('tab', { name: 'Main.kt' }).waitFor();
});

test('a run ends with its worktree, and is in nobody’s way', async () => {
  const { folder, page, log, run } = await openProject();
  addWorktree(folder, 'fix');
  const card = page.locator('.worktree', { hasText: 'fix' });
  await card.click();
  await page.locator('.item.active', { hasText: 'fix' }).waitFor();
  await run.click();
  await expect.poll(log).toContain('said by 100');

  await card.click({ button: 'right' });
  await page.locator('.menu .item', { hasText: 'Remove Worktree' }).click();
  await answerWith(page.frameLocator('iframe').getByRole('button', { name: 'Remove Worktree' }));
  await page.locator('.item.active', { hasText: 'main' }).waitFor();
  await card.waitFor({ state: 'detached' });
  await run.click();
  await expect.poll(log).toContain('> Task :app:installDebug R5');
  await expect.poll(log).toContain('said by 100');
});
