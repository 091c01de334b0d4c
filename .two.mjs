import { drive } from './.drive.mjs';
import sharp from 'sharp';
await drive({ 'a.js': 'a\n', 'tall.png': '', 'x.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="60"><rect width="60" height="60" fill="red"/></svg>' }, async (page, folder) => {
  await page.locator('.view-line').first().waitFor();
  await page.waitForTimeout(300);
  await page.locator('.tab', { hasText: 'tall.png' }).locator('.select').click(); await page.waitForTimeout(700); 
  await page.screenshot({ path: `/tmp/editor/m-1.png` });
  await page.locator('.media img').click(); await page.waitForTimeout(300);
  await page.screenshot({ path: `/tmp/editor/m-2.png` });
  console.log(await page.locator('.fact').allInnerTexts());
  await page.locator('.tab', { hasText: 'x.svg' }).locator('.select').click();
  await page.getByText('Open as text').click(); await page.waitForTimeout(600);
  await page.screenshot({ path: `/tmp/editor/m-3.png` });
}, async (folder) => {
  await sharp({ create: { width: 1500, height: 3000, channels: 4, background: { r: 0, g: 100, b: 0, alpha: 0.5 } } }).png().toFile(`${folder}/tall.png`);
});
