import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startProgram, type ProgramOptions } from './harness.ts';

const PROMPT = 'tarvik>';

/** A project in which one bash is open and has the keyboard. */
async function withShell(options: ProgramOptions = {}) {
  const program = await startProgram({
    env: { SHELL: '/bin/bash' },
    prepare: ({ home, profile }) => {
      const project = join(home, 'harbor');
      mkdirSync(project);
      writeFileSync(join(home, '.bash_profile'), `PS1='${PROMPT}'; unset PROMPT_COMMAND`);
      writeFileSync(join(profile, 'recent-folders.json'), JSON.stringify([project]));
    },
    ...options,
  });
  const { page, home } = program;
  await page.locator('.project-row').click();
  await shows(page, PROMPT);
  await page.locator('[data-session]').click();
  return { ...program, program: program.process, page, project: join(home, 'harbor') };
}

/** What a shell shows, row by row. */
const rows = (page: Page, pane = 0) =>
  page.evaluate(
    (pane) =>
      [...(document.querySelectorAll('.xterm-rows')[pane]?.children ?? [])].map((row) => row.textContent!.trimEnd()),
    pane,
  );
const shows = (page: Page, text: string, pane = 0) =>
  expect.poll(async () => (await rows(page, pane)).join('\n')).toContain(text);

const run = async (page: Page, line: string, answer: string) => {
  await page.keyboard.type(`${line}\n`);
  await shows(page, answer);
};

async function toTop(page: Page): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await page.keyboard.press('Shift+PageUp');
}

test('vim is the same after a reload, and so are the lines above it', async () => {
  const { page, project } = await withShell();
  await run(page, 'seq 500', '\n500\n');
  await page.keyboard.type('vim -u NONE -c "set ruler laststatus=2" notes.txt\n');
  await shows(page, 'notes.txt');
  await page.keyboard.type('ione\ntwo ┌─┐ 🙂\nthree');
  await shows(page, 'three');
  const before = await rows(page);
  const caret = () => page.locator('.xterm-cursor').boundingBox();
  const at = await caret();

  await page.reload();
  await expect.poll(() => rows(page)).toEqual(before);
  await expect.poll(caret).toEqual(at);
  await page.keyboard.type(' four');
  await page.keyboard.press('Escape');
  await page.keyboard.type(':wq\n');
  await shows(page, `500\n${PROMPT}`);
  expect(readFileSync(join(project, 'notes.txt'), 'utf8')).toBe('one\ntwo ┌─┐ 🙂\nthree four\n');
  await toTop(page);
  await shows(page, `${PROMPT}seq 500\n1\n2\n`);
});

/** Keeps a region between two fixed lines, hides the cursor, and prints every answer and mouse report it gets. */
const ASKS = `
printf '\\e[2J\\e[Htop\\e[12;1Hbottom\\e[2;11r\\e[?25l\\e[?1000h\\e[?1006h\\e[2;1H'
stty raw -echo
while IFS= read -rn1 key; do
  case $key in
    q) break ;;
    a) printf '\\e[6n' ;;
    $'\\e') IFS= read -rsd '' -t 0.2 rest; printf '%s\\r\\n' "<\${rest#[}>" ;;
    *) printf 'key %s\\r\\n' "$key" ;;
  esac
done
printf '\\e[r\\e[?25h\\e[?1000l\\e[?1006l\\e[14;1H'; stty sane
`;

test('what runs in a shell is ended only after a yes that names it; one at its prompt just closes', async () => {
  const { page } = await withShell();
  await page.keyboard.type('vim -u NONE notes.txt\n');
  // It says so itself; the line typed names the file too.
  await shows(page, '"notes.txt"');
  // A full-screen program has the keys to itself.
  await page.locator('.tab .close').click();
  await page.getByText('Close the tab running vim?').waitFor();
  await page.getByRole('button', { name: 'Cancel' }).click();
  // Back in the program, not on the cross.
  await page.locator('.xterm-helper-textarea:focus').waitFor();
  await page.keyboard.type(':q\n');
  await expect.poll(async () => (await rows(page)).join('\n')).not.toContain('notes.txt"');
  await shows(page, PROMPT);
  await page.keyboard.press('Control+F4');
  await page.locator('.tab').waitFor({ state: 'detached' });
});

