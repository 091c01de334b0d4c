import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { FakeTools } from '../../src/core/workspace/fake-tools.ts';
import { curlOf } from '../../src/renderer/proxy/request-code.ts';
import type { FlowDetail, HeaderPair } from '../../src/shared/proxy.ts';
import { startProgram } from './harness.ts';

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
    ['HEAD', '/boats', 'x', null],
    ['DELETE', '/boats/1', 'x', null],
  ];
  for (const [method, path, note, body] of requests) {
    const headers: HeaderPair[] = [
      ['Host', 'elsewhere.example'],
      ['Content-Length', '99999'],
      ['Content-Encoding', 'gzip'],
      ['X-Note', note],
    ];
    const detail = { summary: { method, url: base + path }, request: { headers, text: body } } as FlowDetail;
    const env = { ...process.env, no_proxy: '*' };
    await promisify(execFile)('sh', ['-c', `${curlOf(detail)} --max-time 20`], { cwd: folder, env });
    expect(heard).toEqual([method, path, note, body ?? '']);
  }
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
  await rows.click();
  await page.locator('.side .view-line', { hasText: '"berth": "lighthouse"' }).waitFor();
  await page.getByPlaceholder('Filter').press('Escape');
  await expect.poll(() => rows.count()).toBe(3);
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => rows.nth(2).getAttribute('aria-selected')).toBe('true');

  await rows.nth(1).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Send again' }).click();
  await expect.poll(() => rows.count()).toBe(4);
  await expect.poll(() => rows.nth(3).getAttribute('aria-selected')).toBe('true');
  await page.getByRole('listbox', { name: 'Requests' }).press('Delete');
  await expect.poll(() => rows.locator('.path-text').allTextContents()).toEqual(['/boats/1', '/boats/2', '/boats/3']);

  await page.getByRole('button', { name: 'Stop' }).click();
  await expect.poll(() => page.evaluate(() => tarvik.proxy.status())).toMatchObject({ running: false });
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
  await page.locator('.proxy .start').click();
  await page.getByText('Use your app on Pixel 9.').waitFor();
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
  const root = join(profile, 'proxy', 'tarvik-proxy.crt');
  // Nobody listens there: what the app asks is read all the same.
  await ask('--cacert', root, 'https://127.0.0.1:9/secret');
  await page.locator('.flows .row', { hasText: '/secret' }).waitFor();
  await expect.poll(() => chip.locator('.setup').getAttribute('title')).toBe('HTTPS is set up');

  await chip.locator('.device').click();
  await expect.poll(() => existsSync(join(tools.folder, 'ports-R5CT10'))).toBe(false);
  await expect.poll(() => chip.locator('.setup').count()).toBe(0);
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
  first.process.kill('SIGKILL');
  await startProgram({ env: { ...tools.env, TARVIK_USER_DATA: first.profile } });
  await expect.poll(setting).toBe('office.example:3128');
  await expect.poll(() => existsSync(join(tools.folder, 'ports-R5CT10'))).toBe(false);
});
