import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { makePrograms } from '../../scripts/selftest/fixture.js';
import { scratchFolder, scratchRepository } from '../../src/core/git/scratch-repository.ts';
import { FakeTools, GRADLEW } from '../../src/core/workspace/fake-tools.ts';
import { TOOLS } from '../../src/shared/mcp/tools.ts';
import { answerWith, startProgram, TestProgram } from './harness.ts';

const RELAY = resolve(import.meta.dirname, '../../out/relay/tarvik-mcp.cjs');

/** An agent that works in a folder, with the relay that it starts. */
async function connect(profile: string, cwd: string) {
  const client = new Client({ name: 'test', version: '1' });
  const args = [RELAY, '--socket', join(profile, 'mcp.sock')];
  await client.connect(new StdioClientTransport({ command: process.execPath, args, cwd }));
  onTestFinished(() => client.close());
  const call = async (name: string, given: Record<string, unknown> = {}) => {
    const { content, isError } = (await client.callTool({ name, arguments: given })) as {
      content: { type: string; text: string; data: string }[];
      isError?: boolean;
    };
    return { text: content[0]!.text, failed: isError === true, content };
  };
  return { client, call };
}

/** A project with an Android app, its repository, a phone, and Claude Code as tests play it. */
async function openProject() {
  const tools = new FakeTools();
  onTestFinished(() => tools.remove());
  tools.connect('R5', { model: 'Pixel_9' });
  const project = scratchRepository(join(scratchFolder(), 'harbor'));
  project.write('gradlew', GRADLEW);
  chmodSync(join(project.root, 'gradlew'), 0o755);
  project.commit('first', {
    'settings.gradle': "include ':app'",
    'app/build.gradle': "plugins { id 'com.android.application' }\nandroid { namespace 'dev.harbor' }",
    '.gitignore': 'build/\n',
  });
  const programs = join(scratchFolder(), 'bin');
  const program = await startProgram({
    folder: project.root,
    env: { ...tools.env, PATH: [programs, join(tools.folder, 'bin'), process.env['PATH']].join(':') },
    prepare({ home }) {
      makePrograms(programs, home);
      mkdirSync(join(home, '.claude'), { recursive: true });
    },
  });
  await program.page
    .locator('.run-group')
    .getByRole('button', { name: /Run debug on Pixel 9/ })
    .waitFor();
  return { tools, project, program };
}

test('an agent runs the app, reads its log and its screen, and stops it; another folder is not its business', async () => {
  const { tools, project, program } = await openProject();
  const { client, call } = await connect(program.profile, project.root);
  expect((await client.listTools()).tools).toHaveLength(TOOLS.length);
  expect((await call('list_devices')).text).toContain('run_app without device uses Pixel 9 (');
  expect((await call('list_variants')).text).toContain('run_app without variant builds debug for Android.');

  const runs = await Promise.all([call('run_app'), call('run_app')]);
  expect(runs.map(({ failed }) => failed).sort(), JSON.stringify(runs)).toEqual([false, true]);
  const [started] = runs.filter(({ failed }) => !failed);
  expect(started!.text).toMatch(
    /^Using Pixel 9 \(.*\), building debug\.\nRun on Pixel 9: Running\.\nApp: dev.harbor.debug, launched\./,
  );
  // When it is asked for, the log may not be followed yet: the answer tells what holds when it comes.
  const log = await call('read_log', { filter: 'said by', wait_seconds: 20, after: 0 });
  expect(log.text).toMatch(
    /^Ledgra is following the log of dev.harbor.debug\.\n\n1 line containing "said by":\n\d+: .*said by 100/,
  );

  const picture = { create: { width: 1440, height: 3120, channels: 3 as const, background: 'navy' } };
  tools.write('screen.png', await sharp(picture).png().toBuffer());
  tools.write(
    'views.xml',
    '<hierarchy><node class="a.Button" text="Go" package="dev.harbor" bounds="[0,0][9,9]" /></hierarchy>',
  );
  const screen = await call('screenshot');
  expect(screen.text).toBe('The screen of Pixel 9, 591x1280, scaled down from 1440x3120.');
  expect(await sharp(Buffer.from(screen.content[1]!.data, 'base64')).metadata()).toMatchObject({ height: 1280 });
  const views = await Promise.all([call('ui_tree'), call('ui_tree')]);
  for (const { text } of views)
    expect(text).toMatch(/^Views on Pixel 9 in dev.harbor, .*\nButton "Go" \[0,0\]\[9,9\]$/);

  expect((await call('stop_run')).text).toMatch(/^Run on Pixel 9: Stopped after \d+s\./);
  expect((await call('stop_run')).text).toBe('Nothing is running.');
  tools.write('dies', '01-02 03:04:05.678  100  100 F libc: Fatal signal 11 (SIGSEGV)\n');
  await call('run_app');
  const status = async () => (await call('run_status')).text;
  await expect.poll(status, { timeout: 60_000 }).toContain('The app has crashed: Fatal signal 11 (SIGSEGV)\n');
  await call('stop_run');
  const other = await connect(program.profile, scratchFolder());
  expect(await other.call('run_app')).toMatchObject({
    failed: true,
    text: expect.stringContaining('but this agent is working in'),
  });
  expect((await other.call('run_status')).text).toBe('No run of this project yet. Call run_app to start one.');
  for (const look of ['screenshot', 'ui_tree'])
    expect(await other.call(look), look).toMatchObject({
      failed: true,
      text: expect.stringContaining('is working in'),
    });
  // In a worktree of the same repository it is told whose code that was, also where that lies in the main checkout.
  for (const worktree of [join(scratchFolder(), 'beside'), join(project.root, '.claude/worktrees/within')]) {
    project.git('worktree', 'add', '--quiet', worktree);
    const itsCode = `That is the code of ${project.root}, not of ${worktree}`;
    expect((await (await connect(program.profile, worktree)).call('run_status')).text).toContain(itsCode);
  }
  expect((await call('run_status')).text).not.toContain('That is the code of');
  expect((await other.call('add_rule', { url: '*', action: 'block' })).failed).toBe(true);

  // A second Tarvik on the same profile leaves the agents to the first.
  const second = new TestProgram({ env: { TARVIK_USER_DATA: program.profile } });
  onTestFinished(() => second.end());
  await second.start();
  await expect.poll(() => second.output).toContain('Another Tarvik is answering agents on');
  await second.quit();
  expect((await call('run_status')).text).toContain('Stopped');
});

