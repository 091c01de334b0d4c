import { drive } from './.drive.mjs';
const big = Array.from({ length: 75000 }, (_, at) => `export const large${at} = (value: number) => value * ${at}; // large\n`).join('');
await drive({ 'a.ts': big }, async (page) => {
  await page.locator('.view-line').first().waitFor();
  await page.locator('.view-line').first().click();
  await page.evaluate(() => { globalThis.gaps = []; let last = performance.now(); requestAnimationFrame(function f(n) { gaps.push(n - last); last = n; requestAnimationFrame(f); }); });
  const worst = async (l) => { await page.waitForTimeout(500); console.log(l, await page.evaluate(() => gaps.splice(0).sort((a, b) => b - a).slice(0, 5).map(Math.round))); };
  await worst('start');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('e'); await worst('type e ' + await page.locator('.find-bar .count').innerText());
  await page.keyboard.type('x'); await worst('type ex ' + await page.locator('.find-bar .count').innerText());
  await page.keyboard.press('Enter'); await worst('step');
  await page.locator('.view-line').nth(3).click(); await worst('click');
  await page.keyboard.type('h'); await worst('typing with find open');
  await page.keyboard.press('Control+f'); await page.keyboard.press('Control+a'); await page.keyboard.type('a'); await worst('a');
  await page.keyboard.press('Escape'); await worst('close');
  await page.keyboard.type('hello'); await worst('typing');
});
