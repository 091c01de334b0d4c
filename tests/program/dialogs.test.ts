import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram } from './harness.ts';

declare const tarvik: TarvikBridge;

test('a question is answered by the person, out of reach of the page', async () => {
  const { page } = await startProgram();
  const dialogs = page.frameLocator('iframe');
  const ask = () => page.evaluate(() => tarvik.files.confirmDelete('notes.txt', false));

  // There before anybody asks: who opens the first one types at once.
  await dialogs.locator('#dialogs').waitFor({ state: 'attached' });
  const first = ask();
  const second = ask();
  await dialogs.getByText('Delete file "notes.txt"?').waitFor();
  expect(
    await page.evaluate(() => {
      try {
        return String(frames[0]!.document);
      } catch (error) {
        return (error as Error).name;
      }
    }),
  ).toBe('SecurityError');
  await page.keyboard.press('Enter');
  expect(await first).toBe(true);

  await dialogs.getByText('Delete file "notes.txt"?').waitFor();
  await page.keyboard.press('Escape');
  expect(await second).toBe(false);

  const lost = ask().catch(() => 'reloaded');
  await dialogs.getByRole('button', { name: 'Cancel' }).waitFor();
  // From now on the page hears later than the frame of the questions, which has a connection of its own.
  await page.routeWebSocket(/\.socket/, (socket) => {
    const server = socket.connectToServer();
    server.onMessage((message) => void setTimeout(() => socket.send(message), 300));
  });
  await page.reload();
  expect(await lost).toBe('reloaded');
  const again = ask();
  await dialogs.getByRole('button', { name: 'Cancel' }).click();
  expect(await again).toBe(false);
  const late = ask();
  await dialogs.locator('button:focus').waitFor();
  await page.keyboard.press('Enter');
  expect(await late).toBe(true);
});

test('a folder is found by path or by walking there', async () => {
  const { page, home } = await startProgram({
    prepare: ({ home }) => void mkdirSync(join(home, 'work/harbor/src'), { recursive: true }),
  });
  const dialogs = page.frameLocator('iframe');
  await page.getByRole('button', { name: 'Open Folder' }).click();
  await dialogs.getByLabel('Folder', { exact: true }).fill('~/nowhere');
  await page.keyboard.press('Enter');
  await dialogs.getByText('This folder does not exist.').waitFor();
  expect(await dialogs.getByLabel('Folder', { exact: true }).inputValue()).toBe('~/nowhere');
  await dialogs.getByLabel('Folder', { exact: true }).fill('~/');
  await dialogs.getByRole('option', { name: 'work' }).dblclick();
  // From the list too, a path is typed as it is.
  await expect.poll(() => dialogs.locator('[role=option]:focus').innerText()).toBe('harbor');
  await page.keyboard.type('~/work/');
  expect(await dialogs.getByLabel('Folder', { exact: true }).inputValue()).toBe('~/work/');
  await dialogs.getByRole('option', { name: 'harbor' }).click();
  await dialogs.getByRole('button', { name: 'Open', exact: true }).click();
  await expect.poll(() => page.title()).toBe('harbor, Tarvik');
  expect(await page.evaluate(() => tarvik.getRecentFolders())).toEqual([join(home, 'work/harbor')]);

  // Typed before the first listing is there, and again after a wrong path: what is typed opens, and no other folder.
  for (const wrong of [false, true]) {
    await page.evaluate(() => void tarvik.openFolderDialog().then((opened) => (document.title = opened!.rootPath)));
    const field = dialogs.getByLabel('Folder', { exact: true });
    if (wrong) {
      await field.fill('/nowhere');
      await dialogs.getByRole('button', { name: 'Open', exact: true }).click();
      await dialogs.getByText('This folder does not exist.').waitFor();
    }
    const folder = join(home, wrong ? 'work' : 'work/harbor/src');
    await field.fill(folder);
    if (wrong) await page.keyboard.press('Enter');
    else await dialogs.getByRole('button', { name: 'Open', exact: true }).click();
    await expect.poll(() => page.title()).toBe(folder);
  }
});
