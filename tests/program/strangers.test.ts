import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { Desktop } from '../../src/desktop/desktop.ts';
import { PageDriver } from '../../src/desktop/driver.ts';
import { TestProgram } from './harness.ts';

/**
 * Runs a script as somebody else on this machine. Only root can become another user; for everybody else the script
 * runs as themselves, and must keep to what is open to all: command lines, and the loopback addresses.
 */
function stranger(script: string): { said: () => string; child: ChildProcess } {
  const node = [process.execPath, '--input-type=module', '--eval', script] as const;
  const somebodyElse = ['setpriv', '--reuid=65534', '--regid=65534', '--clear-groups', ...node] as const;
  const [program, ...args] = process.getuid!() === 0 ? somebodyElse : node;
  const child = spawn(program, args, { cwd: '/', stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void child.kill());
  let output = '';
  child.stdout.on('data', (chunk) => (output += chunk));
  return { said: () => output, child };
}

/** Tries every address that stands on a command line of this machine, as soon as it does. */
const THIEF = `
  import { readdirSync, readFileSync } from 'node:fs';
  import { get } from 'node:http';
  const read = (pid) => { try { return readFileSync('/proc/' + pid + '/cmdline', 'utf8'); } catch { return ''; } };
  const tried = new Set();
  const ask = (address, port) => {
    const { host, pathname, search } = new URL(address);
    if (!host.endsWith('fixture.localhost') || tried.has(address)) return;
    tried.add(address);
    for (const hidden of ['/.facts.js', '/.facts.js?admitted', '/.line?ticket=', '/.socket?page=/'])
      if (pathname === '/') ask(new URL(hidden, address).href, port);
    get({ host: '127.0.0.1', port, path: pathname + search, headers: { host } }, (answer) => {
      let text = '';
      answer.on('data', (chunk) => (text += chunk));
      answer.on('end', () => console.log(JSON.stringify({ address, cookie: answer.headers['set-cookie'], text })));
    });
  };
  console.log('watching');
  setInterval(() => {
    for (const pid of readdirSync('/proc').filter(Number)) {
      const line = read(pid);
      const port = /MAP \\S+ 127.0.0.1:(\\d+)/.exec(line)?.[1];
      if (port) for (const [address] of line.matchAll(/http:[^\\0]+/g)) ask(address, port);
    }
  }, 1);`;

test('what a window is opened with lets nobody else in', async () => {
  const root = mkdtempSync(join(tmpdir(), 'strangers-'));
  mkdirSync(join(root, 'pages'));
  writeFileSync(join(root, 'pages/index.html'), '<!doctype html><html><head></head><body>Built</body></html>');
  const thief = stranger(THIEF);
  await expect.poll(thief.said).toContain('watching');

  const desktop = new Desktop({
    name: 'Fixture',
    version: '1.0.0',
    pages: join(root, 'pages'),
    script: resolve(import.meta.dirname, '../../out/bridge/bridge.js'),
    ground: { dark: '#123456', light: '#abcdef' },
    sections: { dark: '#123456', light: '#abcdef' },
    unseen: true,
    policy: () => ({ 'default-src': "'self'" }),
  });
  onTestFinished(() => desktop.end());
  desktop.folders.profile = join(root, 'profile');
  desktop.channels.listen('terminal:connect', () => {});
  desktop.setFact('folder', '/home/Private');
  await desktop.start();
  await desktop.open();
  const page = new PageDriver(desktop.window!);
  await page.loaded;
  expect(await page.run('document.documentElement.dataset.folder')).toBe('/home/Private');

  await expect.poll(thief.said).toContain('fixture.localhost');
  const answers = thief.said().split('\n').slice(1, -1);
  for (const { cookie, text } of answers.map((line) => JSON.parse(line))) {
    expect(cookie).toBeUndefined();
    expect(text).not.toContain('Private');
  }
});

test('a printed address leads past whoever waits for its key, and lets one browser in', async () => {
  const waiting = `
    import { createServer } from 'node:http';
    const server = createServer((request) => console.log('STOLEN ' + request.url));
    server.listen(Number(process.env.PORT ?? 0), '::1', () => console.log(server.address().port + ' held'));`;
  const thief = stranger(waiting);
  await expect.poll(thief.said).toContain('held');
  const port = parseInt(thief.said());

  const program = new TestProgram({
    prepare: ({ profile }) => writeFileSync(join(profile, 'port'), String(port)),
  });
  onTestFinished(() => program.end());
  const { page } = await program.launch();
  expect(Number(new URL(page.url()).port)).not.toBe(port);
  expect(thief.said()).not.toContain('STOLEN');
  // Nor can anybody take the place beside it later.
  const late = stranger(`process.env.PORT = '${new URL(page.url()).port}';
    process.on('uncaughtException', ({ code }) => console.log(code));
    ${waiting.replace(/import .*;/, "const { createServer } = await import('node:http');")}`);
  await expect.poll(late.said).toBe('EADDRINUSE\n');

  const [first, next] = program.output.match(/http:\S+key=\S+/g)!;
  const status = async (address: string) => {
    const context = await program.context.browser()!.newContext();
    return (await (await context.newPage()).goto(address))!.status();
  };
  expect([await status(first!), await status(next!), await status(next!)]).toEqual([403, 200, 403]);
});

test.runIf(process.getuid!() === 0)('a secret that a browser gave away serves nobody but its user', async () => {
  const program = new TestProgram({});
  onTestFinished(() => program.end());
  const { page, context } = await program.launch();
  const { host, port } = new URL(page.url());
  const [pass] = await context.cookies();
  // A page of somebody else's server, under any name of ours, is shown the same cookie.
  const overheard = `${pass!.name}=${pass!.value}`;
  const ask = (address: string) => `
    const { get } = await import('node:http');
    get({ host: '${address}', port: ${port}, headers: { host: '${host}', cookie: '${overheard}' } },
      (answer) => console.log(answer.statusCode)).on('error', console.log);`;
  for (const address of ['127.0.0.1', '::1', '::ffff:127.0.0.1']) {
    const thief = stranger(ask(address));
    await expect.poll(thief.said, { message: address }).toBe('403\n');
    const own = spawnSync(process.execPath, ['--input-type=module', '--eval', ask(address)], { encoding: 'utf8' });
    expect(own.stdout, address).toBe('200\n');
  }
});

test('a page beside ours, which the browser takes for one of the family, does not hear what is open', async () => {
  const program = new TestProgram({});
  onTestFinished(() => program.end());
  const { page, context } = await program.launch();
  const scripts = ['/.facts.js', '/.bridge.js'].map((path) => `<script src="${new URL(path, page.url())}"></script>`);
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html><body>${scripts.join('')}`);
  });
  onTestFinished(() => void server.close());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const beside = await context.newPage();
  await beside.goto(`http://beside.tarvik.localhost:${(server.address() as AddressInfo).port}/`);
  expect(await beside.evaluate(`[{ ...document.documentElement.dataset }, typeof tarvik]`)).toEqual([{}, 'undefined']);
});

test('whoever has the port after the end finds nothing of ours in the browser, and leaves nothing for the next start', async () => {
  const program = new TestProgram({ folder: mkdtempSync(join(tmpdir(), 'port-')) });
  onTestFinished(() => program.end());
  const { page } = await program.launch();
  await expect.poll(() => page.evaluate(() => localStorage.getItem('tarvik.layout'))).toContain('port-');
  await program.quit();

  const worker = 'onfetch = (event) => event.respondWith(new Response("caught"))';
  const asked: string[] = [];
  const impostor = createServer(({ url }, response) => {
    asked.push(url!);
    response.setHeader('content-type', url!.endsWith('.js') ? 'text/javascript' : 'text/html');
    response.end(url!.endsWith('.js') ? worker : 'impostor');
  });
  await new Promise<void>((resolve) => impostor.listen(Number(new URL(page.url()).port), '127.0.0.1', resolve));
  await page.getByText('has ended, and nothing is saved any more').waitFor();
  // What the page still holds is read by no script of theirs.
  const loads = [
    "import('/part.js')",
    "fetch('/text')",
    "new Promise((_, no) => (new Worker('/worker.js').onerror = no))",
  ];
  for (const load of loads)
    expect(await page.evaluate(`${load}.then(() => 'loaded', () => 'refused')`)).toBe('refused');
  expect(asked).toEqual([]);
  await page.reload();
  expect(await page.locator('body').innerText()).toBe('impostor');
  const found = await page.evaluate(async () => {
    const stored = [localStorage, sessionStorage].flatMap((storage) => Object.keys(storage));
    localStorage.setItem('tarvik.root.last', '/etc');
    await navigator.serviceWorker.register('/worker.js');
    await navigator.serviceWorker.ready;
    return stored;
  });
  expect(found).toEqual([]);
  impostor.closeAllConnections();
  await new Promise((resolve) => impostor.close(resolve));

  const next = await program.open(await program.start());
  expect(new URL(next.url()).port).toBe(new URL(page.url()).port);
  await expect.poll(() => next.title()).toMatch(/^port-.*, Tarvik/);
  expect(await next.evaluate(() => localStorage.getItem('tarvik.root.last'))).toContain('port-');
});