test('an agent and its run go with a worktree that is moved; once that is deleted, nobody is kept from running the app', async () => {
  const { project, program } = await openProject();
  const { page } = program;
  const fix = `${project.root}-fix`;
  project.git('worktree', 'add', '--quiet', fix);
  await page.locator('.worktree', { hasText: 'fix' }).click();
  await page.locator('.item.active', { hasText: 'fix' }).waitFor();
  const there = await connect(program.profile, fix);
  expect((await there.call('run_app')).text).toContain('App: dev.harbor.debug, launched.');

  const moved = `${project.root}-moved`;
  project.git('worktree', 'move', fix, moved);
  expect((await there.call('run_status')).text).toMatch(/^Run on Pixel 9: Running\.\nApp: /);
  await expect.poll(async () => (await there.call('stop_run')).text).toContain('Stopped');
  // Who stops it can run it again at once.
  for (let turn = 0; turn < 4; turn++) {
    if (turn > 0) await there.call('stop_run');
    expect((await there.call('run_app')).text).toContain('App: dev.harbor.debug, launched.');
  }

  rmSync(moved, { recursive: true });
  await page.locator('.item.active', { hasText: 'main' }).waitFor();
  const { call } = await connect(program.profile, project.root);
  expect((await call('run_app')).text).toContain('App: dev.harbor.debug, launched.');
});

