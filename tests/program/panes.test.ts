import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startProgram } from './harness.ts';

/** The program with one project on its welcome screen. */
async function withProject(): Promise<Page> {
  const { page } = await startProgram({
    prepare: ({ profile, home }) => {
      const project = join(home, 'harbor');
      mkdirSync(project);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([project]));
    },
  });
  await page.locator('.project-row').waitFor();
  return page;
}

/** The names of the tabs, pane by pane. */
const panes = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll('[data-pane-group]')].map((pane) =>
      [...pane.querySelectorAll('.tab .name')].map((name) => name.textContent),
    ),
  );
const eventually = (page: Page, expected: string[][]) => expect.poll(() => panes(page)).toEqual(expected);

const tab = (page: Page, name: string) => page.locator('.tab', { hasText: name }).locator('.select');

/** A point of an element, in shares of its size. */
async function pointOf(element: Locator, x = 0.5, y = 0.5): Promise<[number, number]> {
  const box = (await element.boundingBox())!;
  return [box.x + box.width * x, box.y + box.height * y];
}

/** Takes hold of an element once it stands still: tabs may slide on in the frame after the one that wrapped them. */
async function drag(page: Page, element: Locator, to: () => Promise<[number, number]>): Promise<void> {
  await element.hover();
  await page.mouse.down();
  await page.mouse.move(...(await to()), { steps: 8 });
}

test('tabs and seams go where the mouse takes them, and stay there', async () => {
  const page = await withProject();
  await page.locator('.project-row').click();
  await eventually(page, [['Local 1']]);
  for (const names of [
    ['Local 1', 'Local 2'],
    ['Local 1', 'Local 2', 'Local 3'],
  ]) {
    await page.locator('.new-tab').click();
    await eventually(page, [names]);
  }

  // In a narrow pane only the first row of tabs makes room for the buttons over its end.
  const rows = () =>
    page.locator('.tab').evaluateAll((tabs) => tabs.map((tab) => Math.round(tab.getBoundingClientRect().top / 36)));
  const pane = page.locator('.pane');
  await pane.evaluate((pane) => {
    (pane as HTMLElement).style.maxWidth = `${pane.querySelector<HTMLElement>('.pane-actions')!.offsetWidth + 160}px`;
  });
  await expect.poll(rows).toEqual([1, 2, 2]);
  await pane.evaluate((pane) => (pane as HTMLElement).style.removeProperty('max-width'));
  await expect.poll(rows).toEqual([1, 1, 1]);
  expect(await page.getByTitle('All Tabs', { exact: true }).count()).toBe(0);

  const body = page.locator('[data-pane-body]').first();
  await drag(page, tab(page, 'Local 3'), () => pointOf(body, 0.95));
  const middle = (await pointOf(body))[0];
  const preview = page.locator('.drop-preview');
  await expect.poll(async () => Math.abs((await pointOf(preview, 0))[0] - middle)).toBeLessThan(5);
  await page.keyboard.press('Escape');
  await page.mouse.up();
  await eventually(page, [['Local 1', 'Local 2', 'Local 3']]);

  await drag(page, tab(page, 'Local 3'), () => pointOf(body, 0.95));
  await page.mouse.up();
  await eventually(page, [['Local 1', 'Local 2'], ['Local 3']]);

  await drag(page, tab(page, 'Local 1'), () => pointOf(tab(page, 'Local 3'), 0.1));
  await page.mouse.up();
  await eventually(page, [['Local 2'], ['Local 1', 'Local 3']]);

  const seam = page.locator('.editor-slot .splitter');
  const width = async () => (await page.locator('.pane').first().boundingBox())!.width;
  const before = await width();
  await drag(page, seam, async () => {
    const [x, y] = await pointOf(seam);
    return [x + 90, y];
  });
  await page.mouse.up();
  await expect.poll(width).toBeCloseTo(before + 90, 0);

  await page.reload();
  await eventually(page, [['Local 2'], ['Local 1', 'Local 3']]);
  await expect.poll(width).toBeCloseTo(before + 90, 0);
  await seam.dblclick();
  await expect.poll(width).toBeCloseTo(before, 0);
});

