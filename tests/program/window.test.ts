import { execFileSync, spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import pty from '@lydell/node-pty';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import type { TarvikBridge } from '../../src/shared/channels.ts';
import { startProgram } from './harness.ts';
import { descendantsOf } from './processes.ts';

declare const tarvik: TarvikBridge;

/** Asks the program's server as any program of this machine can. */
function ask(port: number, path: string, headers: Record<string, string>): Promise<number> {
  return new Promise((resolve, reject) => {
    const asked = request({ host: '127.0.0.1', port, path, headers }, (answer) => {
      answer.resume();
      resolve(answer.statusCode!);
    });
    asked.on('error', reject).end();
  });
}

const connect = (port: number, headers: Record<string, string | undefined>) =>
  new Promise<string>((resolve) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/.socket?page=/other`, { headers });
    socket.on('open', () => {
      socket.close();
      resolve('open');
    });
    socket.on('error', (error) => resolve(error.message));
  });

test('nobody gets in without the secret, from another origin or under another name', async () => {
  const { page, context, output } = await startProgram();
  const { host, port: text } = new URL(page.url());
  const port = Number(text);
  const [secret] = await context.cookies(page.url());
  const cookie = `${secret!.name}=${secret!.value}`;
  expect(secret).toMatchObject({ httpOnly: true, sameSite: 'Strict' });
  expect(await page.content()).not.toContain(secret!.value);
  expect(page.url()).not.toContain('key');

  expect(await ask(port, '/', { host, cookie })).toBe(200);
  expect(await ask(port, '/', { host })).toBe(403);
  expect(await ask(port, '/?key=guess', { host })).toBe(403);
  expect(await ask(port, '/', { host, cookie: `${secret!.name}=${'é'.repeat(43)}` })).toBe(403);
  expect(await ask(port, '/', { host: `evil.example:${port}`, cookie })).toBe(403);
  expect(await ask(port, '/%2e%2e%2f%2e%2e%2fpackage.json', { host, cookie })).toBe(403);
  expect(await ask(port, '/gone.js', { host, cookie })).toBe(404);

  const origin = `http://${host}`;
  expect(await connect(port, { host, origin, cookie })).toBe('open');
  const refusals = [
    { host, origin },
    { host, cookie },
    { host, cookie, origin: `http://media.${host.slice(3)}` },
  ];
  for (const headers of refusals) expect(await connect(port, headers)).toContain('403');
  expect(output).not.toContain(secret!.value);
});

test('the address opened again takes the window over, and back', async () => {
  const program = await startProgram();
  const { page } = program;
  const second = await program.open(program.address!);
  await page.getByText('open in another window').waitFor();
  await second.evaluate(() => tarvik.about());

  await page.getByRole('button', { name: 'Use it here' }).click();
  await second.getByText('open in another window').waitFor();
  await page.evaluate(() => tarvik.about());
});

