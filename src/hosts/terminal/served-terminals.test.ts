import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Worker } from 'node:worker_threads';
import { Terminal } from '@xterm/headless';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { FromTerminalHost, ToTerminalHost } from '../../shared/terminals.ts';
import type { Line } from '../../shared/wire.ts';
import { MirrorPool } from './mirror-pool.ts';
import type { HostToMain } from './protocol.ts';
import { ServedTerminals } from './served-terminals.ts';

const outDir = resolve(`out/tests/mirror-${process.pid}`);
const workers: Worker[] = [];
process.on('worker', (worker) => workers.push(worker));

beforeAll(async () => {
  const { node } = await import(pathToFileURL(resolve('scripts/targets.js')).href);
  await node(outDir, 'es', { 'screen-mirror': 'src/hosts/terminal/screen-mirror.ts' });
});
afterAll(() => rmSync(outDir, { recursive: true }));

let folder = '';
let host: ServedTerminals;
let told: HostToMain[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvik-host-'));
  vi.stubEnv('SHELL', '/bin/sh');
  vi.stubEnv('HOME', folder);
  // Shells of the last test may still report their end to the host that had them.
  const heard: HostToMain[] = [];
  told = heard;
  workers.length = 0;
  const pool = new MirrorPool(pathToFileURL(join(outDir, 'screen-mirror.js')), 2);
  host = new ServedTerminals((message) => heard.push(message), 1, pool.make);
});
afterEach(async () => {
  await host.dispose();
  await Promise.all(workers.map((worker) => worker.terminate()));
  vi.unstubAllEnvs();
});

/** What a page does with the line, on terminals without a screen. */
class Page {
  heard: FromTerminalHost[] = [];
  terminals = new Map<string, Terminal>();
  /** Whether it tells the host what it has dealt with. */
  confirms = true;
  /** Whether somebody reads in its terminals. */
  reading = false;
  /** How much came that was not confirmed, at most. */
  mostAhead = 0;
  #ahead = 0;
  #line: Line = {
    post: (message) => this.#hear(message as FromTerminalHost),
    receive: null,
    closed: null,
    close: () => this.#line.closed?.(),
  };

  constructor() {
    host.connect(this.#line);
  }

  say(message: ToTerminalHost): void {
    this.#line.receive?.(message);
  }

  close(): void {
    this.#line.close();
  }

  attach(id: string): void {
    const terminal = new Terminal({ cols: 80, rows: 24, scrollback: 5000, allowProposedApi: true });
    terminal.onData((data) => this.say({ kind: 'write', id, data }));
    this.terminals.set(id, terminal);
    this.say({ kind: 'attach', id });
  }

  detach(id: string): void {
    this.terminals.get(id)?.dispose();
    this.terminals.delete(id);
    this.say({ kind: 'detach', id });
  }

  async text(id: string): Promise<string> {
    const terminal = this.terminals.get(id)!;
    await new Promise<void>((done) => terminal.write('', done));
    const { active } = terminal.buffer;
    return Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true))
      .join('\n')
      .trim();
  }

  #hear(message: FromTerminalHost): void {
    this.heard.push(message);
    if (message.kind === 'snapshot') this.#show(message.id, message.snapshot.data);
    if (message.kind === 'data') for (const { id, data } of message.batch) this.#show(id, data);
  }

  #show(id: string, text: string): void {
    this.#ahead += text.length;
    this.mostAhead = Math.max(this.mostAhead, this.#ahead);
    this.terminals.get(id)?.write(text, () => {
      if (!this.confirms) return;
      this.#ahead -= text.length;
      this.say({ kind: 'parsed', id, characters: text.length, reading: this.reading });
    });
  }
}

async function shell(): Promise<string> {
  const seq = told.length + 1;
  await host.receive({ kind: 'create', seq, cwd: folder });
  const answer = told.find((message) => message.kind === 'created' && message.seq === seq);
  return (answer as HostToMain & { kind: 'created' }).result.session!.id;
}

const until = (check: () => unknown) => expect.poll(check, { interval: 20 }).toBeTruthy();

test('a page that comes and goes during output sees every line once', async () => {
  const id = await shell();
  const page = new Page();
  page.say({
    kind: 'write',
    id,
    data: 'echo; i=0; while [ $i -lt 3000 ]; do i=$((i+1)); echo $i; [ $((i%100)) = 0 ] && sleep 0.01; done; echo e$((1))nd\r',
  });
  for (let visit = 0; visit < 10; visit++) {
    page.attach(id);
    await new Promise((done) => setTimeout(done, visit));
    page.detach(id);
    page.attach(id);
    await until(() => page.text(id));
    page.detach(id);
    await new Promise((done) => setTimeout(done, visit));
  }
  const away = () => page.heard.some((message) => message.kind === 'data' && message.quiet.length);
  page.say({ kind: 'write', id, data: 'echo said while nobody looks\r' });
  await until(away);
  page.attach(id);
  const numbers = async () => (await page.text(id)).split('\n').filter((line) => /^\d+$/.test(line));
  // The screen comes first, the lines above it after.
  await until(async () => (await page.text(id)).includes('e1nd') && (await numbers()).length >= 3000);
  expect(await numbers()).toEqual(Array.from({ length: 3000 }, (_, n) => String(n + 1)));
});