test('a program that owns its screen notices nothing of a reload', async () => {
  const { page, project } = await withShell();
  writeFileSync(join(project, 'asks.sh'), ASKS);
  await page.keyboard.type('bash asks.sh\n');
  await shows(page, 'bottom');
  await page.keyboard.type('a');
  await shows(page, 'top\n<2;1R>');
  const before = await rows(page);

  await page.reload();
  await expect.poll(() => rows(page)).toEqual(before);
  await expect.poll(() => page.locator('.xterm-cursor').count()).toBe(0);
  await page.keyboard.type('a');
  await shows(page, '<2;1R>\n<3;1R>');
  const box = (await page.locator('.xterm-screen').boundingBox())!;
  await page.mouse.move(box.x + 2, box.y + 2);
  await page.mouse.down();
  await shows(page, '<3;1R>\n<<0;1;1M>');
  // Typed before the program has read this one, keys would count as part of it.
  await page.mouse.up();
  await shows(page, '<<0;1;1M>\n<<0;1;1m>');
  // Scrolls within its region only.
  await page.keyboard.type('xxxxxxxxxxxxxxxx');
  await expect
    .poll(async () => (await rows(page)).slice(0, 12))
    .toEqual(['top', ...Array(9).fill('key x'), '', 'bottom']);
  await page.keyboard.type('q');
  await run(page, 'echo and$((1))on', 'and1on');
});

test('a program just started is not resized because its command is now offered under the shell', async () => {
  const { page } = await withShell();
  let asked = 0;
  const size = async () => {
    const mark = `size ${++asked}: `;
    // A line that begins with a blank is not offered again.
    await run(page, ` echo "size $((${asked})): $(stty size)"`, mark);
    return (await rows(page)).find((row) => row.startsWith(mark))?.slice(mark.length);
  };
  const before = await size();
  await run(page, 'echo f$((1))irst', 'f1irst');
  await page.getByRole('toolbar', { name: 'Saved commands' }).waitFor();
  expect(await size()).toBe(before);
});

test('a shell keeps its lines and its selection when its tab moves, and a pasted text runs nothing', async () => {
  const { page } = await withShell();
  await run(page, 'seq 300', '\n300\n');
  await page.keyboard.press('Shift+ArrowUp');
  await page.keyboard.press('Shift+Home');
  const selected = page.locator('.xterm-selection div').first();
  await selected.waitFor({ state: 'attached' });
  await page.getByTitle('Split Right').first().click();
  const target = page.locator('[data-pane-tabs]').nth(1);
  await target.waitFor();
  await page.locator('.tab').first().dragTo(target);
  await expect.poll(() => page.locator('[data-pane-group]').last().locator('.xterm-rows').count()).toBe(1);
  await selected.waitFor({ state: 'attached' });
  await page.locator('[data-session]').hover();
  await page.mouse.wheel(0, -100);
  await expect.poll(async () => (await rows(page)).includes(PROMPT)).toBe(false);
  await page.locator('[data-session]').click();
  await toTop(page);
  await shows(page, `${PROMPT}seq 300\n1\n2\n`);

  await page.locator('[data-session]').click();
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'echo harm\x1b[201~less\necho h$((1))arm\n');
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await shows(page, 'echo h$((1))arm');
  // Had it been run, there would be an answer and a prompt before this.
  await page.keyboard.type('less');
  await shows(page, 'echo h$((1))arm\nless');
});

test('a shell shows its newest lines also where it has less room than before', async () => {
  const { page } = await withShell();
  await run(page, 'seq 200', '\n200\n');
  const [first] = await page.locator('[data-session]').all();
  const id = (await first!.getAttribute('data-session'))!;
  const [tall, low] = [
    { width: 1280, height: 820 },
    { width: 1280, height: 360 },
  ];
  for (const size of [low, tall, low]) {
    await page.getByTitle('New Terminal').first().click();
    await expect.poll(() => page.locator('[data-session]').getAttribute('data-session')).not.toBe(id);
    await page.setViewportSize(size);
    await page.locator('.tab').first().click();
    await expect.poll(async () => (await rows(page)).filter(Boolean).at(-1)).toBe(PROMPT);
    await page.waitForTimeout(500);
    expect((await rows(page)).filter(Boolean).at(-1)).toBe(PROMPT);
  }
});

test('keys that edit a line and saved commands are for the prompt, not for a program that has just begun', async () => {
  const { page } = await withShell();
  await page.keyboard.type('cho from-$((1))');
  await page.keyboard.press('Home');
  await run(page, 'e', 'from-1');
  const saved = page.getByRole('button', { name: 'echo from-$((1))' });
  await saved.waitFor();
  await run(page, `awk 'BEGIN { print "re" "ady"; fflush() } { print "got " $0 }'`, 'ready');
  // It has just made room for the new one, and takes no click at first.
  const refused = page.getByText('is running in this shell: the command was not typed.');
  const press = async () => {
    await saved.click({ force: true });
    return refused.count();
  };
  await expect.poll(press).toBe(1);
  for (const key of ['Home', 'Shift+ArrowLeft', 'Control+Shift+End']) await page.keyboard.press(key);
  await shows(page, 'ready\n^[[H^[[1;2D^[[1;6F');
});

