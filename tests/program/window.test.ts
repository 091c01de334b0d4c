import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

test('the printed address shows the page, which talks to the main process', async () => {
  const { page } = await startProgram();
  const { version } = await page.evaluate(() => (globalThis as any).tarvik.about());
  expect(version).toMatch(/^\d+\.\d+\.\d+$/);
});
