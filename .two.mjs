import { drive } from './.drive.mjs';
const kt = `package dev.harbor\n\n` + Array.from({ length: 3 }, (_, i) => `class SyncQueue${i}(val store: CacheStore) {\n` + Array.from({ length: 9 }, (_, j) => `    suspend fun push${j}(job: Job) {\n        store.append(job)\n        flush("text \${job.id}", 42, null, true)\n    }\n\n`).join('') + '}\n').join('\n');
await drive({ 'SyncQueue.kt': kt }, async (page, folder) => {
  await page.locator('.view-line').first().waitFor();
  await page.locator('.view-line').nth(8).click();
  for (let i = 0; i < 6; i++) { await page.mouse.wheel(0, 120); await page.waitForTimeout(150); } await page.waitForTimeout(600);
  await page.screenshot({ path: '/tmp/editor/v1.png' });
});
