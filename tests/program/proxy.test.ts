import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { EngineProcess } from '../../src/main/proxy/engine-process.ts';
import { curlOf } from '../../src/renderer/proxy/request-code.ts';
import type { FlowDetail, HeaderPair, ProxyRule } from '../../src/shared/proxy.ts';
import { startProgram } from './harness.ts';
import { OwnKeyring } from './own-keyring.ts';
import { descendantsOf } from './processes.ts';

/** A server that answers as it is told, and its address. */
async function serve(answer: http.RequestListener): Promise<string> {
  const server = http.createServer(answer).listen(0, '127.0.0.1');
  onTestFinished(() => void (server.closeAllConnections(), server.close()));
  await new Promise((resolve) => server.once('listening', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a request copied as cURL is the same one when a shell runs it', async () => {
  let heard: unknown;
  const base = await serve(async (request, response) => {
    heard = [request.method, request.url, request.headers['x-note'], await text(request)];
    response.end('ok');
  });
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-curl-'));
  const requests: [method: string, path: string, note: string, body: string | null][] = [
    ['GET', '/boats?a[]=1&b={x,y}&c=[1-3]', `it's "$HOME" \`id\``, null],
    ['POST', '/jobs', '', `{"who":"O'Brien",\n"file":"@/etc/passwd"}`],
    ['GET', '/search', 'x', '{"query":{}}'],
    ['POST', '/form', 'x', `--b\r\nContent-Disposition: form-data; name="it's"\r\n\r\n\\n!\r\n--b--\r\n`],
    ['POST', '/log', 'x', `\x1b[31mit's red\x1b[0m\x03\x7f1\t.`],
    ['HEAD', '/boats', 'x', null],
    ['DELETE', '/boats/1', 'x', null],
  ];
  // As it is when a terminal has pasted it.
  const pasted = (code: string) => code.replace(/\r\n?/g, '\n').replace(/[\0-\x08\x0b-\x1f\x7f]/g, '');
  const env = { ...process.env, no_proxy: '*' };
  const run = (detail: FlowDetail) =>
    promisify(execFile)('bash', ['-c', `${pasted(curlOf(detail))} --max-time 20`], { cwd: folder, env });
  for (const [method, path, note, body] of requests) {
    const headers: HeaderPair[] = [
      ['Host', 'elsewhere.example'],
      ['Content-Length', '99999'],
      ['Content-Encoding', 'gzip'],
      ['X-Note', note],
    ];
    const detail = { summary: { method, url: base + path }, request: { headers, text: body } } as FlowDetail;
    await run(detail);
    expect(heard).toEqual([method, path, note, body ?? '']);
  }

  // In a stranger's file an address may be an option, and the body what that reads.
  const request = { headers: [], text: `\n\nurl="${base}"\noutput="written"\n` };
  await expect(run({ summary: { method: 'POST', url: '-K/proc/self/cmdline' }, request } as never)).rejects.toThrow();
  expect(readdirSync(folder)).toEqual([]);
});

test('a request is found by a word of its answer, read, sent again and taken off the list', async () => {
  const base = await serve((request, response) => {
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ path: request.url, berth: request.url === '/boats/2' ? 'lighthouse' : 'pier' }));
  });
  const { page } = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'tarvik-project-')) });
  await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
  await page.locator('.proxy .start').click();
  await page.locator('[data-proxy-empty="waiting"]').waitFor();
  for (const id of [1, 2, 3]) {
    const request = { method: 'GET', url: `${base}/boats/${id}`, headers: [], body: null };
    expect(await page.evaluate((request) => tarvik.proxy.send(request), request)).toMatchObject({ ok: true });
  }
  const rows = page.locator('.flows .row');
  await expect.poll(() => rows.locator('.tone-ok').count()).toBe(3);

  await page.getByPlaceholder('Filter').fill('lighthouse');
  await expect.poll(() => rows.locator('.path-text').allTextContents()).toEqual(['/boats/2']);
  await page.getByPlaceholder('Filter').press('ArrowDown');
  await page.locator('.side .view-line', { hasText: '"berth": "lighthouse"' }).waitFor();
  const colours = () =>
    page.locator('.side .view-line span[class^="mtk"]').evaluateAll((words) => words.map(({ className }) => className));
  await expect.poll(async () => new Set(await colours()).size).toBeGreaterThan(2);
  await page.getByPlaceholder('Filter').press('Escape');
  await expect.poll(() => rows.count()).toBe(3);
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => rows.nth(2).getAttribute('aria-selected')).toBe('true');

  await rows.nth(1).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Send again' }).click();
  await expect.poll(() => rows.count()).toBe(4);
  await expect.poll(() => rows.nth(3).getAttribute('aria-selected')).toBe('true');
  await page.getByRole('listbox', { name: 'Requests' }).press('Delete');
  const paths = ['/boats/1', '/boats/2', '/boats/3'];
  await expect.poll(() => rows.locator('.path-text').allTextContents()).toEqual(paths);
  await page.getByRole('button', { name: 'Clear', exact: true }).click();
  await page.locator('[data-proxy-empty="waiting"]').waitFor();
  await page.keyboard.press('Control+z');
  await expect.poll(() => rows.locator('.path-text').allTextContents()).toEqual(paths);
  await rows.nth(1).click();
  await page.locator('.side .view-line', { hasText: '"berth": "lighthouse"' }).waitFor();

  await page.getByRole('button', { name: 'Stop' }).click();
  await expect.poll(() => page.evaluate(() => tarvik.proxy.status())).toMatchObject({ running: false });
});