test('quitting leaves no process, and the next start finds what the page stored', async () => {
  const program = await startProgram();
  const { page } = program;
  await page.evaluate(async () => {
    localStorage.setItem('kept', 'yes');
    await tarvik.terminal.create('/');
    // What the page still has to save is part of its end.
    addEventListener('leave', (event) =>
      (event as CustomEvent).detail.waitUntil(
        new Promise((resolve) => setTimeout(resolve, 300)).then(() => tarvik.setFavourite('/', true)),
      ),
    );
  });
  const started = descendantsOf(program.process.pid!);
  expect(started.length).toBeGreaterThan(0);
  // Whoever ends all of their "node" keeps their window and shells.
  const pids = [program.process.pid!, ...started.map(({ pid }) => pid)].join();
  expect(execFileSync('ps', ['-o', 'comm=', '-p', pids], { encoding: 'utf8' })).not.toMatch(/^node/m);
  const old = /http:\S+/.exec(program.output)![0];
  expect(await program.quit()).toBe(0);
  // A shell hears of it when its terminal has gone.
  await expect.poll(() => started.filter(({ pid }) => isRunning(pid))).toEqual([]);
  await page.getByText('has ended').waitFor();

  program.output = '';
  const address = await program.start();
  expect(new URL(address).port).toBe(new URL(old).port);
  expect((await page.goto(old))!.status()).toBe(403);
  await page.goto(address);
  expect(await page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
  expect(await page.evaluate(() => tarvik.getFavouriteFolders())).toEqual(['/']);
});

test('a text that cannot be saved outlives a request to quit, until the person has decided or insists', async () => {
  const program = await startProgram();
  const refuse = (page: Page) =>
    page.evaluate(() => {
      addEventListener('leave', (event) =>
        (event as CustomEvent).detail.waitUntil(Promise.resolve('given' in globalThis)),
      );
    });
  const ended = () => new Promise((resolve) => program.process.once('exit', resolve));
  const ask = async (page: Page) => {
    await refuse(page);
    program.process.kill('SIGINT');
    await expect.poll(() => program.output).toContain('Not everything could be saved');
    await page.evaluate(() => tarvik.about());
  };
  await ask(program.page);
  await program.page.evaluate(() => {
    Object.assign(globalThis, { given: true });
    tarvik.window.close();
  });
  expect(await ended()).toBe(0);

  const page = await program.open(await program.start());
  await ask(page);
  // Two at once are one: a terminal tells everybody in it.
  const next = () => new Promise((resolve) => setTimeout(resolve, 600));
  await next();
  // Whoever has answered and works on is asked again. The program has heard it once it answers what came after.
  await page.evaluate(() => {
    tarvik.window.stay();
    return tarvik.about();
  });
  program.output = '';
  await ask(page);
  await next();
  program.process.kill('SIGTERM');
  expect(await ended()).toBe(0);
});

test('the terminal that started the program may close', async () => {
  const root = mkdtempSync(join(tmpdir(), 'closed-terminal-'));
  const main = resolve(import.meta.dirname, '../../out/main/main.js');
  // The shell stays, to tell how the program ended.
  const script = `trap : HUP; "${process.execPath}" "${main}"; echo $? > status`;
  const own = { HOME: root, TARVIK_USER_DATA: root, SHELL: '/bin/sh', DISPLAY: '', WAYLAND_DISPLAY: '' };
  const env = { ...process.env, ...own };
  const terminal = pty.spawn('/bin/sh', ['-c', script], { cwd: root, env });
  let output = '';
  terminal.onData((text) => (output += text));
  await expect.poll(() => output).toMatch(/key=/);
  const program = descendantsOf(terminal.pid).find(({ command }) => command.includes(main))!;
  (terminal as unknown as { destroy(): void }).destroy();
  await expect.poll(() => readlinkSync(`/proc/${program.pid}/fd/0`)).toContain('deleted');
  process.kill(program.pid, 'SIGHUP');
  await expect.poll(() => existsSync(join(root, 'status')) && readFileSync(join(root, 'status'), 'utf8')).toBe('0\n');
});

test('while the login shell keeps everybody waiting, a page can be reloaded and the program ended', async () => {
  const program = await startProgram({
    folder: import.meta.dirname,
    prepare({ home }) {
      // Says nothing until it may.
      const wait = 'until [ -e "$HOME/go" ]; do sleep 0.1; done';
      writeFileSync(join(home, 'shell'), `#!/bin/sh\n${wait}\nexec /bin/sh "$@"\n`, { mode: 0o755 });
    },
    env: { SHELL: './home/shell' },
  });
  const { page, home } = program;
  await page.reload();
  writeFileSync(join(home, 'go'), '');
  await expect.poll(() => page.title()).toMatch(/, Tarvik$/);
  await program.quit();

  rmSync(join(home, 'go'));
  const address = await program.start();
  const started = () => descendantsOf(program.process.pid!);
  await expect
    .poll(() =>
      started()
        .map(({ command }) => command)
        .join(),
    )
    .toContain('home/shell');
  await page.goto(address);
  const left = started();
  expect(await program.quit()).toBe(0);
  await expect.poll(() => left.filter(({ pid }) => isRunning(pid))).toEqual([]);
});

/** Ten seconds of silence. */
function sound(): Buffer {
  const [rate, seconds] = [8000, 10];
  const head = Buffer.alloc(44);
  head.write('RIFF');
  head.writeUInt32LE(36 + rate * seconds, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write('data', 36);
  head.writeUInt32LE(rate * seconds, 40);
  return Buffer.concat([head, Buffer.alloc(rate * seconds, 128)]);
}

test('a sound plays, and from where one likes', async () => {
  const { page, home } = await startProgram({
    prepare({ home }) {
      mkdirSync(join(home, 'sounds'));
      writeFileSync(join(home, 'sounds/silence.wav'), sound());
    },
  });
  const heard = await page.evaluate(
    async (folder) => {
      await tarvik.openFolder(folder);
      const { url } = (await tarvik.readFile(`${folder}/silence.wav`)).media as unknown as { url: string };
      const player = new Audio(url);
      player.muted = true;
      const next = (event: string) => new Promise((resolve) => player.addEventListener(event, resolve, { once: true }));
      await next('loadedmetadata');
      player.currentTime = 8;
      await next('seeked');
      const from = player.currentTime;
      await player.play();
      await next('timeupdate');
      return [player.duration, from, player.currentTime >= from];
    },
    join(home, 'sounds'),
  );
  expect(heard).toEqual([10, 8, true]);
});

test('pictures of the open folder, as they are and as they were', async () => {
  const dot = (colour: string) => `<svg xmlns="http://www.w3.org/2000/svg" width="${colour.length}" height="1"/>`;
  const { page, home } = await startProgram({
    prepare({ home }) {
      const folder = join(home, 'pictures');
      mkdirSync(folder);
      const git = (...args: string[]) =>
        execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder });
      writeFileSync(join(folder, 'dot.svg'), dot('red'));
      git('init', '-q');
      git('add', '.');
      git('commit', '-qm', 'A dot');
      writeFileSync(join(folder, 'dot.svg'), dot('green'));
    },
  });
  const widths = await page.evaluate(
    async (folder) => {
      await tarvik.openFolder(folder);
      const { url } = (await tarvik.readFile(`${folder}/dot.svg`)).media as unknown as { url: string };
      const widthOf = async (address: string) => {
        const picture = new Image();
        picture.src = address;
        await picture.decode().catch(() => {});
        return picture.naturalWidth;
      };
      return Promise.all([url, `${url}?rev=HEAD&v=2`, url.replace('pictures/dot.svg', 'other.svg')].map(widthOf));
    },
    join(home, 'pictures'),
  );
  expect(widths).toEqual([5, 3, 0]);
});

