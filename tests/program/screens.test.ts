import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { startProgram } from './harness.ts';
import { descendantsOf } from './processes.ts';

const APP = `plugins { id 'com.android.application' }\nandroid {}\n`;
const VIDEO = readFileSync(join(import.meta.dirname, '../../src/core/workspace/fake-tools/screen.mp4'));

/** The program at an app, with a phone on a cable. */
async function startWithPhone(prepareTools = async (_tools: FakeTools): Promise<void> => {}) {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.connect('R5', { model: 'Pixel_9' });
  await prepareTools(tools);
  const program = await startProgram({
    env: tools.env,
    prepare({ home, profile }) {
      const folder = join(home, 'harbor');
      mkdirSync(join(folder, 'app'), { recursive: true });
      writeFileSync(join(folder, 'settings.gradle'), "include ':app'\n");
      writeFileSync(join(folder, 'app/build.gradle'), APP);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([folder]));
    },
  });
  await program.page.locator('.project-row').click();
  const desktop = join(program.home, 'Desktop');
  return { tools, program, page: program.page, desktop };
}

test('with no device at all, Run leads to a first emulator', async () => {
  const { tools, page } = await startWithPhone(async (tools) => tools.disconnect('R5'));
  await page.getByRole('button', { name: 'Run debug' }).click();
  await page.getByRole('button', { name: 'New Emulator' }).click();
  await page.getByRole('menuitem', { name: 'Medium phone' }).click();
  await page.getByRole('button', { name: 'Start medium phone' }).click();
  await page.locator('.screen:visible').waitFor();
  await page.getByTitle('Builds target medium phone').waitFor();
  expect(tools.calls()).toContain('android emulator create --profile=medium_phone');
});

async function showPhone(page: Page) {
  await page.locator('[data-device-toggle]').click();
  await page.locator('[data-pick]').getByRole('button', { name: 'Show' }).click();
  await page.locator('.screen:visible').waitFor();
}

/** What arrived on its screen, in however many pieces a text came. */
const typedOn = (tools: FakeTools) =>
  tools
    .typed()
    .join('\n')
    .replaceAll(/(?<=^R5 <text> .*)>\nR5 <text> </gm, '')
    .split('\n');

/** The number that the phone paints into each of its pictures. */
const numberShown = (page: Page) =>
  page.locator('.screen:visible').evaluate((canvas) => {
    const { data } = (canvas as HTMLCanvasElement).getContext('2d')!.getImageData(0, 9, 360, 1);
    return [0, 1, 2, 3, 4, 5].reduce((number, bit) => number * 2 + Number(data[(115 + bit * 26) * 4]! < 120), 0);
  });

test('a phone is watched and driven, also after its cable was pulled and the page loaded anew', async () => {
  const { tools, page } = await startWithPhone();
  await showPhone(page);
  // Each input brings one picture more: also the last of them must show, though none follows it.
  expect(await numberShown(page)).toBe(0);
  const screen = page.locator('.screen:visible');
  const { width, height } = (await screen.boundingBox())!;
  await screen.click({ position: { x: width / 4, y: height / 2 } });
  await page.keyboard.type("a'b");
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Home' }).click();
  const typed = ['R5 <tap> <90> <400>', "R5 <text> <a'b>", 'R5 <keyevent> <66>', 'R5 <keyevent> <3>'];
  await expect.poll(() => typedOn(tools), { timeout: 20_000 }).toEqual(typed);
  await expect.poll(() => numberShown(page), { timeout: 20_000 }).toBeGreaterThan(0);

  tools.disconnect('R5');
  const away = page.getByText('Reconnecting to Pixel 9…');
  await away.waitFor();
  tools.connect('R5', { model: 'Pixel_9' });
  await away.waitFor({ state: 'detached' });

  tools.screen('torn');
  const frames = async () => Number(await page.locator('.stage').getAttribute('data-frames'));
  const before = await frames();
  await expect.poll(frames, { timeout: 30_000 }).toBeGreaterThan(before + 100);

  await page.reload();
  await page.locator('.screen:visible').waitFor();
  await page.getByRole('button', { name: 'Close Pixel 9' }).click();
  await page.locator('.device-section').waitFor({ state: 'detached' });
}, 180_000);

