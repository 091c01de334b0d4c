import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { scratchProject } from '../../src/core/workspace/scratch-project.ts';
import { startProgram } from './harness.ts';

test('a double click means one thing, whatever its first press brings under the pointer', async () => {
  const text = Array.from({ length: 80 }, (_, at) => `const berth${at} = ${at};\n`).join('');
  const folder = scratchProject({
    'package.json': JSON.stringify({ scripts: { dev: 'echo began >> begun; sleep 100' } }),
    'berths.js': text,
  });
  const { page } = await startProgram({ folder });
  await page.waitForSelector('.stripe');

  // The preview opens where the chosen match was.
  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('berth');
  const matches = page.getByRole('listbox', { name: 'Matches' });
  await matches.getByRole('option').nth(12).dblclick();
  await page.getByRole('tab', { name: /berths\.js/ }).waitFor();
  await page.getByRole('dialog', { name: 'Find in Files' }).waitFor({ state: 'detached' });
  expect(readFileSync(join(folder, 'berths.js'), 'utf8')).toBe(text);

  // Whoever presses a step twice means two.
  await page.keyboard.press('Control+f');
  await page.keyboard.type('const berth');
  const found = page.locator('.find-bar .count');
  await expect.poll(() => found.innerText()).toBe('14 of 80');
  await page.getByTitle('Next', { exact: true }).dblclick();
  await expect.poll(() => found.innerText()).toBe('16 of 80');

  // The second press on an answer comes when the question has gone, and is not for the text behind it.
  await page.keyboard.press('Escape');
  await page.getByTitle('Project', { exact: true }).click();
  const cancel = page.frameLocator('iframe').getByRole('button', { name: 'Cancel' });
  for (let gap = Infinity; gap > 450;) {
    await page.getByRole('treeitem', { name: 'package.json' }).click();
    await page.keyboard.press('Delete');
    const { x, y, width, height } = (await cancel.boundingBox())!;
    const began = performance.now();
    await page.mouse.click(x + width / 2, y + height / 2);
    await page.waitForFunction(() => document.querySelector('dialog:modal') === null);
    await page.mouse.down({ clickCount: 2 });
    gap = performance.now() - began;
    await page.mouse.up({ clickCount: 2 });
  }
  await page.waitForTimeout(300);
  expect(await page.evaluate(() => document.activeElement!.closest<HTMLElement>('[data-place]')?.dataset.place)).toBe(
    'files',
  );

  // Where Stop was, a press starts the task.
  const begun = () => (existsSync(join(folder, 'begun')) ? readFileSync(join(folder, 'begun'), 'utf8') : '');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await page.keyboard.press('Enter');
  const task = page.locator('.task', { hasText: 'npm run dev' });
  for (const stop of [task.getByTitle('Stop'), page.locator('.run-group').getByTitle('Stop')]) {
    const before = begun();
    await task.locator('.run').click();
    await expect.poll(begun).not.toBe(before);
    const now = begun();
    await stop.dblclick();
    await task.and(page.locator(':not(.running)')).waitFor();
    await page.waitForTimeout(500);
    expect([begun(), await task.and(page.locator('.running')).count()]).toEqual([now, 0]);
  }
});

test('a double click skips one commit of a rebase, and not the next one with it', async () => {
  const project = scratchRepository();
  project.commit('base', { a: 'base' });
  project.git('switch', '--quiet', '--create', 'topic');
  for (const word of ['one', 'two', 'three']) project.commit(word, { a: word });
  project.git('switch', '--quiet', 'main');
  project.commit('main moves', { a: 'main' });
  project.git('switch', '--quiet', 'topic');
  expect(() => project.git('rebase', 'main')).toThrow();
  const { page } = await startProgram({ folder: project.root });
  await page.getByTitle('Commit', { exact: true }).click();
  // By its second half git has long stopped at the next one.
  await page.getByRole('button', { name: 'Skip commit' }).dblclick({ delay: 350 });
  const done = () => project.read('.git/rebase-merge/done').trim().split('\n').length;
  await expect.poll(done).toBe(2);
  await page.waitForTimeout(1_000);
  expect(done()).toBe(2);
});

