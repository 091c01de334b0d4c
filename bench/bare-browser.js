/** The same browser in a window of its own, with a page that says one word: what Tarvik's window cannot do without. */
import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { createServer } from 'node:http';
import { endsWithUs } from './ends-with-us.js';

const PAGE = `<!doctype html><body>ready<script>
  requestAnimationFrame(() => requestAnimationFrame(() => fetch('/painted')));
</script>`;

/**
 * @param {string} profile kept from one start to the next
 * @param {string} display
 * @returns how long it took until the page was painted (ms), its process, and `end`
 */
export async function openBareBrowser(profile, display) {
  mkdirSync(profile, { recursive: true });
  let hear;
  const painted = new Promise((resolve) => (hear = resolve));
  const server = createServer((request, response) => {
    if (request.url === '/painted') hear();
    response.setHeader('content-type', 'text/html');
    response.end(request.url === '/' ? PAGE : '');
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  const args = [
    `--app=http://127.0.0.1:${server.address().port}/`,
    `--user-data-dir=${profile}`,
    ...['--test-type', '--no-first-run', '--no-default-browser-check', '--password-store=basic'],
    '--remote-debugging-pipe',
    ...(process.getuid() === 0 ? ['--no-sandbox'] : []),
  ];
  const started = performance.now();
  const browser = spawn('/usr/bin/chromium', args, {
    env: { ...process.env, DISPLAY: display },
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  endsWithUs(browser);
  await painted;
  return {
    painted: performance.now() - started,
    pid: browser.pid,
    async end() {
      const ended = new Promise((resolve) => browser.once('exit', resolve));
      browser.stdio[3].write(`${JSON.stringify({ id: 1, method: 'Browser.close' })}\0`);
      await ended;
      server.close();
      server.closeAllConnections();
    },
  };
}