test('the newest requests are in view, hold still for the pointer, and come back after another order', async () => {
  const base = await serve((_, response) => response.end('ok'));
  const { page } = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'tarvik-project-')) });
  const ask = (from: number, to: number) =>
    page.evaluate(
      async ([base, from, to]) => {
        await tarvik.proxy.start([]);
        for (let id = from; id <= to; id++) {
          await tarvik.proxy.send({ method: 'GET', url: `${base}/${id}`, headers: [], body: null });
        }
      },
      [base, from, to] as const,
    );
  await ask(101, 160);
  await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
  /** The first and the last row that can be seen. */
  const seen = () =>
    page.locator('.flows .rows').evaluate((list) => {
      const { left, top, bottom } = list.getBoundingClientRect();
      const at = (y: number) =>
        document
          .elementFromPoint(left + 20, y)
          ?.closest('.row')
          ?.querySelector('.path-text');
      return [at(top + 2)?.textContent, at(bottom - 2)?.textContent];
    });
  await expect.poll(async () => (await seen())[1]).toBe('/160');
  // A list that gets more room is scrolled back by that, and not by somebody.
  await page.locator('.flows .rows').evaluate(async (list) => {
    const drawn = () => new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
    for (const room of ['50px', '0px']) {
      list.parentElement!.style.paddingBottom = room;
      void list.scrollTop;
      await drawn();
      await drawn();
    }
  });

  const under = page.locator('.flows .rows').evaluate(async (list) => {
    const { left, bottom } = list.getBoundingClientRect();
    const row = () => document.elementFromPoint(left + 20, bottom - 40)?.closest('.row')?.id;
    const before = row();
    while (list.scrollHeight < 65 * 24) {
      list.dispatchEvent(new PointerEvent('pointermove', { bubbles: true }));
      await new Promise((next) => requestAnimationFrame(next));
    }
    return row() === before;
  });
  await ask(161, 165);
  expect(await under).toBe(true);
  await expect.poll(async () => (await seen())[1]).toBe('/165');

  const sort = page.getByRole('button', { name: 'Sort by path' });
  await sort.click();
  await expect.poll(async () => (await seen())[0]).toBe('/101');
  await sort.click();
  await expect.poll(async () => (await seen())[0]).toBe('/165');
  await sort.click();
  await expect.poll(async () => (await seen())[1]).toBe('/165');

  // What was found stays in sight among the others.
  await page.getByPlaceholder('Filter').fill('/110');
  await page.locator('.flows .row').click();
  await page.getByPlaceholder('Filter').fill('');
  await expect.poll(() => page.locator('.flows .row').count()).toBeGreaterThan(1);
  await expect.poll(async () => Number((await seen())[0]?.slice(1))).toBeLessThan(110);
  expect(Number((await seen())[1]?.slice(1))).toBeGreaterThan(110);
});