test('find begins with what one sees, and finds text in a line of megabytes', async () => {
  const { page } = await withShell();
  await run(page, 'seq 1000', '\n1000\n');
  // It takes a row from the shell.
  await page.getByRole('button', { name: 'seq 1000' }).waitFor();
  for (let turn = 0; turn < 5; turn++) await page.keyboard.press('Shift+PageUp');
  // It glides there, five times its height but for a row, from where the 1002nd row was the last.
  await expect.poll(async () => Number((await rows(page))[0]) + 6 * (await rows(page)).length).toBe(1007);
  const seen = await rows(page);
  await page.keyboard.press('Control+Alt+F');
  const find = page.getByRole('search');
  await page.keyboard.type(seen[10]!);
  await find.getByText(/^\d+ of \d+$/).waitFor();
  expect(await rows(page)).toEqual(seen);
  await page.keyboard.press('Escape');

  await run(page, "head -c 10000000 /dev/zero | tr '\\0' x; echo needle", 'xneedle');
  await page.keyboard.press('Control+Alt+F');
  await page.keyboard.type('xneedle');
  await find.getByText('1 of 1', { exact: true }).waitFor();
});

test('what is typed is for the shell one is in, while it is being started and after a reload', async () => {
  const { page, program } = await withShell();
  const host = hostOf(program.pid!);
  process.kill(host, 'SIGSTOP');
  try {
    await page.getByTitle('Split Right').first().click();
    await page.keyboard.type('echo n$((1))ew one\n');
  } finally {
    process.kill(host, 'SIGCONT');
  }
  await shows(page, 'n1ew one', 1);
  await page.keyboard.type('echo a$((1))nd on\n');
  await shows(page, 'a1nd on', 1);
  expect(await page.locator('.tab').count()).toBe(2);
  await page.reload();
  await page.locator('[data-session]').last().locator('.xterm-cursor').waitFor();
  await page.keyboard.type('echo b$((1))ack\n');
  await shows(page, 'b1ack', 1);
  expect((await rows(page)).join('\n').trim()).toBe(PROMPT);
});

test('a letter whose key was pressed just before the keyboard came to a shell stands there once', async () => {
  const { page, context } = await withShell();
  const devtools = await context.newCDPSession(page);
  const half = (type: 'rawKeyDown' | 'char' | 'keyUp', key: string) =>
    devtools.send('Input.dispatchKeyEvent', { type, key, text: key, windowsVirtualKeyCode: key.charCodeAt(0) - 32 });
  await page.keyboard.type('echo ');
  for (const key of ['h', 'i']) {
    await page.getByTitle('New Terminal').first().focus();
    await half('rawKeyDown', key);
    await page.locator('.xterm-helper-textarea').focus();
    await half('char', key);
    await half('keyUp', key);
  }
  await page.keyboard.type('_there\n');
  await shows(page, 'echo hi_there\nhi_there\n');
});

test('what a dead key or an input method writes stands in a shell once, however busy the window is', async () => {
  const { page, context } = await withShell();
  const devtools = await context.newCDPSession(page);
  const taken = async (write: () => Promise<unknown>) => {
    const key = { key: 'Process', windowsVirtualKeyCode: 229 };
    await devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    await write();
    await devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  };
  const write = (text: string) => taken(() => devtools.send('Input.insertText', { text }));
  const begin = (text: string) =>
    taken(() => devtools.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 }));
  await page.keyboard.type('echo [');
  // From now on it does not get to what is due.
  await page.evaluate(() => {
    const { setTimeout } = window;
    const due: (() => void)[] = [];
    const later = (run: () => void, ms = 0) => (ms > 0 ? setTimeout(run, ms) : due.push(run));
    const goOn = () => (Object.assign(window, { setTimeout }), due.forEach((run) => run()));
    Object.assign(window, { setTimeout: later, goOn });
  });
  await begin('´');
  await write('é');
  await page.keyboard.type('x');
  await begin('^');
  await write('â');
  await write('。');
  await page.evaluate(() => (window as unknown as { goOn(): void }).goOn());
  await page.keyboard.type(']\n');
  await shows(page, 'echo [éxâ。]\n[éxâ。]\n');
});

test('a middle click pastes, but not into a program that takes the mouse', async () => {
  const { page } = await withShell();
  await page.evaluate(() => {
    Object.assign(globalThis, { pasted: 0 });
    addEventListener('paste', () => (globalThis as any).pasted++, true);
  });
  const pasted = () => page.evaluate(() => (globalThis as any).pasted);
  const click = () => page.locator('[data-session]').click({ button: 'middle' });
  await click();
  await expect.poll(pasted).toBe(1);
  // Reads the report of the click to its end.
  const program = "printf '\\e[?1000h\\e[?1006hta'; echo ken; read -rsdm; printf '\\e[?1000lgi'; echo ven";
  await run(page, program, 'taken');
  await click();
  await shows(page, 'given');
  expect(await pasted()).toBe(1);
  await click();
  await expect.poll(pasted).toBe(2);
});