test('quick clicks on boxes in Commit stage no file that has only just come there', async () => {
  const project = scratchRepository();
  project.commit('base', { 'one.txt': '1', 'two.txt': '2', 'three.txt': '3' });
  for (const name of ['one.txt', 'two.txt', 'three.txt']) project.write(name, 'changed');
  project.git('add', 'one.txt');
  const { page } = await startProgram({ folder: project.root });
  await page.getByTitle('Commit', { exact: true }).click();
  await page.getByRole('checkbox', { name: 'two.txt, stage' }).dblclick({ delay: 150 });
  const staged = () => project.git('diff', '--cached', '--name-only').split('\n');
  await expect.poll(staged).toEqual(['one.txt', 'two.txt']);
  await page.waitForTimeout(1_000);
  expect(staged()).toEqual(['one.txt', 'two.txt']);

  // Nor does a quick click on another box take the file that has come below the pointer.
  project.git('reset', '--quiet');
  const box = async (name: string) => (await page.getByRole('checkbox', { name }).boundingBox())!;
  await page.getByText('Staged', { exact: true }).waitFor({ state: 'detached' });
  const [first, last] = [await box('one.txt, stage'), await box('two.txt, stage')];
  for (const [one, other, name] of [
    [first, last, 'one.txt'],
    // What was ticked stands there now.
    [last, first, 'two.txt'],
  ] as const) {
    await page.mouse.click(one.x + 5, one.y + 5);
    await page.getByText('Staged', { exact: true }).waitFor();
    await page.mouse.click(other.x + 5, other.y + 5);
    await page.waitForTimeout(1_000);
    expect(staged()).toEqual([name]);
    project.git('reset', '--quiet');
    await page.getByText('Staged', { exact: true }).waitFor({ state: 'detached' });
  }
});

test('a button acts once for two quick presses; a key that is held closes one tab, and takes nothing from the text or the shell behind it', async () => {
  const names = ['one.txt', 'two.txt', 'three.txt'];
  const folder = scratchProject(Object.fromEntries(names.map((name) => [name, 'moored'])));
  const { page } = await startProgram({ folder });
  const tab = (name: string) => page.getByRole('tab', { name });
  const open = async (name: string) => {
    await page.getByRole('treeitem', { name }).dblclick();
    await page.locator('.tab.active', { hasText: name }).waitFor();
    await page.waitForFunction(() => document.activeElement?.closest('.monaco-editor'));
  };
  const hold = async (key: string) => {
    for (let times = 0; times < 12; times++) {
      await page.keyboard.down(key);
      await page.waitForTimeout(40);
    }
    await page.keyboard.up(key);
  };

  const plus = page.getByTitle('New Terminal');
  const shells = async (count: number) => {
    await expect.poll(() => page.locator('.tab').count()).toBe(count);
    await page.waitForFunction(() => document.activeElement?.closest('.xterm')?.checkVisibility());
    await expect.poll(() => page.locator('.xterm-rows:visible').innerText()).toMatch(/\S/);
  };
  await shells(1);
  await plus.dblclick();
  await shells(2);
  await plus.focus();
  for (const _ of [1, 2]) await page.keyboard.press('Enter');
  await shells(3);

  await page.keyboard.type('echo a line half written');
  await page.getByTitle('Project', { exact: true }).click();
  await open('one.txt');
  await page.keyboard.down('Control');
  await hold('w');
  await page.keyboard.up('Control');
  await page.waitForFunction(() => document.activeElement?.closest('.xterm'));
  await expect.poll(() => page.locator('.xterm-rows').innerText()).toContain('a line half written');

  for (const name of names) await open(name);
  await tab('three.txt').focus();
  await hold('Delete');
  await tab('three.txt').waitFor({ state: 'detached' });
  await page.waitForTimeout(1_000);
  expect(await tab('two.txt').count()).toBe(1);
  expect(names.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(names.map(() => 'moored'));
});