test('a stream is read while it comes, and a picture that is none byte by byte', async () => {
  const streams: http.ServerResponse[] = [];
  const base = await serve(({ url }, response) => {
    response.setHeader('content-type', url === '/picture' ? 'image/png' : 'text/event-stream');
    if (url === '/picture') return response.end('no picture');
    response.write('data: 1\n\n');
    streams.push(response);
  });
  const { page } = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'tarvik-project-')) });
  await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
  await page.locator('.proxy .start').click();
  await page.locator('[data-proxy-empty="waiting"]').waitFor();
  for (const path of ['stream', 'picture']) {
    const request = { method: 'GET', url: `${base}/${path}`, headers: [], body: null };
    await page.evaluate((request) => tarvik.proxy.send(request), request);
  }
  const lines = page.locator('.side .view-line');
  await page.locator('.flows .row', { hasText: '/stream' }).click();
  await lines.getByText('data: 1').waitFor();
  streams[0]!.write('data: 2\n\n');
  await lines.getByText('data: 2').waitFor();
  await page.locator('.flows .row', { hasText: '/picture' }).click();
  await lines.getByText('6e 6f 20').waitFor();
});

test('requests are saved and read beside the engine, or a sentence says why not', async () => {
  const script = resolve(import.meta.dirname, '../../out/main/proxy-host.js');
  const engine = new EngineProcess(
    script,
    () => 0,
    () => {},
  );
  onTestFinished(() => engine.stop());
  const { core } = engine;
  const entry = { started: 1, method: 'GET', version: 'HTTP/1.1', requestHeaders: [], status: 200 };
  const ids = await core.proxyImport(
    [
      { ...entry, url: 'http://a/text', responseBody: 'words' },
      { ...entry, url: 'http://a/bytes', responseBase64: 'AP8B/g==' },
      {
        ...entry,
        url: 'http://a/old',
        requestHeaders: [['Content-Encoding', 'gzip']],
        requestBase64: gzipSync('order').toString('base64'),
        responseHeaders: [['Content-Type', 'text/plain; charset=iso-8859-1']],
        responseBase64: Buffer.from('crème', 'latin1').toString('base64'),
      },
      // A connection that asked for nothing.
      { ...entry, url: '' },
    ],
    '',
  );
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-har-'));
  const file = join(folder, 'all.har');
  expect(await core.proxySaveHar(ids, file, '1')).toBe(3);
  expect(await core.proxyLoadHar(file, '')).toEqual({ found: 3, count: 3, cut: 0 });
  const bodies = (await core.proxyNext(1_000)).slice(-3).map(async ({ id }) => {
    const { request, response } = (await core.proxyDetail(id))!;
    return [request.broken ?? request.text, response!.text ?? response!.base64];
  });
  expect(await Promise.all(bodies)).toEqual([
    ['', 'words'],
    ['', 'AP8B/g=='],
    ['order', 'crème'],
  ]);
  await expect(core.proxySaveHar(ids, join(folder, 'nowhere/all.har'), '1')).rejects.toThrow(/ENOENT/);
  mkdirSync(join(folder, 'taken.har'));
  await expect(core.proxySaveHar(ids, join(folder, 'taken.har'), '1')).rejects.toThrow(/EISDIR|directory/);
  expect(readdirSync(folder)).toEqual(['all.har', 'taken.har']);
});