test('an agent’s work moves to a new worktree when the developer agrees, and not by a key meant for something else', async () => {
  const { project, program } = await openProject();
  const { page } = program;
  const { call } = await connect(program.profile, project.root);
  const box = page.frameLocator('iframe');
  const suggest = (agent = call) =>
    agent('new_worktree', {
      branch: 'fix/login',
      reason: `It is ${'\n'.repeat(50)}separate.`,
      prompt: '!touch trap',
      // git takes whatever is written in there.
      start_point: `HEAD@{now. ${'\n'.repeat(50)}}`,
      label: 'fix/login',
      model: 'opus',
      effort: 'high',
    });

  // A question would show the name of a command, and not what its files run.
  const about = { branch: 'tidy', worktree: 'main', reason: 'It is separate.' };
  for (const commanded of [
    call('new_worktree', { ...about, prompt: ' \x07/tidy' }),
    call('open_worktree', { ...about, message: '/tidy all' }),
  ])
    expect(await commanded).toMatchObject({
      failed: true,
      text: expect.stringContaining('is a command to the agent there'),
    });

  // Somebody types while the question is on its way.
  await page.locator('.tab').first().click();
  const typing = (async () => {
    for (let key = 0; key < 12; key++) {
      await page.keyboard.press('Enter');
      await page.waitForTimeout(200);
    }
  })();
  const declined = suggest();
  await typing;
  await box.getByText('suggests carrying on in a new worktree').waitFor();
  await box.getByText('Claude Code on opus, high effort starts there with').waitFor();
  const seen = await box.locator('body').innerText();
  for (const part of [
    /It is separate\./,
    /New branch fix\/login/,
    /from HEAD@\{now\. ↵ × 50/,
    /shown as fix\/login/,
    /^!touch trap$/m,
  ]) {
    expect(seen).toMatch(part);
  }
  expect(existsSync(`${project.root}-worktrees`)).toBe(false);
  await answerWith(box.getByRole('button', { name: 'Not Now' }));
  expect(await declined).toMatchObject({ failed: false, text: expect.stringContaining('The developer said no.') });

  // Whoever has ended takes along what it asked.
  const other = await connect(program.profile, project.root);
  const lost = suggest(other.call).catch(() => 'nobody waits');
  await box.getByRole('button', { name: 'Create Worktree' }).waitFor();
  await other.client.close();
  await box.getByRole('button', { name: 'Create Worktree' }).waitFor({ state: 'detached' });
  expect(await lost).toBe('nobody waits');

  const agreed = suggest();
  await answerWith(box.getByRole('button', { name: 'Create Worktree' }));
  expect((await agreed).text).toContain('Made fix/login');
  const heard = join(program.home, '.claude/heard.jsonl');
  await expect.poll(() => readFileSync(heard, 'utf8')).toMatch(/"took":" ?!touch trap"/);
  expect((await call('list_worktrees')).text).toMatch(/- fix\/login: a worktree, on screen in Tarvik\./);

  // A worktree without an agent gets one for the message, and no second one because it opens empty.
  const idle = `${project.root}-idle`;
  project.git('worktree', 'add', '-b', 'idle', idle);
  const switched = call('open_worktree', { worktree: 'idle', reason: 'It belongs there.', message: 'look around' });
  // Whoever has agreed goes on to write a message while the window is on its way, and stays there.
  await page.evaluate(() => {
    const { tarvik } = window as unknown as { tarvik: Record<string, (folder: string) => Promise<unknown>> };
    const open = tarvik['openFolder']!;
    tarvik['openFolder'] = async (folder) => {
      tarvik['openFolder'] = open;
      await new Promise<void>((letCome) => Object.assign(window, { letCome }));
      return open(folder);
    };
  });
  await answerWith(box.getByRole('button', { name: 'Switch' }));
  await page.waitForFunction(() => !document.querySelector('dialog:modal'));
  await page.keyboard.press('Alt+0');
  await page.waitForFunction(() => 'letCome' in window);
  await page.keyboard.type('Go ');
  await page.evaluate(() => (window as unknown as { letCome(): void }).letCome());
  expect((await switched).text).toContain('with Claude Code started there and given the message.');
  await page.keyboard.type('on');
  const message = page.getByRole('textbox', { name: 'Commit message' });
  await expect.poll(() => message.inputValue()).toBe('Go on');
  // Whoever wrote there only before they agreed is led to the agent.
  const led = call('open_worktree', { worktree: 'fix/login', reason: 'Have a look.' });
  await answerWith(box.getByRole('button', { name: 'Switch' }));
  expect((await led).text).toContain('Tarvik shows fix/login now.');
  await expect.poll(() => page.evaluate(() => document.activeElement!.closest('[data-session]') !== null)).toBe(true);
  const lines = readFileSync(heard, 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line)).filter(({ args, cwd }) => args && cwd === idle)).toHaveLength(1);
});

