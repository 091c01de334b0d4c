import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startProgram, type TestProgram } from './harness.ts';
import { OwnKeyring } from './own-keyring.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'tarvik-project-'));

/** Quits, however long that takes, and comes back in the same browser. */
async function again(program: TestProgram): Promise<Page> {
  await program.quit();
  await program.page.close();
  program.page = await program.open(await program.start());
  return program.page;
}

const toolWindow = (page: Page) => page.getByRole('region', { name: 'Notes' });

async function showNotes(page: Page): Promise<void> {
  const notes = toolWindow(page);
  if (!(await notes.isVisible())) await page.locator('.stripe-button[title="Notes"]').click();
  await notes.waitFor();
}

test('notes are sealed with the keyring, and wait for it where it is locked or gone', async () => {
  const keyring = await OwnKeyring.start();
  await keyring.open();
  const program = await startProgram({ folder: newFolder(), env: keyring.env });
  let { page } = program;
  await showNotes(page);
  await page.getByText('No notes').waitFor();
  await page.locator('.empty').getByRole('button', { name: 'New note' }).click();
  await page.locator('.view-lines').getByText('#').waitFor();
  // The keyboard is behind the sign of the title.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');
  await page.keyboard.type('Harbour office\nAsk *Jo* how long');
  await page.locator('.markdown h1', { hasText: 'Harbour office' }).waitFor();
  const row = () => toolWindow(page).getByRole('listitem');
  await row().filter({ hasText: 'Ask Jo how long' }).waitFor();

  // What was typed right before the window goes is there afterwards too.
  await page.keyboard.type(' they keep it');
  page = await again(program);
  await showNotes(page);
  await row().filter({ hasText: 'how long they keep it' }).waitFor();
  await page.locator('.markdown em', { hasText: 'Jo' }).waitFor();

  // A new one shows its text; for the others the chosen way stays.
  await page.getByRole('radiogroup', { name: 'Markdown view' }).getByText('Preview').click();
  await page.getByRole('button', { name: 'New note' }).click();
  await page.keyboard.type('Berths that are free');
  await row().filter({ hasText: 'Berths that are free' }).waitFor();
  await row().filter({ hasText: 'Harbour' }).getByRole('button').first().click();
  await page.locator('.markdown em', { hasText: 'Jo' }).waitFor();
  expect(await page.locator('.view-lines').isVisible()).toBe(false);

  const folder = join(program.profile, 'notes');
  const files = () => readdirSync(folder).map((name) => [name, readFileSync(join(folder, name)).toString('hex')]);
  const before = files();
  expect(before.map(([name]) => name)).toEqual(['key.bin', 'tarvik.notes']);
  expect(() => execFileSync('grep', ['-rl', 'Harbour', program.profile])).toThrow();

  const failure = () => toolWindow(page).getByRole('alert');
  await keyring.lock();
  page = await again(program);
  await showNotes(page);
  await failure().filter({ hasText: 'The key your notes are encrypted with could not be read.' }).waitFor();
  await page.getByRole('button', { name: 'New note' }).click();
  await page.locator('.statusbar', { hasText: 'could not be read' }).waitFor();
  expect(files()).toEqual(before);

  await keyring.open();
  await page.getByRole('button', { name: 'Try again' }).click();
  await row().filter({ hasText: 'Harbour office' }).waitFor();
  // So is the tab that could not be shown.
  await page.locator('.markdown h1', { hasText: 'Harbour office' }).waitFor();

  await keyring.end();
  page = await again(program);
  await showNotes(page);
  await failure().filter({ hasText: 'This system has no secure storage to keep the notes key in.' }).waitFor();
  expect(files()).toEqual(before);
});