test("a phone's requests come here once its chip is pressed, and its HTTPS once the set-up is done", async () => {
  const tools = new FakeTools();
  tools.connect('R5CT10');
  const { page, profile } = await startProgram({
    folder: mkdtempSync(join(tmpdir(), 'tarvik-project-')),
    env: tools.env,
  });
  /** As an app on the phone, which reaches the proxy by the port that adb leads here. */
  const ask = async (...args: string[]) => {
    const port = /tcp:(\d+)\s*$/.exec(readFileSync(join(tools.folder, 'ports-R5CT10'), 'utf8'))![1];
    const env = { ...process.env, no_proxy: '', NO_PROXY: '' };
    const all = ['-s', '--max-time', '20', '-x', `http://127.0.0.1:${port}`, ...args];
    return (await promisify(execFile)('curl', all, { env }).catch(() => ({ stdout: '' }))).stdout;
  };
  await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
  const chip = page.locator('.chip', { hasText: 'Pixel 9' });
  await page.getByText('Pixel 9 will go through the proxy.').waitFor();
  await page.locator('.proxy .start').press('Enter');
  await page.getByText('Use your app on Pixel 9.').waitFor();
  // Another press must not drop the phone.
  await page.locator('[data-proxy-empty="waiting"]:focus').waitFor();
  const base = await serve((_, response) => response.end('ok'));
  expect(await ask(`${base}/plain`)).toBe('ok');
  await page.locator('.flows .row', { hasText: '/plain' }).waitFor();

  await chip.locator('.setup').click();
  const setup = page.getByRole('dialog', { name: 'Set up HTTPS' });
  await setup.getByText('Needs setup').waitFor();
  await setup.getByRole('button', { name: 'I installed it' }).click();
  await setup.getByText('Installed on Pixel 9.').waitFor();
  await page.keyboard.press('Escape');
  await setup.waitFor({ state: 'detached' });
  // The key closes the steps, and leads nowhere else.
  await chip.locator('.setup:focus').waitFor();
  const root = join(profile, 'proxy', 'tarvik-proxy.crt');
  // Nobody listens there: what the app asks is read all the same.
  await ask('--cacert', root, 'https://127.0.0.1:9/secret');
  await page.locator('.flows .row', { hasText: '/secret' }).waitFor();
  await expect.poll(() => chip.locator('.setup').getAttribute('title')).toBe('HTTPS is set up');

  await chip.locator('.device').click();
  await expect.poll(() => existsSync(join(tools.folder, 'ports-R5CT10'))).toBe(false);
  await expect.poll(() => chip.locator('.setup').count()).toBe(0);
});

