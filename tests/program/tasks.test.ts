import { basename } from 'node:path';
import { expect, test } from 'vitest';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import { scratchProject } from '../../src/core/workspace/scratch-project.ts';
import { startProgram } from './harness.ts';

const SCRIPTS = {
  // Leaves a child behind that ignores the polite signal.
  stubborn: `sh -c 'trap "" TERM; echo "child $$."; while :; do sleep 0.1; done'`,
  worst: 'node worst.js',
  check: 'node check.js',
  ...Object.fromEntries(Array.from({ length: 40 }, (_, at) => [`step-${at}`, 'true'])),
};
const FILES = {
  'package.json': JSON.stringify({ scripts: SCRIPTS }),
  '.npmrc': 'update-notifier=false\n',
  'lib.rs': 'fn main() {\n    x;\n}\n',
  'check.js': `console.log('error[E0425]: cannot find value x\\n --> lib.rs:2:5'); process.exitCode = 1;`,
  'worst.js': `
    const say = (text) => new Promise((done) => process.stdout.write(text, () => setTimeout(done, 30)));
    (async () => {
      await say('a line of the flood\\n'.repeat(50_000));
      await say('10%\\r'); await say('20%'); await say('\\r100% done\\n');
      await say('see \\x1b]8;;https://example.org/a'); await say('/b\\x1b\\\\the page\\x1b]8;;\\x1b\\\\ \\x1b[3'); await say('1mnow\\x1b[0m\\n');
      await say(Buffer.from([0x62, 0xc3])); await say(Buffer.from([0xa4, 0xff, 10]));
      await say('the end');
    })();`,
};

test('tasks run, are read and searched, and stop with all that they started', async () => {
  const folder = scratchProject(FILES);
  const { page } = await startProgram({ folder });
  const rows = () =>
    page
      .evaluate(() => document.querySelector('.bottom-slot .log .console .xterm-rows')?.textContent ?? '')
      .then((text) => text.replace(/\s+/g, ' ').trim());
  const run = (script: string) => page.click(`.task:has(.cmd:text-is("npm run ${script}")) .run`);

  const command = async (title: string) => {
    await page.waitForSelector('.stripe');
    await page.keyboard.press('Control+Shift+A');
    await page.keyboard.type(title);
    await page.keyboard.press('Enter');
  };

  await command('Show Tasks');
  await run('stubborn');
  await expect.poll(rows).toMatch(/child \d+\./);
  const child = Number(/child (\d+)\./.exec(await rows())![1]);
  expect(isRunning(child)).toBe(true);
  await page.reload();
  await command('Show Tasks');
  await page.click('[title="Ledgra"]');
  await expect.poll(rows).toContain(`child ${child}.`);
  await page.hover('.bottom-slot');
  await page.click('.bottom-slot [title="Stop stubborn"]');
  await expect.poll(rows).toContain('[stopped]');
  await expect.poll(() => isRunning(child)).toBe(false);

  // The toolbar's task is one of many: a few letters find another, and what Enter would run is always in sight.
  await page.click('.task-menu .widget');
  await page.locator('.task-menu .virtual').evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await page.keyboard.type('step');
  await page.locator('.task-menu .active').waitFor();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('wor');
  await page.keyboard.press('Enter');
  await expect.poll(rows).toContain('the end[exited with code 0]');
  await page.click('.log .console');
  await page.keyboard.press('PageUp');
  await expect.poll(rows).not.toContain('the end');
  await page.click('[title="Scroll to end"]');
  await expect.poll(rows).toContain('the end');
  await page.click('[title="Show only lines containing"]');
  await page.keyboard.type('100%');
  await expect.poll(rows).toBe('100% done');
  await page.keyboard.press('Control+a');
  await page.keyboard.type('SEE THE PAGE');
  await expect.poll(rows).toBe('see the page now');
  await page.keyboard.press('Escape');
  // All lines are there again, and it goes on with the newest.
  await expect.poll(rows).toContain('the end');

  // A filter that was of use is offered again. Where it comes up under a pointer at rest, Enter still means what was typed.
  await page.click('[title="Show only lines containing"]');
  const filterBy = async (text: string) => {
    await page.keyboard.press('Control+a');
    await page.keyboard.type(text);
  };
  await filterBy('the flood');
  await page.keyboard.press('Enter');
  const offered = page.getByRole('option', { name: 'the flood' });
  await filterBy('flood');
  await offered.hover();
  await filterBy('100%');
  await offered.waitFor({ state: 'detached' });
  await filterBy('f');
  await offered.waitFor();
  // The browser tells a moment later what a pointer at rest is over now.
  await expect.poll(() => offered.evaluate((row) => row.matches(':hover'))).toBe(true);
  await page.keyboard.press('Enter');
  expect(await page.inputValue('.log-bar input')).toBe('f');
  await page.keyboard.press('Escape');
  await page.click('[title^="Find in output"]');
  await page.keyboard.type('the end');
  await expect.poll(() => page.textContent('.log-bar')).toContain('1 of 1');
  await page.keyboard.press('Escape');
  expect(await page.locator('.log-bar').count()).toBe(0);

  await command('Open Folder');
  const dialogs = page.frameLocator('iframe');
  await dialogs.getByLabel('Folder', { exact: true }).fill(folder);
  await dialogs.getByRole('button', { name: 'Open', exact: true }).click();
  await expect.poll(rows).toBe('');
  await run('check');
  await expect.poll(rows).toContain('E0425');
  for (let time = 0; time < 2; time += 1) {
    await expect.poll(() => page.locator('[data-build-problems="1 error"]').count()).toBe(1);
    await run('check');
  }
  await page.click('[data-build-problems]');
  await page.getByRole('tab', { name: 'lib.rs' }).waitFor();
  await expect.poll(() => page.locator('.editor-slot .squiggly-error').count()).toBe(1);
});