test('the start script works through a link from elsewhere, and without what it cannot install', async () => {
  const root = mkdtempSync(join(tmpdir(), 'linked-'));
  const bin = join(root, 'bin');
  mkdirSync(bin);
  const names = (folder: string) => (existsSync(folder) ? readdirSync(folder) : []);
  for (const folder of process.env.PATH!.split(':'))
    for (const name of names(folder))
      if (!/^(?:xclip|sudo|apt-get)$/.test(name) && !existsSync(join(bin, name)))
        symlinkSync(join(folder, name), join(bin, name));
  const link = join(root, 'tarvik');
  symlinkSync(resolve(import.meta.dirname, '../../start'), link);

  const own = { HOME: root, TARVIK_USER_DATA: root, SHELL: '/bin/sh', DISPLAY: '', WAYLAND_DISPLAY: '', PATH: bin };
  const program = spawn(link, [], { cwd: root, env: { ...process.env, ...own } });
  const ended = new Promise((resolve) => program.on('exit', resolve));
  let output = '';
  for (const stream of [program.stdout, program.stderr]) stream.on('data', (text) => (output += text));
  await expect.poll(() => output).toMatch(/^Tarvik starts without xclip\..*\n[^]*key=/m);
  program.kill('SIGTERM');
  expect(await ended).toBe(0);
  rmSync(resolve(import.meta.dirname, '../../out/.without'));
});
