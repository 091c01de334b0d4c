import { chmodSync, existsSync, mkdtempSync, realpathSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { runRelay } from '../../hosts/relay/relay.ts';
import { toolText } from '../../shared/mcp/protocol.ts';
import { McpBridge, type McpBridgeOptions } from './mcp-bridge.ts';

const folder = () => realpathSync(mkdtempSync(join(tmpdir(), 'tarvik-mcp-')));

function serve(socketPath: string, call: McpBridgeOptions['call'] = async () => toolText('done')) {
  const bridge = new McpBridge({ socketPath, version: '1.2.3', call, nearness: async () => 0 });
  onTestFinished(() => bridge.stop());
  return bridge;
}

/** An agent's end: says lines, and gets the answers one by one. */
function agent(socketPath: string, cwd = '/') {
  const input = new PassThrough();
  const answers: any[] = [];
  const ended = runRelay({ socketPath, cwd: async () => cwd, input, write: (text) => answers.push(JSON.parse(text)) });
  const ask = async (message: object | string) => {
    const before = answers.length;
    input.write(`${typeof message === 'string' ? message : JSON.stringify(message)}\n`);
    await expect.poll(() => answers.length).toBe(before + 1);
    return answers.at(-1);
  };
  return { input, answers, ended, ask };
}

const tool = (id: number, name: string, args?: unknown) => ({
  ...{ id, method: 'tools/call' },
  params: { name, arguments: args },
});

test('an agent is answered with Tarvik closed, opened, closed under a waiting call and opened again', async () => {
  const socketPath = join(folder(), 'mcp.sock');
  const place = folder();
  const link = join(folder(), 'link');
  symlinkSync(place, link);
  const { ask, answers, input, ended } = agent(socketPath, link);

  const hello = { id: 'a', method: 'initialize', params: { protocolVersion: '2025-03-26' } };
  expect((await ask(hello)).result).toMatchObject({
    protocolVersion: '2025-03-26',
    serverInfo: { version: 'offline' },
  });
  const { tools } = (await ask({ id: 1, method: 'tools/list' })).result;
  expect(tools).toContainEqual(expect.objectContaining({ name: 'run_app', inputSchema: expect.anything() }));
  expect((await ask(tool(2, 'run_app'))).result).toEqual(
    toolText('Tarvik is not running. Open Tarvik with this project, then try again.', true),
  );

  const calls: unknown[] = [];
  const first = serve(socketPath, async (name, args, caller) => {
    calls.push([name, args, caller.cwd]);
    caller.gone.addEventListener('abort', () => calls.push('gone'));
    return name === 'run_app' ? new Promise(() => {}) : toolText('päckchen');
  });
  expect(await first.start()).toBe(true);
  expect(statSync(socketPath).mode & 0o777).toBe(0o600);
  expect(await serve(socketPath).start()).toBe(false);
  expect((await ask(hello)).result.serverInfo.version).toBe('1.2.3');
  input.write(`${JSON.stringify(tool(3, 'run_app', null))}\n${JSON.stringify({ id: 4, method: 'ping' })}\n`);
  await expect.poll(() => answers.at(-1)).toEqual({ jsonrpc: '2.0', id: 4, result: {} });
  expect(calls).toEqual([['run_app', {}, place]]);
  await first.stop();
  await expect.poll(() => calls.at(-1)).toBe('gone');
  expect(existsSync(socketPath)).toBe(false);
  await expect.poll(() => answers.at(-1).result).toEqual(toolText('Tarvik closed before answering.', true));

  // Left by a crash.
  writeFileSync(socketPath, '');
  await serve(socketPath).start();
  expect((await ask(tool(5, 'list_devices'))).result).toEqual(toolText('done'));
  input.end();
  await ended;
});

test('agents reach the window that is nearest, whichever came first, and the others when it has ended', async () => {
  const socketPath = join(folder(), 'mcp.sock');
  const places = { first: folder(), second: folder(), third: folder() };
  const seen: string[] = [];
  const told: string[] = [];
  const open = (name: keyof typeof places) => {
    const bridge = new McpBridge({
      ...{ socketPath, version: '1' },
      call: async (tool, { text }, { cwd, gone: end }) => {
        if (tool === 'list_devices') return toolText(`${name} ${basename(cwd!)} ${text}`);
        seen.push(`${name} asks`);
        await new Promise((resolve) => end.addEventListener('abort', resolve));
        return toolText(`${name} gone`);
      },
      nearness: async ({ cwd }) => (cwd === places[name] ? 2 : 0),
      windowEnded: () => void told.push(name),
    });
    onTestFinished(() => bridge.stop());
    return bridge;
  };
  const agents = Object.values(places).map((place) => agent(socketPath, place));
  onTestFinished(() => agents.forEach(({ input }) => input.end()));
  const long = 'x'.repeat(2 ** 20);
  const answering = async () => {
    const answers = await Promise.all(agents.map(({ ask }) => ask(tool(1, 'list_devices', { text: long }))));
    return answers.map(({ result }, at) => {
      const [name, place, text] = result.content[0].text.split(' ');
      return place === basename(Object.values(places)[at]!) && text === long ? name : result.content[0].text;
    });
  };

  const [first, second, third] = [open('first'), open('second'), open('third')];
  expect(await first.start()).toBe(true);
  for (const later of [second, third]) {
    expect(await later.start()).toBe(false);
    void later.follow();
  }
  await expect.poll(answering).toEqual(['first', 'second', 'third']);

  const { input, answers } = agents[2]!;
  input.write(`${JSON.stringify(tool(2, 'run_app'))}\n`);
  await expect.poll(() => seen).toEqual(['third asks']);
  input.write(`${JSON.stringify({ method: 'notifications/cancelled', params: { requestId: 2 } })}\n`);
  await expect.poll(() => answers.at(-1)).toMatchObject({ id: 2, result: toolText('third gone') });

  await first.stop();
  await expect.poll(() => told.toSorted()).toEqual(['second', 'third']);
  await expect.poll(answering).toEqual([expect.stringMatching('second|third'), 'second', 'third']);
  await second.stop();
  await expect.poll(answering).toEqual(['third', 'third', 'third']);
  expect(told).toHaveLength(3);
});

test('a window that hangs holds up no agents but its own', async () => {
  const socketPath = join(folder(), 'mcp.sock');
  const [place, other] = [folder(), folder()];
  const open = (name: string, nearness: McpBridgeOptions['nearness']) => {
    const bridge = new McpBridge({ socketPath, version: '1', call: async () => toolText(name), nearness });
    onTestFinished(() => bridge.stop());
    return bridge;
  };
  await open('first', async ({ cwd }) => (cwd === place ? 1 : 0)).start();
  const asked: string[] = [];
  void open('hanging', ({ cwd }) => new Promise(() => asked.push(cwd))).follow();
  const reached = async (cwd: string) => {
    const { ask, input } = agent(socketPath, cwd);
    onTestFinished(() => void input.end());
    return (await ask(tool(1, 'run_app'))).result.content[0].text;
  };
  await expect.poll(async () => (await reached(place)) && asked.length, { timeout: 10_000 }).toBeGreaterThan(0);
  expect(await Promise.all([place, other].map(reached))).toEqual(['first', 'hanging']);
});

test('what an agent waits for is taken back with its turn, and stays when it has only waited for long', async () => {
  const socketPath = join(folder(), 'mcp.sock');
  const calls: string[] = [];
  const bridge = serve(socketPath, (_, { name }, { gone }) => {
    calls.push(`${name} asks`);
    return new Promise((resolve) =>
      gone.addEventListener('abort', () => {
        calls.push(`${name} gone`);
        resolve(toolText('no'));
      }),
    );
  });
  await bridge.start();
  const [place, other] = [folder(), folder()];
  const begin = async (id: number, name: string, cwd: string, meta = {}) => {
    const { input, answers } = agent(socketPath, cwd);
    onTestFinished(() => void input.end());
    const asked = tool(id, 'run_app', { name });
    input.write(`${JSON.stringify({ ...asked, params: { ...asked.params, _meta: meta } })}\n`);
    await expect.poll(() => calls.at(-1)).toBe(`${name} asks`);
    return async () => {
      const lines = [
        { method: 'notifications/cancelled', params: { requestId: id } },
        { id: 9, method: 'ping' },
      ];
      for (const line of lines) input.write(`${JSON.stringify(line)}\n`);
      await expect.poll(() => answers.map((answer) => answer.id)).toContain(9);
    };
  };
  const claude = await begin(2, 'Claude Code', place);
  const codex = await begin(2, 'Codex', place, { 'x-codex-turn-metadata': {} });
  await begin(2, 'Another', other);
  calls.length = 0;
  await codex();
  expect(calls).toEqual([]);
  await claude();
  expect(calls).toEqual(['Claude Code gone']);
  bridge.withdraw(basename(place));
  expect(calls).toEqual(['Claude Code gone', 'Codex gone']);
});

test('what is no message is answered with its fault, and the connection stays', async () => {
  const socketPath = join(folder(), 'mcp.sock');
  await serve(socketPath, async () => {
    throw new Error('It broke. \ud83d');
  }).start();
  const { ask, input } = agent(socketPath);
  const cases: [object | string, object][] = [
    ['{', { id: null, error: { code: -32700, message: 'Not JSON.' } }],
    ['[1]', { id: null, error: { code: -32600, message: 'Expected one JSON-RPC message.' } }],
    [{ id: 7 }, { id: 7, error: { code: -32600, message: 'No method.' } }],
    [
      { id: 7, method: 'x' },
      { id: 7, error: { code: -32601, message: 'Method not found: x' } },
    ],
    [tool(8, 'format_disk'), { error: { code: -32602, message: 'Unknown tool: format_disk' } }],
    [{ id: 8, method: 'tools/call', params: { name: { toString: 1 } } }, { error: { code: -32602 } }],
    [
      `{"id":8,"method":"tools/call","params":{"name":${'['.repeat(1e5)}${']'.repeat(1e5)}}}`,
      { error: { code: -32602 } },
    ],
    [tool(8, 'run_app', [1]), { error: { code: -32602, message: 'Tool arguments must be an object.' } }],
    [tool(8, 'run_app'), { result: { content: [{ text: 'It broke. \ufffd' }], isError: true } }],
  ];
  for (const [message, answer] of cases) expect(await ask(message)).toMatchObject(answer);
  input.end();

  const flood = createConnection(socketPath);
  flood.on('error', () => {});
  const closed = new Promise((resolve) => flood.on('close', resolve));
  flood.write('x'.repeat(5 * 2 ** 20));
  await closed;
});

test.runIf(process.getuid?.() === 0)('a socket of another user is neither used nor replaced', async () => {
  const { chownSync } = await import('node:fs');
  const socketPath = join(folder(), 'mcp.sock');
  const theirs = serve(socketPath);
  await theirs.start();
  chownSync(socketPath, 65534, 65534);
  chmodSync(socketPath, 0o666);
  const { ask, input } = agent(socketPath);
  expect((await ask(tool(1, 'run_app'))).result.isError).toBe(true);
  await expect(serve(socketPath).start()).rejects.toThrow('belongs to another user');
  input.end();
});
