/** What an agent waits for: the relay's start, an answer through it, and a picture of a phone's screen. */
import { spawn } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { createInterface } from 'node:readline';
import sharp from 'sharp';
import { percentile, report, timed } from './figures.js';
import { loadedAll, loopDelay, openProgram, WATCH_LOOP } from './program.js';

const STARTS = 15;
const PINGS = 500;
const PICTURES = 9;

/** An agent's side of a relay; `ask` answers what came back for one request. */
function startRelay(socket, cwd) {
  const relay = spawn(process.execPath, [resolve('out/relay/tarvik-mcp.cjs'), '--socket', socket], { cwd });
  const waiting = new Map();
  createInterface({ input: relay.stdout }).on('line', (line) => {
    const answer = JSON.parse(line);
    waiting.get(answer.id)(answer.result);
    waiting.delete(answer.id);
  });
  let id = 0;
  const ask = (method, params = {}) =>
    new Promise((answered) => {
      waiting.set(++id, answered);
      relay.stdin.write(JSON.stringify({ jsonrpc: '2.0', id, method, params }) + '\n');
    });
  return { ask, pid: relay.pid, end: () => relay.stdin.end() };
}

const memory = (pid) => Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))[1]) / 1_024;

/** Beside it an empty script, which the start of Node.js makes nearly as slow. */
async function start(what, socket, cwd) {
  const relays = [];
  const plain = [];
  const sizes = [];
  for (let at = 0; at < STARTS; at++) {
    let relay;
    relays.push(
      await timed(() => {
        relay = startRelay(socket, cwd);
        return relay.ask('initialize');
      }),
    );
    sizes.push(memory(relay.pid));
    relay.end();
    plain.push(await timed(() => new Promise((ended) => spawn(process.execPath, ['-e', '0']).on('exit', ended))));
  }
  report(`the relay's first answer, ${what}`, percentile(relays, 0.5), 'ms', {
    tool: 'an empty script',
    value: percentile(plain, 0.5),
  });
  report(`its memory, ${what}`, Math.max(...sizes), 'MB');
}

const folder = mkdtempSync(join(tmpdir(), 'tarvik-tools-'));
const adb = join(folder, 'sdk/platform-tools/adb');
mkdirSync(join(adb, '..'), { recursive: true });
writeFileSync(
  adb,
  `#!/bin/sh
case "$*" in
  'devices -l') printf 'List of devices attached\\nR5 device product:x model:Phone device:x transport_id:1\\n' ;;
  *sys.boot_completed) echo 1 ;;
  *screencap*) cat '${folder}/screen.png' ;;
esac
`,
);
chmodSync(adb, 0o755);
// Most of a screen packs well; a photograph fills a quarter of it.
const noise = { type: 'gaussian', mean: 128, sigma: 8 };
const photograph = sharp({ create: { width: 1_440, height: 780, channels: 3, noise, background: 'navy' } });
const screen = photograph.extend({ bottom: 2_340, background: 'navy' }).png();
writeFileSync(join(folder, 'screen.png'), await screen.toBuffer());
const app = join(folder, 'app');
mkdirSync(join(app, 'app'), { recursive: true });
writeFileSync(join(app, 'settings.gradle'), "include ':app'");
writeFileSync(
  join(app, 'app/build.gradle'),
  "plugins { id 'com.android.application' }\nandroid { namespace 'dev.harbor' }",
);

await start('Tarvik closed', join(folder, 'none.sock'), app);

process.env.ANDROID_HOME = join(folder, 'sdk');
const { page, pid, root, end } = await openProgram({ folder: app, preload: WATCH_LOOP });
await page.locator('.run-group').getByRole('button', { name: 'Run debug on Phone' }).waitFor();
await loadedAll(page);
const socket = join(root, 'profile/mcp.sock');
await start('Tarvik open', socket, app);

const agent = startRelay(socket, app);
const pings = [];
for (let at = 0; at < PINGS; at++) pings.push(await timed(() => agent.ask('ping')));
report('a ping through relay and socket, 95th percentile', percentile(pings, 0.95), 'ms');

await loopDelay(pid);
const pictures = [];
for (let at = 0; at < PICTURES; at++) {
  pictures.push(
    await timed(async () => {
      const { content } = await agent.ask('tools/call', { name: 'screenshot' });
      if (content[1]?.type !== 'image') throw new Error(content[0].text);
    }),
  );
}
report('a screenshot of 1440 x 3120', percentile(pictures, 0.5), 'ms');
report('the main process late meanwhile, at most', (await loopDelay(pid)).max, 'ms');
agent.end();
await end();
rmSync(folder, { recursive: true, force: true });