test('what is typed and pasted on a screen goes there alone, and to none of the code behind it', async () => {
  const { tools, page } = await startWithPhone();
  const lines = page.locator('.view-lines');
  await page.getByText('Search files').first().click();
  await page.keyboard.type('build.gradle');
  await page.getByRole('option').first().click();
  await lines.getByText('android {}').waitFor();
  await lines.click();
  await page.keyboard.press('End');
  await page.keyboard.type(' // mine');
  await lines.getByText('mine').waitFor();
  const code = await lines.innerText();
  // Whoever shows a screen goes there.
  await showPhone(page);
  await page.locator('.stage:focus').waitFor();
  await page.keyboard.type('x');
  for (const key of ['a', 'x', 'z']) await page.keyboard.press(`Control+${key}`);
  await page.keyboard.type('y');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.evaluate(() => navigator.clipboard.writeText("100%safe: $(rm -r 'a')\né!\n"));
  await page.keyboard.press('Control+v');
  // Android types nothing of a text with a letter that it does not know, and a blank for "%s".
  const typed = ["R5 <text> <xy100%safe: $(rm -r 'a')>", 'R5 <keyevent> <66>', 'R5 <text> <é!>'];
  await expect.poll(() => typedOn(tools)).toEqual(typed);
  expect(tools.typed()).toContain("R5 <text> <safe: $(rm -r 'a')>");
  expect(tools.typed()).toContain('R5 <text> <é>');
  await page.getByText('adb cannot type “é”').waitFor();
  // An input method shows what it puts together before it hands it over.
  const session = await page.context().newCDPSession(page);
  await session.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  await session.send('Input.insertText', { text: '日' });
  await expect.poll(() => tools.typed().at(-1)).toBe('R5 <text> <日>');
  await page.getByTitle('Back', { exact: true }).click();
  await page.keyboard.type('a b');
  await expect.poll(() => typedOn(tools).slice(-2)).toEqual(['R5 <keyevent> <4>', 'R5 <text> <a b>']);
  await page.evaluate(() => navigator.clipboard.writeText('a log '.repeat(5_000)));
  await page.keyboard.press('Control+v');
  await page.getByText('too long to be typed').waitFor();
  // Also the key that closes what one is at.
  await page.keyboard.press('Control+w');
  await page.locator('.device-section').waitFor({ state: 'detached' });
  expect(await lines.innerText()).toBe(code);
});

test('a screenshot and videos lie on the desktop, also after a reload and at the end', async () => {
  const { tools, program, page, desktop } = await startWithPhone();
  await showPhone(page);
  const videos = () => readdirSync(desktop).filter((name) => name.endsWith('.mp4'));
  const whole = (name: string) => readFileSync(join(desktop, name)).equals(VIDEO);
  const record = page.locator('.mirror').getByRole('button', { name: 'Record the screen' });
  await record.click();
  await page.locator('.device-menu').getByTitle('Recording the screen').waitFor();
  await page.locator('.mirror').getByRole('button', { name: 'Stop recording' }).click();
  await page.getByText('Recording saved to').waitFor();
  expect(videos().map(whole)).toEqual([true]);

  // Builds go to another phone by now.
  await record.click();
  tools.connect('R6', { model: 'Fold' });
  const menu = page.locator('.device-menu .widget');
  await menu.click();
  await page.getByText('Refresh', { exact: true }).click();
  await page.getByRole('menuitemradio', { name: 'Fold' }).click();
  await menu.click();
  await page.getByText('Stop Recording Pixel 9').click();
  await expect.poll(() => videos().filter(whole).length).toBe(2);

  await record.click();
  await page.locator('.device-menu').getByTitle('Recording the screen').waitFor();
  await page.reload();
  await expect.poll(() => videos().filter(whole).length, { timeout: 30_000 }).toBe(3);

  await record.click();
  await page.locator('.device-menu').getByTitle('Recording the screen').waitFor();
  await program.quit();
  expect(videos().map(whole)).toEqual([true, true, true, true]);
}, 180_000);

test('a screen gets a window of its own, and comes back from it', async () => {
  const { tools, program, page } = await startWithPhone();
  await showPhone(page);
  const opened = program.context.waitForEvent('page');
  await page.getByRole('button', { name: 'Open in a window' }).click();
  const window = await opened;
  await window.locator('.screen:visible').waitFor();
  expect(await window.title()).toBe('Pixel 9, Tarvik');
  expect(await page.locator('.device-section').count()).toBe(0);
  // The menu's keys are the main window's alone.
  await window.locator('.screen:visible').click();
  await window.keyboard.press('Control+v');
  await window.keyboard.type('x');
  await expect.poll(() => tools.typed().at(-1), { timeout: 20_000 }).toBe('R5 <text> <x>');
  await window.getByRole('button', { name: 'Back to Tarvik' }).click();
  await page.locator('.screen:visible').waitFor();
  await expect.poll(() => window.isClosed()).toBe(true);

  const again = program.context.waitForEvent('page');
  await page.getByRole('button', { name: 'Open in a window' }).click();
  const second = await again;
  await second.locator('.screen:visible').waitFor();
  await second.close();
  // It is nowhere now, and is offered again.
  await page.locator('[data-device-toggle]').click();
  await page.locator('[data-pick]').getByRole('button', { name: 'Show' }).waitFor();
}, 120_000);