test('what one marks in the log stays marked while a search is open and more is said', async () => {
  const talk = 'printf "spo%s\\n" ken; for n in 1 2 3 4 5 6 7 8 9; do echo "tick $n"; sleep 0.5; done';
  const { page } = await startProgram({
    folder: scratchProject({ 'package.json': JSON.stringify({ scripts: { dev: talk } }) }),
  });
  const log = page.locator('.bottom-slot .log');
  await page.locator('.run-group').getByRole('button', { name: 'Run' }).click();
  const tick = (n: number) => log.locator('.xterm-rows > div', { hasText: `tick ${n}` });
  await tick(1).waitFor();
  await page.click('[title^="Find in output"]');
  await page.keyboard.type('spoken');
  await expect.poll(() => log.locator('.log-bar').textContent()).toContain('1 of 1');
  const { x, y } = (await tick(1).boundingBox())!;
  await page.mouse.click(x + 8, y + 8, { clickCount: 3 });
  const marked = async () => (await log.locator('.xterm-rows .xterm-decoration-top').allTextContents()).join('').trim();
  await expect.poll(marked).toBe('tick 1');
  await tick(9).waitFor();
  await page.waitForTimeout(500);
  expect(await marked()).toBe('tick 1');
});

test('two projects keep apart what runs in them, what it says and what is wrong', async () => {
  const project = (name: string) =>
    scratchProject({
      'package.json': JSON.stringify({
        scripts: { check: 'node check.js', dev: `echo "${name} $$."; exec sleep 600` },
      }),
      'check.js': FILES['check.js'],
      'lib.rs': FILES['lib.rs'],
    });
  const [first, second] = [project('first'), project('second')];
  const { page } = await startProgram({ folder: first });
  const rows = () =>
    page.evaluate(() => document.querySelector('.bottom-slot .log .console .xterm-rows')?.textContent ?? '');
  const button = (name: string) => page.locator('.run-group').getByRole('button', { name });
  const numberOf = async (name: string) => {
    await expect.poll(rows).toMatch(new RegExp(`${name} \\d+\\.`));
    return Number(new RegExp(`${name} (\\d+)\\.`).exec(await rows())![1]);
  };
  const problems = page.locator('[data-build-problems]');
  const open = async (folder: string) => {
    await page.keyboard.press('Control+Shift+A');
    await page.keyboard.type('Open Folder');
    await page.keyboard.press('Enter');
    const dialogs = page.frameLocator('iframe');
    await dialogs.getByLabel('Folder', { exact: true }).fill(folder);
    await dialogs.getByRole('button', { name: 'Open', exact: true }).click();
  };

  await button('Run').click();
  const server = await numberOf('first');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await page.keyboard.press('Enter');
  await page.click('.task:has(.cmd:text-is("npm run check")) .run');
  await problems.waitFor();

  await open(second);
  await problems.waitFor({ state: 'detached' });
  await button('Run').click();
  const other = await numberOf('second');
  expect(await rows()).not.toContain('first');
  await button('Stop').click();
  await expect.poll(rows).toContain('[stopped]');
  await expect.poll(() => [server, other].map(isRunning)).toEqual([true, false]);

  // Whoever comes back finds what the server said.
  await open(first);
  await expect.poll(rows).toContain(`first ${server}.`);
  // Of a closed project nothing runs on that nobody could stop, and nothing ends unasked.
  await page.click('.stripe [title="Workspaces"]');
  const group = page.getByRole('region', { name: basename(first) });
  await group
    .getByRole('button', { name: basename(first) })
    .first()
    .hover();
  await group.getByRole('button', { name: `Close ${basename(first)}` }).click();
  const stop = page.getByRole('button', { name: /^Close and Stop Program/ });
  await stop.waitFor();
  expect(isRunning(server)).toBe(true);
  await stop.click();
  await expect.poll(() => isRunning(server)).toBe(false);
});

test('a place in the log leads into the package whose task has named it', async () => {
  const member = (name: string) => ({
    [`packages/${name}/package.json`]: JSON.stringify({ scripts: { [name]: 'echo "    at src/index.ts:3"' } }),
    [`packages/${name}/src/index.ts`]: `\n\nthrow '${name}';\n`,
  });
  const folder = scratchProject({
    'package.json': JSON.stringify({ workspaces: ['packages/*'] }),
    'src/index.ts': '',
    ...member('api'),
    ...member('web'),
  });
  const { page } = await startProgram({ folder });
  await page.waitForSelector('.stripe');
  await page.keyboard.press('Control+Shift+A');
  await page.keyboard.type('Show Tasks');
  await page.keyboard.press('Enter');
  const rows = page.locator('.bottom-slot .xterm-rows > div');
  const places = rows.filter({ hasText: /^ *at src\/index\.ts:3/ });
  for (const [at, name] of ['api', 'web'].entries()) {
    await page.click(`.task:has(.cmd:text-is("npm run ${name}")) .run`);
    await expect.poll(() => rows.filter({ hasText: 'exited with code 0' }).count()).toBe(at + 1);
  }
  for (const [at, name] of ['api', 'web'].entries()) {
    const place = (await places.nth(at).boundingBox())!;
    await page.mouse.move(place.x + 70, place.y + place.height / 2, { steps: 3 });
    await page.locator('.bottom-slot .xterm-cursor-pointer').waitFor();
    await page.mouse.click(place.x + 70, place.y + place.height / 2);
    await expect.poll(() => page.textContent('.editor-slot .view-lines')).toContain(name);
  }
});
