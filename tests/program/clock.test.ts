import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { startProgram } from './harness.ts';

const HOUR = 3_600_000;

/** For each process of the program: its clock is an hour behind as soon as that file is there. */
const clockBehind = (sign: string) => `
import { existsSync } from 'node:fs';
const now = Date.now;
let behind = 0;
setInterval(() => (behind = existsSync(${JSON.stringify(sign)}) ? ${HOUR} : 0), 50).unref();
Date.now = () => now() - behind;
`;

test('a clock that is set back by an hour holds nothing up', async () => {
  const project = scratchRepository(join(scratchFolder(), 'harbor'));
  project.commit('first', { 'notes.txt': 'one\n', 'other.txt': 'one\n' });
  const beside = `${project.root}-worktrees/login`;
  project.git('worktree', 'add', '--quiet', '-b', 'login', beside);
  const place = scratchFolder();
  const [script, sign] = [join(place, 'clock.mjs'), join(place, 'set-back')];
  writeFileSync(script, clockBehind(sign));
  const { page } = await startProgram({
    folder: project.root,
    env: { NODE_OPTIONS: `--import=${pathToFileURL(script)}` },
  });
  const tab = (name: string) => page.locator('.tab', { hasText: name });
  const file = (name: string) => page.locator('.tree-root .row', { hasText: name });
  const changes = page.locator('.change');
  const status = page.locator('.item', { hasText: 'login' }).locator('.status');

  writeFileSync(join(project.root, 'notes.txt'), 'two\n');
  writeFileSync(join(beside, 'notes.txt'), 'two\n');
  await expect.poll(() => status.textContent()).toContain('1 change');
  await page.locator('.stripe-button[title="Project"]').click();
  await file('notes.txt').dblclick();
  await tab('notes.txt').waitFor();
  await tab('notes.txt').hover();
  await page.mouse.down();
  const box = (await tab('Local 1').boundingBox())!;
  await page.mouse.move(box.x + 5, box.y + box.height / 2, { steps: 8 });
  await page.mouse.up();

  writeFileSync(sign, '');
  await page.evaluate((hour) => {
    const now = Date.now;
    Date.now = () => now() - hour;
  }, HOUR);
  // The end of a drag is no click: whoever is quicker presses again.
  const pressed = async () => (await tab('Local 1').click(), tab('Local 1').getAttribute('class'));
  await expect.poll(pressed).toContain('active');
  await file('other.txt').dblclick();
  await tab('other.txt').waitFor();

  await page.getByTitle('Commit', { exact: true }).click();
  await expect.poll(() => changes.count()).toBe(1);
  writeFileSync(join(project.root, 'new.txt'), '');
  writeFileSync(join(beside, 'new.txt'), '');
  await expect.poll(() => changes.count()).toBe(2);
  await expect.poll(() => status.textContent()).toContain('2 changes');
});
