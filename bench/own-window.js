/**
 * The built program in its own window, on a screen of its own. The page is asked over one bare connection: a test's
 * browser driver would have every message of the page copied to it, which takes longer than what is measured.
 */
import { spawn } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { endsWithUs } from './ends-with-us.js';

// Else it begins anew whenever all its programs have ended, and refuses the next one meanwhile.
const screen = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1400x900x24'], {
  stdio: ['ignore', 'pipe', 'ignore'],
});
endsWithUs(screen);
const display = new Promise((resolve) => screen.stdout.once('data', (text) => resolve(`:${String(text).trim()}`)));

/**
 * @param {string} root the program's home, kept from one start to the next
 * @param {{ folder?: string, shell?: string }} [options] a folder to open, and what runs in terminals
 * @returns when it was started, its process, its display, `ask`, which runs a function in the page, and `end`
 */
export async function openOwnWindow(root, { folder, shell = '/bin/sh' } = {}) {
  const [programs, profile] = [join(root, 'bin'), join(root, 'profile')];
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, 'chromium'), '#!/bin/sh\nexec /usr/bin/chromium --remote-debugging-port=0 "$@"\n');
  chmodSync(join(programs, 'chromium'), 0o755);
  const ports = join(profile, 'browser', 'DevToolsActivePort');
  rmSync(ports, { force: true });
  const env = { ...process.env, DISPLAY: await display, HOME: root, SHELL: shell, TARVIK_USER_DATA: profile };

  const started = Date.now();
  const program = spawn(process.execPath, ['out/main/main.js', ...(folder ? [folder] : [])], {
    env: { ...env, PATH: `${programs}:${env.PATH}` },
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  endsWithUs(program);
  while (!existsSync(ports) || !readFileSync(ports, 'utf8').includes('\n')) await sleep(10);
  const port = readFileSync(ports, 'utf8').split('\n')[0];
  const findPage = async () => {
    const targets = await (await fetch(`http://127.0.0.1:${port}/json`)).json();
    return targets.find(({ type, url }) => type === 'page' && url.startsWith('http'));
  };
  let target;
  while (!(target = await findPage())) await sleep(10);
  const socket = new WebSocket(target.webSocketDebuggerUrl, { maxPayload: 2 ** 30 });
  await new Promise((resolve) => socket.once('open', resolve));
  const waiting = new Map();
  socket.on('message', (data) => {
    const { id, result } = JSON.parse(data);
    waiting.get(id)?.(result);
  });
  let lastId = 0;
  async function ask(job, ...args) {
    const id = ++lastId;
    const expression = `(${job})(...${JSON.stringify(args)})`;
    const params = { expression, awaitPromise: true, returnByValue: true };
    socket.send(JSON.stringify({ id, method: 'Runtime.evaluate', params }));
    const { result, exceptionDetails } = (await new Promise((resolve) => waiting.set(id, resolve))) ?? {};
    if (!result) throw new Error('The page went elsewhere.');
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }
  while (!(await ask(() => 'tarvik' in globalThis).catch(() => false))) await sleep(10);
  return {
    started,
    program,
    display: env.DISPLAY,
    ask,
    async end() {
      socket.close();
      const ended = new Promise((resolve) => program.once('exit', resolve));
      program.kill('SIGTERM');
      await ended;
    },
  };
}

/** The next window begins with that file in front. */
export async function leaveOpen(root, folder, path) {
  const { ask, end } = await openOwnWindow(root);
  await ask(
    (folder, path) => {
      const tree = { type: 'group', id: 'pane', items: [{ kind: 'file', id: path }], activeId: path };
      localStorage.setItem('tarvik.root.last', folder);
      localStorage.setItem('tarvik.layout', JSON.stringify({ sections: { [folder]: { tree, at: 1 } } }));
    },
    folder,
    path,
  );
  // The page would store its own layout when it is left: it goes at once.
  await end();
}
