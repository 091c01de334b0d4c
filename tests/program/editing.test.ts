import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';
import { descendantsOf } from './processes.ts';

test('text fields edit by themselves, and a view with a selection of its own is asked', async () => {
  const { page } = await startProgram();
  await page.evaluate(() => {
    document.body.innerHTML =
      '<input id="one" value="some words"><textarea id="two"></textarea><textarea id="console" readonly></textarea>';
    const taken: string[] = ((globalThis as any).taken = []);
    (globalThis as any).tarvik.edit.onCommand((command: string) => taken.push(command));
  });
  const keys = async (field: string, ...pressed: string[]) => {
    await page.focus(field);
    for (const key of pressed) await page.keyboard.press(key);
  };
  await keys('#one', 'Control+A', 'Control+X', 'x');
  await keys('#two', 'Control+V', 'Control+V');
  await keys('#console', 'Control+A', 'Control+C');
  expect(await page.inputValue('#one')).toBe('x');
  await expect.poll(() => page.inputValue('#two')).toBe('some wordssome words');
  await expect.poll(() => page.evaluate(() => (globalThis as any).taken)).toEqual(['selectAll', 'copy']);
});

test('Control+C in a shell interrupts the program that runs there', async () => {
  const { page, process: program } = await startProgram({ folder: import.meta.dirname });
  await page.locator('.xterm-screen', { hasText: /[$#]/ }).click();
  await page.keyboard.type('sleep 1234\n');
  const sleeps = () => descendantsOf(program.pid!).filter(({ command }) => command === 'sleep 1234').length;
  await expect.poll(sleeps).toBe(1);
  await page.keyboard.press('Control+C');
  await expect.poll(sleeps).toBe(0);
});