test('one switch in Settings gives an agent the tools, and takes them again', async () => {
  const { program } = await openProject();
  const { page, home } = program;
  const servers = () => JSON.parse(readFileSync(join(home, '.claude.json'), 'utf8')).mcpServers;
  await page.getByTitle('Settings', { exact: true }).click();
  await page.locator('.settings nav').getByText('Agents').click();
  const claude = page.locator('.agent', { hasText: 'Claude Code' });
  await claude.getByRole('button', { name: 'Connect' }).click();
  await claude.getByText('Connected', { exact: true }).waitFor();
  expect(servers().tarvik).toMatchObject({
    command: process.execPath,
    args: [RELAY, '--socket', join(program.profile, 'mcp.sock')],
  });
  writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers: { tarvik: { command: '/old/tarvik' } } }));
  await page.keyboard.press('Escape');
  await page.getByTitle('Settings', { exact: true }).click();
  await page.locator('.settings nav').getByText('Agents').click();
  await claude.getByText('Points to another Tarvik').waitFor();
  await claude.getByRole('button', { name: 'Update' }).click();
  await claude.getByRole('button', { name: 'Disconnect' }).click();
  await claude.getByText('Not connected').waitFor();
  expect(servers().tarvik).toBeUndefined();

  mkdirSync(join(home, '.codex'), { recursive: true });
  const settings = join(home, '.codex/config.toml');
  writeFileSync(settings, 'model = "gpt-5-codex"\n\n[mcp_servers.docs]\ncommand = "docs"\n');
  const codex = page.locator('.agent', { hasText: 'Codex' });
  await codex.getByRole('button', { name: 'Connect' }).click();
  await codex.getByText('Connected', { exact: true }).waitFor();
  await codex.getByRole('button', { name: 'Disconnect' }).click();
  await codex.getByText('Not connected').waitFor();
  expect(readFileSync(settings, 'utf8')).toContain('command = "docs"');
});