test('a program that is killed while it writes leaves every note whole', async () => {
  const keyring = await OwnKeyring.start();
  await keyring.open();
  const program = await startProgram({ env: keyring.env });
  let { page } = program;
  const id = await page.evaluate(async () => {
    for (let at = 0; at < 40; at++) await tarvik.notes.create(`${at} `.repeat(20_000));
    return (await tarvik.notes.create('first')).id;
  });
  for (let round = 1; round <= 4; round++) {
    // Answers the last text that was written for certain, in the middle of the next ones.
    const last = await page.evaluate(
      async ([id, round]) => {
        let done = 0;
        const loop = async () => {
          for (let at = 1; ; at++) {
            await tarvik.notes.save(id!, `${round} ${at}`);
            done = at;
          }
        };
        void loop().catch(() => {});
        while (done < Number(round)) await new Promise((resolve) => setTimeout(resolve, Math.random() * 20));
        return done;
      },
      [id, String(round)],
    );
    program.process.kill('SIGKILL');
    await page.close();
    page = program.page = await program.open(await program.start());
    const bodies = await page.evaluate(async (id) => {
      const notes = await tarvik.notes.list();
      return [notes.length, (await tarvik.notes.read(id))!.body] as const;
    }, id);
    expect(bodies[0]).toBe(41);
    const [kept, at] = bodies[1].split(' ').map(Number);
    expect([kept, at! >= last]).toEqual([round, true]);
  }
});

test('two windows on one profile join what is typed into a note', async () => {
  const keyring = await OwnKeyring.start();
  await keyring.open();
  const one = await startProgram({ folder: newFolder(), env: keyring.env });
  const env = { ...keyring.env, TARVIK_USER_DATA: one.profile };
  const other = await startProgram({ folder: newFolder(), env });
  await one.page.evaluate(() => tarvik.notes.create('first\n\nlast'));
  for (const { page } of [one, other]) {
    await showNotes(page);
    await toolWindow(page).getByRole('listitem').click();
    await page.locator('.view-lines').getByText('last').waitFor();
  }
  await one.page.keyboard.press('Control+End');
  await one.page.keyboard.type(' of one');
  await other.page.keyboard.press('Control+Home');
  await other.page.keyboard.press('End');
  await other.page.keyboard.type(' of the other');
  const whole = 'first of the other\n\nlast of one';
  const stored = () =>
    one.page.evaluate(async () => (await tarvik.notes.read((await tarvik.notes.list())[0]!.id))!.body);
  await expect.poll(stored).toBe(whole);
  for (const { page } of [one, other]) {
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.locator('.view-lines').getByText('first of the other').waitFor();
    await page.locator('.view-lines').getByText('last of one').waitFor();
  }
});

test('a markdown file stands beside its preview, in the way that was chosen last', async () => {
  const folder = newFolder();
  const long = `It begins here ${'and goes on '.repeat(40)}to its end`;
  writeFileSync(join(folder, 'a.md'), `# One\n\n\`\`\`js\nconst a = 1;\n\`\`\`\n\n${long}\n`);
  writeFileSync(join(folder, 'b.txt'), 'plain');
  const { page } = await startProgram({ folder });
  const openFile = async (name: string) => {
    await page.locator('.stripe-button[title="Project"]').click();
    await page.locator('.tree-root .row', { hasText: name }).dblclick();
    await page.locator('.stripe-button[title="Project"]').click();
  };
  await openFile('a.md');
  await page.locator('.markdown h1', { hasText: 'One' }).waitFor();
  await page.locator('.markdown code span', { hasText: 'const' }).waitFor();
  await page.locator('.view-line', { hasText: 'to its end', hasNotText: 'begins' }).waitFor();
  await page.locator('.view-line').first().click();
  await page.keyboard.press('End');
  await page.keyboard.type(' *more*');
  await page.locator('.markdown h1 em', { hasText: 'more' }).waitFor();

  const modes = page.getByRole('radiogroup', { name: 'Markdown view' });
  await modes.getByText('Preview').click();
  await expect.poll(() => page.locator('.view-lines').isVisible()).toBe(false);
  // The text that is read, and nothing of the window around it.
  await page.locator('.markdown h1').click();
  await page.keyboard.press('Control+A');
  await expect.poll(() => page.evaluate(() => getSelection()!.toString().trim())).toMatch(/^One more\s.*to its end$/s);
  await openFile('b.txt');
  await page.locator('.view-lines').getByText('plain').waitFor();
  expect(await modes.isVisible()).toBe(false);
  await page.reload();
  await page.getByRole('tab', { name: 'a.md' }).click();
  await page.locator('.markdown h1 em').waitFor();
  expect(await page.locator('.view-lines').isVisible()).toBe(false);

  await modes.getByText('Edit').click();
  await page.keyboard.type('typed at once ');
  await page.locator('.view-lines').getByText('typed at once').waitFor();
  expect(await page.locator('.markdown').count()).toBe(0);
});