test('the name of what one types into is in sight, however many tabs there are', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-tabs-'));
  for (let index = 10; index < 36; index++) writeFileSync(join(folder, `a-rather-long-name-${index}.txt`), 'x');
  const { page } = await startProgram({ folder });
  await page.locator('.stripe-button[title="Project"]').click();
  const isInSight = () =>
    page.evaluate(() => {
      const front = document.querySelector('.tab.active')!.getBoundingClientRect();
      const strip = document.querySelector('.tabs')!.getBoundingClientRect();
      return front.top >= strip.top && front.bottom <= strip.bottom;
    });
  for (let index = 10; index < 36; index++) {
    await page.locator('.tree-root .row', { hasText: `${index}.txt` }).dblclick();
    await page.locator('.tab.active', { hasText: `${index}.txt` }).waitFor();
    await expect.poll(isInSight).toBe(true);
  }
  for (const width of [700, 1000, 1280]) {
    await page.setViewportSize({ width, height: 820 });
    await expect.poll(isInSight).toBe(true);
  }
  // Beside the pane's buttons, too, there is more to read than how it begins and ends.
  const widths: number[] = [];
  for (let width = 620; width <= 800; width += 10) {
    await page.setViewportSize({ width, height: 820 });
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
    widths.push((await page.locator('.tab.active').boundingBox())!.width);
  }
  expect(Math.min(...widths)).toBeGreaterThan(110);
  // Narrow and low at once.
  await page.setViewportSize({ width: 820, height: 700 });
  await page.locator('.stripe-button[title^="Ledgra"]').click();
  await expect.poll(isInSight).toBe(true);
  // Where there is room for some rows, each of them is whole.
  const cut = () =>
    page.evaluate(() => {
      const strip = document.querySelector('.tabs')!.getBoundingClientRect();
      const places = [...document.querySelectorAll('.tab')].map((tab) => tab.getBoundingClientRect());
      const isCut = ({ top, bottom }: DOMRect) => [strip.top, strip.bottom].some((edge) => top < edge && edge < bottom);
      return places.filter(isCut).length;
    });
  for (const height of [780, 820, 860]) {
    await page.setViewportSize({ width: 1280, height });
    await expect.poll(cut).toBe(0);
    expect(await isInSight()).toBe(true);
  }
  await page.setViewportSize({ width: 820, height: 700 });
  // Those that have no room are a press away.
  await page.getByTitle('All Tabs', { exact: true }).click();
  await page.locator('.menu .item', { hasText: '12.txt' }).click();
  await page.locator('.tab.active', { hasText: '12.txt' }).waitFor();
  await expect.poll(isInSight).toBe(true);
});

