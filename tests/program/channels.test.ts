import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { startProgram } from './harness.ts';

test('only pages of the program reach its channels', async () => {
  const { page, context } = await startProgram();
  const address = `${new URL(page.url()).origin.replace('http', 'ws')}/.socket?page=/`;
  const tries = (from: typeof page) =>
    from.evaluate((address) => {
      const socket = new globalThis.WebSocket(address);
      return new Promise((resolve) => {
        socket.onopen = () => resolve('let in');
        socket.onerror = () => resolve('refused');
      });
    }, address);

  // Another program's page under our own name: the browser sends it the cookie as if it were ours.
  const other = createServer((_, response) => response.setHeader('content-type', 'text/html').end('<p>Hello</p>'));
  await new Promise<void>((resolve) => other.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void other.close());
  const foreign = await context.newPage();
  await foreign.goto(`http://other.tarvik.localhost:${(other.address() as AddressInfo).port}/`);
  expect(await tries(foreign)).toBe('refused');

  const cookie = (await context.cookies()).map(({ name, value }) => `${name}=${value}`).join('; ');
  const { host, port } = new URL(page.url());
  const refusal = await new Promise<string>((resolve, reject) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/.socket?page=/`, {
      origin: 'http://localhost',
      headers: { cookie, host },
    });
    socket.on('open', () => reject(new Error('It was let in.')));
    socket.on('unexpected-response', (_, response) => response.once('data', (body) => resolve(String(body))));
  });
  expect(refusal).toBe('Refused: not sent by a Tarvik page.');

  // The page that was there all the while still talks, and hears of a failure which request it was and why.
  const failure = await page.evaluate(() => (globalThis as any).tarvik.runTask(5).catch(String));
  expect(failure).toMatch(/^Error: Error invoking remote method 'task:run': \w*Error: \w/);
  expect(await tries(page)).toBe('let in');
});