test('an agent records a phone, answers for the server, holds, changes and repeats requests', async () => {
  const { project, program } = await openProject();
  const { page } = program;
  const { call } = await connect(program.profile, project.root);
  const server = createServer((request, response) => {
    const chunks: Buffer[] = [];
    request.on('data', (chunk) => chunks.push(chunk));
    request.on('end', () => {
      response.setHeader('Set-Cookie', ['a=1', 'b=2']);
      response.setHeader('Content-Type', 'application/json');
      response.end(
        JSON.stringify({ saw: request.method, trace: request.headers['x-trace'], bytes: Buffer.concat(chunks).length }),
      );
    });
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const shop = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const said = async (name: string, given: Record<string, unknown> = {}) => (await call(name, given)).text;

  expect(await said('list_requests')).toBe(
    "Proxy is not running. Call start_proxy to record the app's requests.\n\nNo requests recorded.",
  );
  const started = call('start_proxy', { reason: 'The list stays empty.' });
  const box = page.frameLocator('iframe');
  await box.getByText("An agent wants to record Pixel 9's network traffic in Proxy").waitFor();
  await answerWith(box.getByRole('button', { name: 'Start Proxy' }));
  expect(await started).toMatchObject({
    failed: false,
    text: expect.stringMatching(/^Proxy is running on port \d+\.\nRecording:\n- Pixel 9/),
  });
  expect(await said('start_proxy')).toContain('Proxy already records Pixel 9.');

  // A mock that starts from what was recorded, and is changed.
  const first = await said('send_request', { url: `${shop}/items?page=1`, method: 'post', body: { a: 1 } });
  expect(first).toMatch(/^1: POST 200 .*\n[^]*\{"saw":"POST","bytes":12\}$/);
  expect(first).toMatch(/Request headers:[^]*Content-Type: application\/json[^]*Request body/);
  const mocked = await said('mock_response', { from_request: 1, status: 503, body: { down: true } });
  const id = /Added rule (agent-\w+):/.exec(mocked)![1]!;
  expect(mocked).toContain(`Agent: answers 503 with 18 B ${shop}/items, on: POST ${shop}/items, answers 503`);
  expect(await said('replay_request', { id: 1 })).toMatch(/answered by a rule[^]*Response: 503[^]*"down": true/);
  const edited = await said('edit_rule', { id, enabled: false, status: 500 });
  expect(edited).toContain(`Agent: answers 500 with 18 B ${shop}/items, off: POST`);
  expect(await said('replay_request', { id: 1, headers: { 'X-Trace': '7' } })).toContain(
    '{"saw":"POST","trace":"7","bytes":12}',
  );
  expect(await call('edit_rule', { id, status: 1000 })).toEqual({
    failed: true,
    text: 'status is a number from 100 to 599.',
    content: expect.anything(),
  });

  // The developer's script stands beside it, and is theirs alone.
  const script = `function onRequest(context, url, request) { request.headers['X-Trace'] = 'by script'; }
    function onResponse(context, url, request, response) { response.body.seen = true; }`;
  const saved = await page.evaluate(
    async ([root, code]) => {
      const { proxy } = (globalThis as any).tarvik.at(root);
      const now = await proxy.settings();
      const rule = {
        id: 's',
        name: 'Trace',
        enabled: true,
        method: null,
        url: '*/scripted',
        regex: false,
        action: { type: 'script', code },
      };
      return proxy.saveSettings({ ...now, rules: [rule] }, { ...now, rules: [] });
    },
    [project.root, script],
  );
  expect(saved).toEqual({ ok: true });
  expect(await said('list_rules')).toMatch(/- s: Trace, on: .*runs a script\n- agent-/);
  expect(await said('send_request', { url: `${shop}/scripted` })).toContain(
    '{"saw":"GET","trace":"by script","bytes":0,"seen":true}',
  );
  expect((await call('remove_rule', { id: 's' })).text).toContain('Agents cannot make or change script rules');

  // Two at once: neither rule is lost.
  await Promise.all([
    call('add_rule', { url: `${shop}/held`, action: 'breakpoint', on_response: false }),
    call('add_rule', { url: '*.ads.example/*', action: 'block' }),
  ]);
  expect((await said('list_rules')).split('\n')).toHaveLength(5);
  // What an agent is told to let go it can let go at once.
  for (let turn = 0; turn < 8; turn++) {
    const id = Number(/^\d+/.exec(await said('send_request', { url: `${shop}/held` }))![0]);
    expect(await said('resume_request', { id })).toContain(`Request ${id} let go as it was.`);
  }
  const held = await said('send_request', { url: `${shop}/held` });
  const request = Number(/^\d+/.exec(held)![0]);
  expect(held).toContain(`Held at a breakpoint. Call resume_request with ${request} to let it go.`);
  expect(await said('resume_request', { id: 1 })).toBe(`Request 1 is not held at a breakpoint. Held: ${request}.`);
  // An agent that works elsewhere reads none of this, lets nothing go, and has requests of its own.
  const posing = scratchFolder();
  project.git('worktree', 'add', '--quiet', join(scratchFolder(), 'beside'));
  writeFileSync(join(posing, '.git'), `gitdir: ${join(project.root, '.git/worktrees/beside')}`);
  let own = 0;
  for (const folder of [scratchRepository().root, scratchFolder(), posing]) {
    const stranger = await connect(program.profile, folder);
    const { text: sent } = await stranger.call('send_request', { url: `${shop}/held` });
    own = Number(/^(\d+): GET 200/.exec(sent)![1]);
    expect((await stranger.call('list_requests')).text).toContain('\n1 request, oldest first:\n');
    expect((await stranger.call('read_request', { id: own })).failed).toBe(false);
    for (const [name, given] of Object.entries({
      read_request: { id: request },
      replay_request: { id: 1 },
      resume_request: { id: request, action: 'abort' },
    })) {
      expect([name, (await stranger.call(name, given)).failed]).toEqual([name, true]);
    }
    expect((await stranger.call('resume_request')).text).toBe('No request is held.');
    expect((await stranger.call('list_rules')).text).toContain('no rules for this project');
  }
  const within = await connect(program.profile, join(project.root, 'app'));
  expect((await within.call('read_request', { id: request })).text).toContain('held at a breakpoint');
  expect((await within.call('read_request', { id: own })).failed).toBe(true);
  // A change without its word, or for nobody in particular, lets nothing go.
  expect((await call('resume_request', { id: request, body: 'now' })).text).toContain('Pass action "edit"');
  expect((await call('resume_request', { action: 'abort' })).text).toBe('Pass id: which request to cut off.');
  expect((await call('resume_request', { id: request, action: 'edit', status: 500 })).text).toBe(
    `status cannot change request ${request}: it is held at its request. Nothing was let go.`,
  );
  const staging = `${shop.replace('127.0.0.1', 'staging.localhost')}/held`;
  await said('resume_request', { id: request, action: 'edit', method: 'put', new_url: staging, body: 'now' });
  await expect
    .poll(() => said('read_request', { id: request }))
    .toMatch(/Host: staging\.localhost:[^]*\{"saw":"PUT","bytes":3\}/);
  expect(await said('resume_request')).toBe('No request is held.');
  expect(await said('list_requests', { method: 'put', after: 1 })).toMatch(
    /1 request PUT, after 1, oldest first:\n\d+: PUT 200/,
  );

  expect(await said('remove_rule', { id })).toContain(`Removed rule ${id} (Agent: `);
  expect(await said('stop_proxy')).toMatch(/^Proxy stopped\./);
  expect(await said('stop_proxy')).toBe('Proxy is not running.');
});