test('which tabs are in sight follows from the width alone, and a wider window hides none', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-tabs-'));
  const others = ['a.txt', 'SynchronisedQueueOfThings.kt', 'b.md', 'index.ts', 'a-rather-long-name-for-a-text.txt'];
  for (const name of ['package-of-the-day.json', ...others]) writeFileSync(join(folder, name), '{}');
  const { page } = await startProgram({ folder });
  await page.locator('.stripe-button[title="Project"]').click();
  await page.locator('.tree-root .row', { hasText: '.json' }).dblclick();
  await page.locator('.tab.active', { hasText: '.json' }).waitFor();
  await page.locator('.stripe-button[title^="Ledgra"]').click();
  /** What a few frames show, one after another. */
  const seenAt = async (width: number) => {
    await page.setViewportSize({ width, height: 700 });
    return page.evaluate(async () => {
      const strip = document.querySelector('.pane .tabs')!;
      const frames = new Set<string>();
      for (let frame = 0; frame < 8; frame++) {
        await new Promise(requestAnimationFrame);
        const { top, bottom } = strip.getBoundingClientRect();
        const tabs = [...strip.querySelectorAll('.tab')];
        const inSight = tabs.filter((tab) => {
          const place = tab.getBoundingClientRect();
          return place.top >= top && place.bottom <= bottom;
        });
        const front = inSight.some((tab) => tab.matches('.active')) ? '' : ' without the front one';
        const rest = document.querySelector('.all-tabs') ? 'listed' : 'all';
        // The first ones follow the new size.
        if (frame > 3) frames.add(`${inSight.length} of ${tabs.length}${front}, ${rest}`);
      }
      return [...frames].join();
    });
  };
  const widths = Array.from({ length: 25 }, (_, at) => 760 + 15 * at);
  const growing: string[] = [];
  for (const width of widths) growing.push(await seenAt(width));
  const shrinking: string[] = [];
  for (const width of widths.toReversed()) shrinking.unshift(await seenAt(width));
  expect(growing).toEqual(shrinking);
  expect(growing).toEqual([...growing].sort());
  expect(new Set(growing)).toEqual(new Set(['1 of 2, listed', '2 of 2, all']));

  // More tabs than a row holds, the last in front: its row is as full as it can be, wherever the others break.
  await page.setViewportSize({ width: 1280, height: 700 });
  for (const name of others) {
    await page.locator('.tree-root .row', { hasText: name }).dblclick();
    await page.locator('.tab.active', { hasText: name }).waitFor();
  }
  const seen: string[] = [];
  for (const width of [1060, 1160, 1180, 1460, 1480, 1560, 1580]) seen.push(await seenAt(width));
  expect(seen).toEqual([...seen].sort());
  expect(seen.join()).not.toContain('without');
  expect(seen).toContain('2 of 7, listed');
});

test('a project, its panes and a shell by keyboard alone', async () => {
  const page = await withProject();
  /** Walks to the control of that name and answers it; backwards where a shell, which keeps the key, is in the way. */
  async function reach(name: string, key = 'Tab'): Promise<Locator> {
    for (let presses = 0; presses < 60; presses++) {
      await page.keyboard.press(key);
      const label = await page.evaluate(() => {
        const { activeElement } = document;
        return activeElement?.getAttribute('aria-label') ?? activeElement?.textContent;
      });
      if (label?.includes(name)) return page.locator(':focus');
    }
    throw new Error(`The Tab key never came to "${name}".`);
  }

  // The welcome screen begins with the folder used last.
  await page.locator('.project-row:focus').waitFor();
  await page.keyboard.press('Enter');
  await eventually(page, [['Local 1']]);
  // Out of the shell, which keeps the Tab key.
  await page.keyboard.press('Alt+2');
  await reach('Split Right');
  await page.keyboard.press('Enter');
  await eventually(page, [['Local 1'], []]);

  const seam = await reach('Resize the pane', 'Shift+Tab');
  const before = Number(await seam.getAttribute('aria-valuenow'));
  await page.keyboard.press('ArrowRight');
  await expect.poll(() => seam.getAttribute('aria-valuenow')).toBe(String(before + 16));

  // In and out of a shell, which keeps most keys for itself.
  const inShell = () => page.evaluate(() => document.activeElement?.closest('.terminal') !== null);
  await page.keyboard.press('Control+Alt+Shift+ArrowLeft');
  expect(await inShell()).toBe(true);
  await page.keyboard.press('Control+Alt+Shift+ArrowRight');
  expect(await page.locator(':focus').textContent()).toContain('New Terminal');
  await page.keyboard.press('Enter');
  await eventually(page, [['Local 1'], ['Local 2']]);
  await expect.poll(inShell).toBe(true);

  // The keyboard goes on in the pane that is left.
  await page.keyboard.press('Control+Shift+W');
  await eventually(page, [['Local 1']]);
  await expect.poll(inShell).toBe(true);
  await page.keyboard.type('echo typed-$((6*7))\n');
  await expect.poll(() => page.locator('.xterm-rows').textContent()).toContain('typed-42');
});