test('two phones have their whole names, and what comes and goes beside them moves nothing below', async () => {
  const tools = new FakeTools();
  tools.write('devices/R5CT10', 'device 1 Pixel_9_Pro_XL - 1');
  tools.write('devices/R5CT11', 'device 1 Galaxy_S24_Ultra - 2');
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-project-'));
  const { page } = await startProgram({ folder, env: tools.env });
  const base = await serve((_, response) => response.end('ok'));
  const send = (path: string) =>
    page.evaluate((url) => tarvik.proxy.send({ method: 'GET', url, headers: [], body: null }), base + path);
  await page.locator('.stripe-button[title="Proxy (Beta)"]').click();
  /** Where the table begins, at widths with one row above it and with two. */
  const tops = async () => {
    const found: number[] = [];
    for (const width of [1280, 1000, 600]) {
      await page.setViewportSize({ width, height: 820 });
      await expect
        .poll(() =>
          page
            .locator('.chip .cut')
            .evaluateAll((names) => names.map(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)),
        )
        .toEqual([true, true]);
      const strip = await page.locator('.proxy .strip').boundingBox();
      found.push(strip!.y + strip!.height);
    }
    return found;
  };
  await page.locator('.chip').nth(1).waitFor();
  const quiet = await tops();
  expect(quiet[1]! - quiet[0]!).toBeGreaterThan(20);

  const rule = (url: string, action: ProxyRule['action']): ProxyRule => ({
    ...{ id: url, name: url, enabled: true, method: null, url, regex: false },
    action,
  });
  const rules = [
    rule('*/mock', { type: 'mock', status: 200, headers: [], body: '' }),
    rule('*/long*', { type: 'delay', ms: 1 }),
    rule('*/held', { type: 'breakpoint', request: true, response: false }),
  ];
  await page.evaluate(
    async ([folder, rules]) => {
      const phones = await tarvik.getRunningDevices();
      await tarvik.proxy.start(phones.map(({ id }) => id));
      await tarvik.at(folder).proxy.saveSettings({ decryptAll: true, hosts: [], rules });
    },
    [folder, rules] as const,
  );
  await send(`/long/${'and-on/'.repeat(30)}`);
  await send('/held');
  await page.getByText('1 held').waitFor();
  // The window may be in another project next, and the panel closed there.
  await page.getByRole('button', { name: 'Proxy (Beta): 1 request held' }).waitFor();
  expect(await tops()).toEqual(quiet);
  await page.setViewportSize({ width: 1000, height: 820 });
  const mark = page.locator('.flows .mark');
  expect(await mark.evaluate(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)).toBe(true);
});

test('a phone has its own proxy back after the next start, when the program was killed', async () => {
  const tools = new FakeTools();
  tools.connect('R5CT10');
  tools.write('proxy-R5CT10', 'office.example:3128\n');
  const setting = () => readFileSync(join(tools.folder, 'proxy-R5CT10'), 'utf8').trim();
  const first = await startProgram({ folder: mkdtempSync(join(tmpdir(), 'tarvik-project-')), env: tools.env });
  const status = await first.page.evaluate(async () => {
    const [phone] = await tarvik.getRunningDevices();
    return tarvik.proxy.start([phone!.id]);
  });
  expect(status.targets).toMatchObject([{ name: 'Pixel 9' }]);
  expect(setting()).toMatch(/^127\.0\.0\.1:\d+$/);
  // It hangs while it is looked after: its adb waits for ever.
  tools.write('silent-R5CT10', '');
  let adb = 0;
  await expect
    .poll(() => (adb = descendantsOf(first.process.pid!).find(({ command }) => command === 'sleep 600')?.pid ?? 0))
    .toBeGreaterThan(0);
  first.process.kill('SIGKILL');
  await expect.poll(() => isRunning(adb)).toBe(false);
  rmSync(join(tools.folder, 'silent-R5CT10'));
  await startProgram({ env: { ...tools.env, TARVIK_USER_DATA: first.profile } });
  await expect.poll(setting).toBe('office.example:3128');
  await expect.poll(() => existsSync(join(tools.folder, 'ports-R5CT10'))).toBe(false);
});

test('a phone trusts the proxy tomorrow too, also after a day without the keyring', async () => {
  const tools = new FakeTools();
  tools.connect('R5CT10');
  const keyring = await OwnKeyring.start();
  await keyring.open();
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-project-'));
  const program = await startProgram({ folder, env: { ...tools.env, ...keyring.env } });
  const trust = () =>
    program.page.evaluate(async () => {
      const [phone] = await tarvik.getRunningDevices();
      return (await tarvik.proxy.start([phone!.id])).targets[0]!.trust;
    });
  const nextDay = async () => {
    await program.quit();
    program.page = await program.open(await program.start());
    return trust();
  };
  expect(await trust()).toBe('manual');
  await program.page.evaluate(() => tarvik.proxy.confirmInstalled('android:R5CT10'));
  expect(await nextDay()).toBe('installed');
  await keyring.lock();
  expect(await nextDay()).toBe('manual');
  await keyring.open();
  expect(await nextDay()).toBe('installed');
});