test('a program gets one answer to each query, whoever shows it and whichever worker has died', async () => {
  vi.stubEnv('SHELL', '/bin/bash');
  const id = await shell();
  const page = new Page();
  const ask = 'ask() { printf "\\e[6n"; IFS= read -rsd R -t 60 a; IFS= read -rsn 9 -t 0.2 b; echo "<${a#*[}|$b>"; }';
  page.say({ kind: 'write', id, data: `PS1=; ${ask}; clear\r` });
  const answers = async () => {
    const token = page.heard.length + 1_000;
    page.say({ kind: 'screen', id, token });
    await until(() => page.heard.some((message) => message.kind === 'screen' && message.token === token));
    const { screen } = page.heard.find(
      (message) => message.kind === 'screen' && message.token === token,
    ) as FromTerminalHost & { kind: 'screen' };
    return screen.lines.filter((line) => line.startsWith('<'));
  };
  const once = /^<\d+;\d+\|>$/;
  const askedOnce = async (count: number) => {
    page.say({ kind: 'write', id, data: 'ask\r' });
    await until(async () => (await answers()).length === count);
    expect((await answers()).at(-1)).toMatch(once);
  };

  await askedOnce(1);
  page.attach(id);
  await askedOnce(2);
  expect(workers).toHaveLength(1);
  await workers[0]!.terminate();
  // The page still shows the shell: the mirror that took over must leave the answer to it.
  await askedOnce(1);
  page.detach(id);
  await askedOnce(2);
});

const flood = (count: number, word: string) => `seq -f "%.0f is the number of a line" ${count}; echo ${word}$((1))\r`;

test('a page that a flood outruns gets pictures of it, and at its end every line that is left', async () => {
  vi.stubEnv('SHELL', '/bin/bash');
  const id = await shell();
  const page = new Page();
  // In the middle of it.
  page.say({ kind: 'write', id, data: flood(100_000, 'first') });
  await until(() => page.heard.some((message) => message.kind === 'data' && message.quiet.length));
  page.attach(id);
  page.confirms = false;
  await until(async () => (await page.text(id)).includes('first1'));
  page.heard = [];
  page.mostAhead = 0;
  page.say({
    kind: 'write',
    id,
    data: `${flood(200_000, 'then').trim()}; printf '\\e[6n'; read -rsdR at; echo "$at" | tail -c +2\r`,
  });
  await until(async () => /then1\n\[\d+;1\n/.test(await page.text(id)));
  const numbered = async () =>
    (await page.text(id)).split('\n').filter((line) => line.endsWith(' is the number of a line'));
  await until(async () => (await numbered()).length > 4_900);
  const lines = await numbered();
  expect(lines).toEqual(lines.map((_, at) => `${200_001 - lines.length + at} is the number of a line`));
  const received = page.heard.reduce((sum, message) => sum + lengthOf(message), 0);
  expect(received).toBeLessThan(2_000_000);
});

const lengthOf = (message: FromTerminalHost) => {
  if (message.kind === 'snapshot') return message.snapshot.data.length;
  return message.kind === 'data' ? message.batch.reduce((sum, { data }) => sum + data.length, 0) : 0;
};

test('a shell waits for somebody who reads, and for no page that is gone', async () => {
  const id = await shell();
  const page = new Page();
  page.attach(id);
  page.reading = true;
  page.say({ kind: 'parsed', id, characters: 0, reading: true });
  await until(() => page.heard.length);
  page.heard = [];
  page.say({ kind: 'write', id, data: flood(150_000, 'all') });
  await until(async () => (await page.text(id)).includes('all1'));
  const output = page.heard
    .flatMap((message) => (message.kind === 'data' ? message.batch : []))
    .map(({ data }) => data);
  expect(output.join('').match(/^\d+(?= is)/gm)).toHaveLength(150_000);
  expect(page.mostAhead).toBeLessThan(1_000_000);

  page.confirms = false;
  page.say({ kind: 'write', id, data: flood(150_000, 'waits') });
  await until(() => page.mostAhead > 250_000);
  expect(await page.text(id)).not.toContain('waits1');
  page.close();

  const next = new Page();
  next.attach(id);
  await until(async () => (await next.text(id)).includes('waits1'));
  next.say({ kind: 'write', id, data: 'printf l$((1))ast; exit 4\r' });
  await until(() => told.some((message) => message.kind === 'exit'));
  expect(await next.text(id)).toMatch(/l1ast$/);
  const last = () => next.heard.filter(({ kind }) => kind !== 'data').at(-1)!;
  expect(last()).toEqual({ kind: 'exit', id, code: 4 });
  next.say({ kind: 'screen', id, token: 7 });
  await until(() => last().kind === 'screen');
  expect(last()).toEqual({ kind: 'screen', token: 7, screen: { cols: 0, lines: [] } });
  next.attach(id);
  expect(last()).toEqual({ kind: 'exit', id, code: 4 });
});

test('an agent works when it printed lately and its screen or its title says so', async () => {
  const [agent, other] = [await shell(), await shell()];
  const page = new Page();
  const working = async () => {
    await host.receive({ kind: 'working', seq: 0, ids: [agent, other] });
    return (told.at(-1) as HostToMain & { kind: 'working' }).result;
  };
  const say = '"\\\\033]0;⠧ shop\\\\007\\\\nAn answer\\\\n"';
  page.say({ kind: 'write', id: agent, data: `printf 'printf ${say}; read end' > claude; sh claude\r` });
  page.say({ kind: 'write', id: other, data: 'echo "✻ Thinking… (3s)"; echo d$((1))one\r' });
  const printed = async (id: string, text: string) => {
    page.attach(id);
    await until(async () => (await page.text(id)).includes(text));
    page.detach(id);
  };
  await printed(agent, '\nAn answer');
  await printed(other, 'd1one');
  expect(await working()).toBe(true);
  expect(await working()).toBe(false);
  page.say({ kind: 'write', id: other, data: 'echo d$((2))one\r' });
  await printed(other, 'd2one');
  expect(await working()).toBe(false);
});
