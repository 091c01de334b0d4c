import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { endUnserved } from './endings.ts';
import { isRunning, parseTable, processesUnder } from './process-table.ts';
import type { Launch, PseudoTerminal } from './pseudo-terminal.ts';
import { describeSpawnFailure, TerminalService, type Output } from './terminal-service.ts';

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvik-shells-'));
  // A plain shell with no profile of its own: what it prints is what the test types.
  vi.stubEnv('SHELL', '/bin/sh');
  vi.stubEnv('HOME', folder);
});
afterEach(() => void vi.unstubAllEnvs());

/** A service on real shells with what they printed so far and how they ended. */
function realShells() {
  const printed = new Map<string, string>();
  const exits: [string, number][] = [];
  const service = new TerminalService(
    (batch) => batch.forEach(({ id, data }) => printed.set(id, (printed.get(id) ?? '') + data)),
    (id, code) => exits.push([id, code]),
  );
  const start = (title?: string) => {
    const created = service.create(folder, title);
    if (!created.ok) throw new Error(created.error);
    return created.session;
  };
  const until = (id: string, text: string | RegExp) => expect.poll(() => printed.get(id)).toMatch(text);
  return { service, printed, exits, start, until };
}

test('where the system does not tell where a shell has gone, a slow program does, if somebody must know', async () => {
  // As it answers when one of them has ended: what it says of the others holds.
  const log = join(folder, 'asked');
  const answer = `#!/bin/sh\necho "$@" >>'${log}'\nprintf 'p%s\\nfcwd\\nn/projects/tree ü\\n' 999999902\nexit 1\n`;
  writeFileSync(join(folder, 'lsof'), answer, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  let pid = 999_999_900;
  const start = () => ({ pid: ++pid, foreground: () => 'sh' }) as unknown as PseudoTerminal;
  const service = new TerminalService(
    () => {},
    () => {},
    'term-',
    start,
    async () => [],
  );
  for (const title of ['ended', 'gone elsewhere']) service.create(folder, title);
  const folders = async (surely: boolean) => (await service.activity(surely)).map((row) => row.folder);
  expect(await folders(false)).toEqual([null, null]);
  expect(existsSync(log)).toBe(false);
  expect(await folders(true)).toEqual([null, '/projects/tree ü']);
  expect(readFileSync(log, 'utf8')).toBe('-a -d cwd -Fpn -p 999999901,999999902\n');
});

test('shells run in their folder, say what runs in them, and end', async () => {
  const { service, exits, start, until } = realShells();
  writeFileSync(join(folder, 'claude'), 'setTimeout(() => {}, 600_000); console.log("ready");');
  const plain = start();
  const agent = start(' Build ');
  expect([plain, agent]).toEqual([
    { id: 'term-1', title: 'Local 1', cwd: folder },
    { id: 'term-2', title: ' Build ', cwd: folder },
  ]);

  service.resize(plain.id, 0, 10);
  service.resize(plain.id, 101, 33);
  service.write(plain.id, 'pwd; stty size; echo $TERM_PROGRAM-$FORCE_HYPERLINK\r');
  await until(plain.id, new RegExp(`${folder}\r\n33 101\r\nTarvik-1`));
  service.write(agent.id, `node ${folder}/claude --flag\r`);
  await until(agent.id, /ready/);
  const rest = { folder, isStranded: false, builds: false };
  expect(await service.activity()).toEqual([
    {
      ...{ id: plain.id, command: expect.stringMatching(/sh$/), atPrompt: true, awaits: 'line', atWork: null },
      ...{ agent: '', agentPid: null, agentReads: false, ...rest },
    },
    {
      ...{ id: agent.id, command: 'node', atPrompt: false, awaits: null, atWork: 'node' },
      ...{ agent: 'claude', agentPid: expect.any(Number), agentReads: true, ...rest },
    },
  ]);
  // Suspended, as with Ctrl-Z: the shell has its prompt back.
  service.write(agent.id, '\x1a');
  const reads = async () => (await service.activity())[1]!.agentReads;
  await expect.poll(reads).toBe(process.platform !== 'linux');

  // Whoever is behind still gets the last of it.
  service.flow(plain.id, false);
  service.write(plain.id, 'printf last; exit 3\r');
  await expect.poll(() => exits).toEqual([[plain.id, 3]]);
  await until(plain.id, /last$/);
  service.flow(agent.id, false);
  service.kill(agent.id);
  await expect.poll(() => exits.map(([id]) => id)).toEqual([plain.id, agent.id]);
});

test('who has the keyboard is told to the program that asked, and is no word of a command once that was killed', async () => {
  const { service, start, until } = realShells();
  const { id } = start();
  const file = join(folder, 'program.js');
  writeFileSync(
    file,
    `process.stdin.setRawMode(true).on('data', (data) => {
      if (String(data) === 'k') process.stdin.setRawMode(false) && process.kill(process.pid, 'SIGKILL');
      console.log(JSON.stringify(String(data)));
    });
    console.log('asks');`,
  );
  service.write(id, `node ${file}\r`);
  await until(id, /asks/);
  service.write(id, '\x1b[O');
  await until(id, /u001b\[O/);
  service.write(id, 'k');
  await until(id, /Killed/);
  service.write(id, '\x1b[O');
  service.write(id, 'echo "still"here\r');
  await until(id, /stillhere/);
});

test.runIf(process.platform === 'linux')('a pipeline runs on when its first program has ended', async () => {
  const { service, start } = realShells();
  const { id } = start();
  const command = async () => (await service.activity())[0]!.command;
  service.write(id, 'true | sleep 600\r');
  await expect.poll(command).toBe('sleep');
  service.write(id, '\x03');
  await expect.poll(command).toMatch(/sh$/);
  service.kill(id);
});

test.runIf(process.platform === 'linux')(
  'a shell is at its prompt only while it reads what is typed',
  async () => {
    writeFileSync(join(folder, 'deploy.sh'), '#!/bin/bash\nread -p "Deploy? " answer\n', { mode: 0o755 });
    // Without a first line it runs in a copy of the shell.
    writeFileSync(join(folder, 'edit.sh'), 'if true; then read -e -p "Deploy? " answer; fi\n');
    writeFileSync(join(folder, 'plain.sh'), 'read -p "Deploy? " answer\n', { mode: 0o755 });
    vi.stubEnv('SHELL', '/bin/bash');
    const { service, printed, start, until } = realShells();
    const { id } = start();
    await until(id, /\x1b\[\?2004h/);
    const state = async () => {
      const [row] = await service.activity();
      expect(service.isAtPrompt(id)).toBe(row!.atPrompt);
      return [row!.atPrompt, row!.atWork];
    };
    const is = (...wanted: [boolean, string | null]) => expect.poll(state, { message: last }).toEqual(wanted);
    let last = '';
    const type = (text: string) => service.write(id, `${(last = text)}\r`);
    await is(true, null);
    for (const [command, name] of [
      ['./deploy.sh', 'deploy.sh'],
      ['bash --norc deploy.sh', 'deploy.sh'],
      ['bash -c "read answer; true"', 'bash'],
      ['. ./deploy.sh', 'bash'],
      ['./plain.sh', 'bash'],
      ['(read answer)', 'bash'],
      ['echo $(head -n 1)', 'head'],
      ['true | sleep 600', 'sleep'],
      ['sh < /dev/zero', 'sh'],
    ] as const) {
      const before = printed.get(id)!.length;
      type(command);
      // What is typed now is for what the line starts, though the shell has not even read it.
      expect(service.isAtPrompt(id)).toBe(false);
      await expect.poll(() => printed.get(id)!.slice(before)).toContain('\x1b[?2004l');
      await is(false, name);
      service.write(id, '\x03');
      await is(true, null);
    }
    // The shell edits a line for these as it does for a command.
    for (const command of ['. ./edit.sh', 'ask() { read -e -p "Which? " answer; }; ask']) {
      type(command);
      await until(id, /\? $/);
      await is(false, 'bash');
      service.write(id, '\r');
      await is(true, null);
    }
    // Nothing runs while somebody looks for a command.
    service.write(id, '\x12dep');
    await until(id, /i-search/);
    await is(true, null);
    service.write(id, '\x07\x15');

    // One shell in another is idle, whether it edits lines or not.
    for (const shell of ['sh', 'bash --norc', 'dash', 'exec bash --norc -i']) {
      type(shell);
      const program = shell.replace('exec ', '').split(' ')[0];
      await expect.poll(async () => (await service.activity())[0]!.command).toBe(program);
      type(`echo ${program} in$((1))side`);
      await until(id, `${program} in1side`);
      await is(true, null);
    }

    // What waits behind the prompt would be lost, but not what is to outlive the shell.
    type('nohup sleep 600 & echo $! > begun; setsid sh -c "echo \\$\\$ >> begun; exec sleep 600" < /dev/null &');
    const begun = () => readFileSync(join(folder, 'begun'), 'utf8').trim().split('\n').map(Number);
    await expect.poll(() => existsSync(join(folder, 'begun')) && begun()).toHaveLength(2);
    await is(true, null);
    type('sleep 600 &');
    await is(true, 'sleep');
    type('kill $!; sh -c "echo \\$\\$ > suspended; trap : HUP TERM; while :; do read line; done"');
    await is(false, 'sh');
    await expect.poll(() => existsSync(join(folder, 'suspended'))).toBe(true);
    const suspended = Number(readFileSync(join(folder, 'suspended'), 'utf8'));
    service.write(id, '\x1a');
    await is(true, 'sh');
    await service.disposeAll();
    expect([suspended, ...begun()].map(isRunning)).toEqual([false, true, true]);
    for (const pid of begun()) process.kill(pid);
  },
  30_000,
);

test.runIf(process.platform === 'linux').each([
  ['bash', '.bash_profile', true],
  ['bash', '.bash_profile', false],
  ['sh', '.profile', false],
])('%s has a prompt when its files are done, and not while they sleep or ask', async (name, files, marks) => {
  writeFileSync(join(folder, '.inputrc'), `set enable-bracketed-paste ${marks ? 'on' : 'off'}\n`);
  const asks = marks ? 'read -p "Go on? " answer' : 'head -n 1';
  writeFileSync(join(folder, files), `echo Welcome\nwhile [ ! -e on ]; do sleep 0.1; done\n${asks}\n`);
  vi.stubEnv('SHELL', `/bin/${name}`);
  vi.stubEnv('INPUTRC', join(folder, '.inputrc'));
  const { service, start, until } = realShells();
  const { id } = start();
  const awaits = async () => (await service.activity())[0]!.awaits;
  await until(id, /Welcome/);
  for (let look = 0; look < 20; look++) expect(await awaits()).toBe(null);
  writeFileSync(join(folder, 'on'), '');
  await expect.poll(awaits).toBe('key');
  service.write(id, 'y\r');
  await expect.poll(awaits).toBe('line');
  service.write(id, 'sleep 600\r');
  expect(await awaits()).toBe(null);
  await expect.poll(async () => (await service.activity())[0]!.atWork).toBe('sleep');
  expect(await awaits()).toBe(null);
  service.write(id, '\x03');
  await expect.poll(awaits).toBe('line');
  await service.disposeAll();
});

test('shells that are ended take along what runs in them alone, also what ignores it', async () => {
  const { service, exits, start, until } = realShells();
  const shell = start();
  service.write(
    shell.id,
    'trap "" HUP TERM; (trap "" HUP TERM; while :; do sleep 0.1; echo more >> log; done) & echo r$((1))n $!\r',
  );
  await until(shell.id, /r1n \d+/);
  // Other shells need this one.
  writeFileSync(join(folder, 'codex'), 'trap "" HUP; echo $$ > server; while :; do sleep 0.1; done');
  service.write(shell.id, 'sh codex app-server --listen unix:// &\r');
  const server = () => Number(readFileSync(join(folder, 'server'), 'utf8'));
  await expect.poll(() => existsSync(join(folder, 'server')) && server()).toBeGreaterThan(0);
  await service.end([shell.id, 'term-99']);
  const written = () => readFileSync(join(folder, 'log'), 'utf8').length;
  const before = written();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(written()).toBe(before);
  expect(process.kill(server(), 'SIGKILL')).toBe(true);
  await expect.poll(() => exits).toHaveLength(1);
});

test.runIf(process.platform === 'linux')(
  'an agent does not outlive a shell that nobody serves any more',
  async () => {
    const { service, printed, start, until } = realShells();
    writeFileSync(join(folder, 'claude'), 'trap "" HUP; while :; do sleep 0.1; done');
    const { id } = start();
    service.write(id, 'nohup sleep 600 > log & sh claude & echo p$((1))ds $$ $! $(pgrep -P $$ sleep)\r');
    await until(id, /p1ds \d+ \d+ \d+/);
    const [shell, agent, other] = printed
      .get(id)!
      .match(/p1ds (\d+) (\d+) (\d+)/)!
      .slice(1)
      .map(Number);
    // The system gives what it has started to another parent.
    process.kill(shell!, 'SIGKILL');
    await expect.poll(() => isRunning(shell!)).toBe(false);
    expect(isRunning(agent!)).toBe(true);
    await endUnserved([shell!]);
    expect([agent!, other!].map(isRunning)).toEqual([false, true]);
    process.kill(other!);
  },
  10_000,
);

test('a long text for a program that does not read holds up no other shell and arrives whole', async () => {
  const { service, start, until } = realShells();
  const [busy, other] = [start(), start()];
  service.write(other.id, 'mkfifo pipe && echo m$((1))de\r');
  await until(other.id, /m1de/);
  service.write(busy.id, 'stty raw -echo; echo r$((1))dy; read go < pipe; head -c 300000 | cksum; stty sane\r');
  await until(busy.id, /r1dy/);
  service.write(busy.id, 'é'.repeat(150_000));
  service.write(other.id, 'echo an$((6*7))swer\r');
  await until(other.id, /an42swer/);
  service.write(other.id, 'echo > pipe\r');
  await until(busy.id, /\d+ 300000\n/);
  await service.disposeAll();
});

test('a shell that cannot start says why and uses up no number', async () => {
  const { service, start } = realShells();
  vi.stubEnv('SHELL', '/bin/no-such-shell');
  expect(service.create(folder)).toEqual({
    ok: false,
    error: expect.stringMatching(/^Could not start \/bin\/no-such-shell: no such shell. Check \$SHELL. \(/),
  });
  vi.stubEnv('SHELL', '/bin/sh');
  expect(service.create(`${folder}/gone`)).toEqual({
    ok: false,
    error: `Could not start /bin/sh: there is no folder ${folder}/gone.`,
  });
  expect(start('  ').title).toBe('Local 1');
  // As after a restart: what comes back has its name, and what is new another.
  expect(['Local 3', '', 'Local 1', 'Build', 'Build'].map((title) => start(title).title)).toEqual([
    'Local 3',
    'Local 4',
    'Local 5',
    'Build',
    'Build',
  ]);
  await service.disposeAll();
  expect(describeSpawnFailure('/bin/sh', new Error('forkpty(3) failed. (EAGAIN)'))).toMatch(
    /the system refused to create/,
  );
});

test('output travels in few pieces, but never waits behind a key', async () => {
  vi.useFakeTimers();
  const batches: Output[][] = [];
  const shells: Launch[] = [];
  const exits: string[] = [];
  const service = new TerminalService(
    (batch) => batches.push(batch),
    (id) => exits.push(`${id} after ${batches.length}`),
    't',
    (launch) => {
      shells.push(launch);
      return { write: () => {} } as unknown as PseudoTerminal;
    },
  );
  service.create('/');
  service.create('/');
  const [one, two] = shells as [Launch, Launch];
  one.output('a');
  two.output('b');
  one.output('c');
  expect(batches.splice(0)).toEqual([]);
  vi.advanceTimersByTime(4);
  expect(batches.splice(0)).toEqual([
    [
      { id: 't1', data: 'ac' },
      { id: 't2', data: 'b' },
    ],
  ]);

  service.write('t1', 'k');
  two.output('pending');
  one.output('k');
  expect(batches.splice(0)).toEqual([
    [
      { id: 't2', data: 'pending' },
      { id: 't1', data: 'k' },
    ],
  ]);
  one.output('x'.repeat(65_535));
  expect(batches).toEqual([]);
  two.output('y');
  expect(batches.splice(0)).toHaveLength(1);
  one.output('bye');
  one.exit(0);
  expect(exits).toEqual(['t1 after 1']);
  vi.useRealTimers();
});

test('the process table is walked nearest first and a loop in it ends the walk', () => {
  const table = parseTable(
    '    1     0   1  -1 Ss   init\n   20    10  20  20 T+   sh -c x\n10 1 10 20 S bash\n  10 20 10 20 S loop\nnonsense\n   30    20\n 31 20 31 0 Z \n',
  );
  expect(table.map((row) => row.pid)).toEqual([1, 20, 10, 10, 31]);
  expect(processesUnder(table, 10).map((row) => row.pid)).toEqual([20, 31]);
});
