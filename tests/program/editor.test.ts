import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startProgram } from './harness.ts';

/** The program on a folder with these files, all open in one pane, the first of them in front. */
async function editing(files: Record<string, string>) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-editor-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = (name: string) => join(folder, name);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(path(name)), { recursive: true });
    writeFileSync(path(name), text);
  }
  const program = await startProgram();
  const { page } = program;
  await page.locator('.welcome').waitFor();
  const items = Object.keys(files).map((name) => ({ kind: 'file', id: path(name) }));
  const tree = { type: 'group', id: 'pane', items, activeId: items[0]!.id };
  // As the last launch would have left it.
  const stored = { 'tarvik.root.last': folder, 'tarvik.layout': { sections: { [folder]: { tree, at: 1 } } } };
  await page.evaluate((stored) => {
    for (const [key, value] of Object.entries(stored))
      localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  }, stored);
  await page.reload();
  await page.locator('.view-line').first().waitFor();
  return { program, page, folder, path, read: (name: string) => readFileSync(path(name), 'utf8') };
}

const unsaved = (page: Page) => page.locator('.tab .unsaved').count();

test('what is typed reaches the disk by itself', async () => {
  const { page, read } = await editing({ 'a.ts': 'const one = 1;\n' });
  await page.locator('.view-line').first().click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('// first');
  expect(await unsaved(page)).toBe(1);
  await expect.poll(() => read('a.ts'), { timeout: 6_000 }).toBe('// firstconst one = 1;\n');
  await expect.poll(() => unsaved(page)).toBe(0);
});