test.each(['its own control', 'adb'])(
  'what is typed on an emulator over %s arrives there, whoever has its port by now',
  async (road) => {
    const { tools, page, program } = await startWithPhone(async (tools) => {
      for (const name of ['Tablet', 'Phone']) tools.defineEmulator(name);
      if (road !== 'adb') tools.write('control', '');
    });
    let ownWindow: Page | null = null;
    const card = (name: string) =>
      name === 'Tablet' && ownWindow
        ? ownWindow.locator('body')
        : page.locator('.screen-card', { has: page.getByRole('heading', { name }) });
    const start = async (name: string) => {
      await page.locator('.device-menu .widget').click();
      await page.getByTitle(`Start ${name}`, { exact: true }).click();
      await card(name).locator('.screen:visible:not(.dark)').waitFor();
    };
    const typed = () =>
      road === 'adb'
        ? typedOn(tools)
        : tools
            .controlled()
            .flatMap(({ key, by }) => (key ? [`${by} <text> <${(key as { text: string }).text}>`] : []));
    const type = async (name: string, text: string) => {
      const stage = card(name).locator('.stage');
      await stage.focus();
      await stage.page().keyboard.type(text);
    };
    await start('Tablet');
    // There its screen stays, however long it is away.
    if (road !== 'adb') await page.getByRole('button', { name: 'Screenshot and recording' }).click();
    const opened = program.context.waitForEvent('page');
    await page.getByRole('button', { name: 'Open in a window' }).click();
    ownWindow = await opened;
    await card('Tablet').locator('.screen:visible:not(.dark)').waitFor();
    await type('Tablet', 'a');
    await expect.poll(typed, { timeout: 20_000 }).toEqual(['Tablet <text> <a>']);

    // Somebody closes it, and the next one begins where it was.
    tools.disconnect('emulator-5554');
    await card('Tablet').getByText('Reconnecting to Tablet…').waitFor();
    await start('Phone');
    await type('Tablet', 'b');
    await type('Phone', 'c');
    await expect.poll(typed, { timeout: 20_000 }).toEqual(['Tablet <text> <a>', 'Phone <text> <c>']);
    await start('Tablet');
    await type('Tablet', 'd');
    await expect.poll(() => typed().slice(2), { timeout: 20_000 }).toEqual(['Tablet <text> <d>']);
  },
  180_000,
);

test.each(['with', 'without'])(
  'an emulator shows here by itself, %s a graphics card',
  async (card) => {
    const { tools, page, program } = await startWithPhone(async (tools) => {
      tools.defineEmulator('Tablet');
      tools.connect('emulator-5554', { avd: 'Tablet' });
      await tools.controlEmulator('emulator-5554');
    });
    // The browser of the tests only plays a card: here it says that it has one, or that there is none at all.
    await page.evaluate((hasCard) => {
      const { getContext } = HTMLCanvasElement.prototype;
      const { getParameter } = WebGLRenderingContext.prototype;
      const UNMASKED_RENDERER = 37446;
      WebGLRenderingContext.prototype.getParameter = function (name) {
        return name === UNMASKED_RENDERER ? 'A card' : getParameter.call(this, name);
      };
      HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: never[]) {
        return kind === 'webgl' && !hasCard ? null : getContext.call(this, kind, ...rest);
      } as typeof getContext;
    }, card === 'with');
    await page.locator('[data-device-toggle]').click();
    const screen = page.locator('.screen:visible');
    await screen.waitFor();
    const numberShown = async () => {
      const sharp = (await import('sharp')).default;
      const middle = { left: 100, top: 200, width: 1, height: 1 };
      const [red, green, blue] = await sharp(await screen.screenshot())
        .removeAlpha()
        .extract(middle)
        .raw()
        .toBuffer();
      expect(Math.abs(blue! - 96)).toBeLessThan(3);
      return red! * 4 + Math.round((green! - 32) / 64);
    };
    const first = await numberShown();
    await expect.poll(numberShown, { timeout: 30_000 }).not.toBe(first);
    const isDrawnByCard = await screen.evaluate((canvas) => (canvas as HTMLCanvasElement).getContext('2d') === null);
    expect(isDrawnByCard).toBe(card === 'with');

    const { x, y, width, height } = (await screen.boundingBox())!;
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + width / 2, y + height / 4, { steps: 3 });
    await page.mouse.up();
    await page.keyboard.type('a');
    await page.getByRole('button', { name: 'Volume and rotation' }).click();
    await page.getByRole('button', { name: 'Rotate left' }).click();
    // Turned, it is wider than high.
    await expect
      .poll(async () => (await screen.boundingBox())!.width > (await screen.boundingBox())!.height, { timeout: 20_000 })
      .toBe(true);
    const told = () =>
      tools
        .controlled()
        .flatMap((call) => Object.keys(call))
        .filter((kind) => kind !== 'asked');
    await expect.poll(told, { timeout: 20_000 }).toEqual(expect.arrayContaining(['touch', 'key', 'turned']));
    const touches = tools.controlled().flatMap(({ touch }) => (touch ? [(touch as number[][])[0]!] : []));
    expect([touches[0], touches.at(-1)]).toEqual([
      [540, 1200, 1, 1024],
      [540, 600, 1, 0],
    ]);

    // Its host is lost, and nobody has to do anything.
    const frames = async () => Number(await page.locator('.stage').getAttribute('data-frames'));
    const host = descendantsOf(program.process.pid!).find(({ command }) => command.includes('emulator-host'))!;
    process.kill(host.pid, 'SIGKILL');
    await page.getByText('Reconnecting to Tablet…').waitFor();
    const before = await frames();
    await expect.poll(frames, { timeout: 30_000 }).toBeGreaterThan(before + 5);
    expect(await program.quit()).toBe(0);
  },
  180_000,
);