test('a click opens a link, marking some of its letters does not', async () => {
  const { page, context } = await withShell();
  await run(page, "clear; printf 'http://localhost:9/%s\\n' $((6*7))", '/42');
  const { x, y } = (await page.locator('.xterm-screen').boundingBox())!;
  await page.mouse.move(x + 20, y + 8);
  await page.locator('.xterm-cursor-pointer').waitFor();
  await page.mouse.down();
  await page.mouse.move(x + 60, y + 8, { steps: 3 });
  await page.mouse.up();
  await page.locator('.xterm-selection div').first().waitFor({ state: 'attached' });
  const opened = context.waitForEvent('page');
  await page.mouse.click(x + 20, y + 8);
  await opened;
  expect(context.pages()).toHaveLength(2);
});

test('a program that takes the mouse reads no letters when its shell leaves the screen under the pointer', async () => {
  const { page, project } = await withShell();
  const file = join(project, 'quay.txt');
  writeFileSync(file, 'north\n');
  const tab = (name: string) => page.locator('[role=tab]', { hasText: name });
  await run(
    page,
    `clear; printf '\\e[?1002h\\e[?1006h\\e]8;;file://${file}\\e\\\\%s\\e]8;;\\e\\\\\\n' here; cat -v`,
    'here',
  );
  const { x, y } = (await page.locator('.xterm-screen').boundingBox())!;
  await page.mouse.move(x + 20, y + 8, { steps: 3 });
  await page.locator('.xterm-cursor-pointer').waitFor();
  await page.mouse.down();
  await page.mouse.up();
  await page.locator('.monaco-editor').waitFor();
  await tab('Local').click();
  await shows(page, '^[[<0;3;1M^[[<0;3;1m');
  await page.mouse.move(x + 200, y + 100);
  await page.mouse.down();
  await page.keyboard.press('Control+Tab');
  await page.locator('.monaco-editor').waitFor();
  await page.mouse.move(x + 240, y + 100, { steps: 3 });
  await page.mouse.up();
  await tab('Local').click();
  await page.keyboard.type('ready\n');
  await shows(page, 'ready');
  expect((await rows(page)).join('\n')).not.toContain('NaN');
});

test('the shells of a host that died go, and the next one starts in a new host', async () => {
  const { page, program } = await withShell();
  process.kill(hostOf(program.pid!), 'SIGKILL');
  await expect.poll(() => page.locator('.tab').count()).toBe(0);
  await page.getByText('New Terminal').click();
  await shows(page, PROMPT);
  await run(page, 'echo b$((1))ack', 'b1ack');
  expect(await page.locator('[data-session]').getAttribute('data-session')).toBe('term-2.1');
});

function hostOf(program: number): number {
  const children = execFileSync('ps', ['-o', 'pid=,command=', '--ppid', String(program)], { encoding: 'utf8' });
  return Number(/^ *(\d+) .*terminal-host\.js/m.exec(children)![1]);
}

test('a shell that its start-up file ends says so', async () => {
  const { page, home } = await withShell();
  // Not at once: they take their time, as on a busy machine.
  writeFileSync(join(home, '.bash_profile'), 'sleep 3; exit 3');
  await page.locator('.new-tab').first().click();
  await page.getByText('The shell ended at once, with code 3.').first().waitFor();
  await expect.poll(() => page.locator('.tab').count()).toBe(1);
});

test('nobody but the page gets a line on which one types into shells', async () => {
  const { page, context } = await withShell();
  const { host, port, origin } = new URL(page.url());
  const cookie = (await context.cookies()).map(({ name, value }) => `${name}=${value}`).join('; ');
  const upgrade = (headers: Record<string, string>) =>
    new Promise<number | undefined>((resolve) => {
      const handshake = { connection: 'Upgrade', upgrade: 'websocket', 'sec-websocket-version': '13' };
      const key = { 'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==' };
      const asked = request({ port, path: '/.line?ticket=x', headers: { host, ...handshake, ...key, ...headers } });
      asked.on('response', (response) => resolve(response.statusCode));
      asked.on('upgrade', () => resolve(101));
      asked.on('error', () => resolve(undefined));
      asked.end();
    });
  expect(await upgrade({ origin })).toBe(403);
  expect(await upgrade({ origin: 'http://example.org', cookie })).toBe(403);
  // The page's own secret alone is not enough either: a line is only for who was offered it.
  expect(await upgrade({ origin, cookie })).toBe(undefined);
});
