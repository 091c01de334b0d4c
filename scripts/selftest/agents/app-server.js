/**
 * Plays Codex's server: JSON-RPC on standard input and output, with all conversations in one process. What it does
 * stands in the messages: see orders.js. It alone knows `strange`, which writes what nobody knows, asks what no chat
 * answers, and says the answers, and `cling`, which goes on whoever wants it to stop, while the server works for others.
 * It can write several files at once, as in `write a.txt,b.txt 10`, and these orders it alone knows, too:
 *
 *     delete a.txt               asks to delete a file
 *     edit a.txt -- old | ++new  asks to put a line in the place of another
 *     move a.txt b.txt           asks to move a file
 *     call db drop all           asks to use that server's tool, with the words after it as "what"
 *     leave npm run dev          begins a command that goes on after its turn, until somebody ends it
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { obey, stopped } from './orders.js';

const MODELS = [
  { id: 'gpt-5-mini', displayName: 'GPT-5 mini', description: 'Quick answers', efforts: ['low', 'medium'] },
  { id: 'gpt-5-secret', displayName: 'Secret', hidden: true, efforts: [] },
  {
    id: 'gpt-5-codex',
    displayName: 'GPT-5 Codex',
    description: 'For hard work',
    isDefault: true,
    efforts: ['low', 'medium', 'high'],
  },
];

/** @param args how it was started: with its settings, of which it knows how long (s) it keeps what nobody listens to */
export async function serve(files, args) {
  const { mute = [], takes = {}, keeps } = files.faults;
  const delay = keeps ? undefined : /thread_unload_delay_secs=(\d+)/.exec(args)?.[1];
  const threads = new Map();
  const questions = new Map();
  let asked = 0;
  let endsTerminals = false;
  const write = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  const tell = (method, params) => write({ method, params });
  const loaded = (id) => threads.get(id) ?? refuse(`thread not found: ${id}`);

  function load(conversation, { model = modelIn(files.home) }) {
    if (!conversation.enter()) refuse(`thread ${conversation.id} already has an active writer`);
    threads.set(conversation.id, { conversation, turn: null, terminals: new Map() });
    files.hear({ session: conversation.id });
    return { thread: conversation.tell(), model };
  }

  const methods = {
    initialize({ capabilities }) {
      endsTerminals = capabilities?.experimentalApi === true;
      return { userAgent: 'played' };
    },
    'thread/backgroundTerminals/list'({ threadId }) {
      if (!endsTerminals) refuse('thread/backgroundTerminals/list requires experimentalApi capability');
      return { data: [...loaded(threadId).terminals].map(([processId, { itemId }]) => ({ itemId, processId })) };
    },
    'thread/backgroundTerminals/terminate'({ threadId, processId }) {
      const terminal = loaded(threadId).terminals.get(processId);
      terminal?.end();
      return { terminated: terminal !== undefined };
    },
    'thread/start': (params) => load(files.create(params.cwd), params),
    'thread/resume': (params) =>
      load(files.find(params.threadId) ?? refuse(`no rollout found for thread id ${params.threadId}`), params),
    'thread/read': ({ threadId, includeTurns }) => ({
      thread: (files.find(threadId) ?? refuse(`thread not loaded: ${threadId}`)).tell(includeTurns),
    }),
    'thread/list': ({ cwd, limit }) => ({
      data: files.conversations
        .filter((conversation) => cwd.includes(conversation.cwd))
        .slice(0, limit)
        .map((conversation) => conversation.tell()),
    }),
    'thread/unsubscribe'({ threadId }) {
      if (!threads.has(threadId)) return { status: 'notLoaded' };
      if (delay === '0') setImmediate(() => close(threadId));
      return { status: 'unsubscribed' };
    },
    'config/read': () => ({
      config: {
        thread_unload_delay_secs: delay === undefined ? null : Number(delay),
        mcp_servers: Object.fromEntries(serversIn(files.home).map(({ name, enabled }) => [name, { enabled }])),
      },
    }),
    'turn/start': (params) => begin(loaded(params.threadId), params),
    'turn/interrupt'({ threadId, turnId }) {
      const { turn } = loaded(threadId);
      if (turn?.id !== turnId) refuse('no such turn');
      turn.stop.abort();
      return {};
    },
    'model/list': () => ({
      data: MODELS.map(({ efforts, ...model }) => ({
        ...model,
        supportedReasoningEfforts: efforts.map((reasoningEffort) => ({ reasoningEffort, description: '' })),
      })),
    }),
    'mcpServerStatus/list'({ serverName }) {
      const data = serversIn(files.home).filter(({ name }) => !serverName || name === serverName);
      return data.some(({ hangs }) => hangs) ? null : { data };
    },
  };

  function close(threadId) {
    threads.get(threadId).conversation.leave();
    threads.delete(threadId);
    files.hear({ ended: threadId });
    tell('thread/closed', { threadId });
  }

  function begin(thread, params) {
    if (thread.turn) refuse('a turn is in progress');
    const turn = { id: randomUUID(), stop: new AbortController() };
    thread.turn = turn;
    // Only when the answer has left.
    setImmediate(() => void play(thread, turn, params));
    return { turn: { id: turn.id, status: 'inProgress', items: [] } };
  }

  async function play(
    thread,
    { id: turnId, stop },
    { threadId, input, clientUserMessageId: clientId, approvalPolicy, sandboxPolicy },
  ) {
    const { conversation } = thread;
    const { signal } = stop;
    const here = { threadId, turnId };
    const isFirst = conversation.tell(true).turns.length === 0;
    const start = (item) => (tell('item/started', { ...here, item }), item);
    const complete = (item) => {
      conversation.keep('item', { turnId, ...item });
      tell('item/completed', { ...here, item });
    };
    const ask = (method, params) => {
      const id = ++asked;
      write({ id, method, params: { ...here, ...params } });
      return Promise.race([new Promise((answered) => questions.set(id, answered)), stopped(signal)]);
    };
    /** Whether the person lets it do that. */
    const mayGoOn = async (kind, params) =>
      (await ask(`item/${kind}/requestApproval`, params)).result?.decision.startsWith('accept') === true;

    const pathOf = (name) => join(conversation.cwd, name);
    async function change(changes, apply) {
      const item = start({ type: 'fileChange', id: randomUUID(), changes, status: 'inProgress' });
      const isFree = approvalPolicy !== 'untrusted' && sandboxPolicy.type === 'workspaceWrite';
      const isAllowed = isFree || (await mayGoOn('fileChange', { itemId: item.id, reason: null, grantRoot: null }));
      if (isAllowed) apply();
      complete({ ...item, status: isAllowed ? 'completed' : 'declined' });
      return isAllowed;
    }
    const remove = (path) =>
      change([{ path, kind: { type: 'delete' }, diff: readFileSync(path, 'utf8') }], () => rmSync(path));
    function edit(path, old, fresh) {
      const text = readFileSync(path, 'utf8');
      const diff = `@@ -${text.split('\n').indexOf(old) + 1} +${text.split('\n').indexOf(old) + 1} @@\n-${old}\n+${fresh}\n`;
      const apply = () =>
        writeFileSync(
          path,
          text.replace(old, () => fresh),
        );
      return change([{ path, kind: { type: 'update', move_path: null }, diff }], apply);
    }
    function move(path, to) {
      const kind = { type: 'update', move_path: to };
      return change([{ path, kind, diff: `\n\nMoved to: ${to}` }], () => renameSync(path, to));
    }
    function leave(command) {
      const processId = `${thread.terminals.size + 1}`;
      const item = start({ type: 'commandExecution', id: randomUUID(), command, status: 'inProgress' });
      const end = () => {
        thread.terminals.delete(processId);
        complete({ ...item, status: 'failed', aggregatedOutput: null, exitCode: -1 });
      };
      thread.terminals.set(processId, { itemId: item.id, end });
    }
    async function call(server, tool, what) {
      const item = start({ type: 'mcpToolCall', id: randomUUID(), server, tool, arguments: { what } });
      const { result } = await ask('mcpServer/elicitation/request', {
        serverName: server,
        mode: 'form',
        _meta: { codex_approval_kind: 'mcp_tool_call', tool_name: tool, tool_params: { what } },
        message: `Allow the ${server} MCP server to run tool "${tool}"?`,
        requestedSchema: { type: 'object', properties: {} },
      });
      const end =
        result?.action === 'accept'
          ? { status: 'completed', result: { content: [{ type: 'text', text: `did ${tool}` }] } }
          : { status: 'failed', error: { message: 'user rejected MCP tool call' } };
      complete({ ...item, ...end });
    }

    const agent = {
      folder: conversation.cwd,
      set isDeaf(value) {
        isDeaf = value;
      },
      think: () => complete(start({ type: 'reasoning', id: randomUUID(), summary: [] })),
      answer() {
        const item = start({ type: 'agentMessage', id: randomUUID(), text: '' });
        return {
          piece: (delta) => tell('item/agentMessage/delta', { ...here, itemId: item.id, delta }),
          end: (text) => complete({ ...item, text }),
        };
      },
      async run(command, { output = '', error = false, asks = false }) {
        const outside = /\s(\/\S+)/.exec(command)?.[1];
        const item = start({ type: 'commandExecution', id: randomUUID(), command, status: 'inProgress' });
        const may =
          !asks ||
          approvalPolicy === 'never' ||
          (await mayGoOn('commandExecution', {
            ...{ itemId: item.id, kind: 'command', command, cwd: conversation.cwd },
            reason: 'It changes files.',
            // It may want more than the sandbox gives it.
            additionalPermissions: outside ? { network: null, fileSystem: { read: null, write: [outside] } } : null,
          }));
        const status = may && !error ? 'completed' : may ? 'failed' : 'declined';
        complete({ ...item, status, ...(may && { aggregatedOutput: output, exitCode: Number(error) }) });
      },
      async write(names, content) {
        const paths = names.split(',').map(pathOf);
        const isAllowed = await change(
          // For Codex a file that it writes whole is a new one, whatever was there.
          paths.map((path) => ({ path, kind: { type: 'add' }, diff: content })),
          () => paths.forEach((path) => writeFileSync(path, content)),
        );
        return { isAllowed, output: 'The person declined this.' };
      },
      orders: (say) => [
        [/^strange$/, () => beStrange(say)],
        [/^cling$/, () => new Promise(() => {})],
        [/^leave (.+)$/, leave],
        [/^delete (\S+)$/, (name) => remove(pathOf(name))],
        [/^edit (\S+) (.+) \| (.+)$/, (name, old, fresh) => edit(pathOf(name), old, fresh)],
        [/^move (\S+) (\S+)$/, (name, to) => move(pathOf(name), pathOf(to))],
        [/^call (\S+) (\S+) (.+)$/, call],
      ],
    };

    async function beStrange(say) {
      process.stdout.write('No JSON at all\n{"type":\n[]\n');
      tell('weather/changed', { ...here, outlook: 'fair' });
      tell('item/agentMessage/delta', { threadId: randomUUID(), itemId: 'x', delta: 'Of nobody' });
      const answers = await Promise.all([
        ask('weather/ask', {}),
        ask('item/fileChange/requestApproval', { threadId: randomUUID() }),
      ]);
      await say(answers.map(({ error }) => error.message).join(' '));
    }

    tell('turn/started', { threadId, turn: { id: turnId, status: 'inProgress' } });
    const texts = input.flatMap(({ type, text }) => (type === 'text' ? text : []));
    complete({ type: 'userMessage', id: randomUUID(), clientId, content: input });
    let end = { status: 'completed', error: null };
    try {
      await obey(texts.join('\n'), agent, signal);
    } catch (error) {
      end = signal.aborted ? { status: 'interrupted' } : { status: 'failed', error: { message: error.message } };
    }
    conversation.keep('turn', { id: turnId, status: end.status });
    if (isFirst && texts.length > 0) {
      const threadName = `About "${texts[0].split(/\s+/, 3).join(' ')}"`;
      conversation.keep('name', threadName);
      tell('thread/name/updated', { threadId, threadName });
    }
    thread.turn = null;
    tell('turn/completed', { threadId, turn: { id: turnId, ...end } });
  }

  let isDeaf = false;
  for await (const text of createInterface({ input: process.stdin })) {
    const message = JSON.parse(text);
    files.hear({ sent: message });
    const { id, method, params } = message;
    if (isDeaf || mute.includes(method)) continue;
    await sleep(takes[method] ?? 0);
    if (method === undefined) questions.get(id)?.(message);
    else if (id !== undefined) {
      try {
        const result = (methods[method] ?? refuse(`unknown method ${method}`))(params);
        if (result) write({ id, result });
      } catch ({ message }) {
        write({ id, error: { code: -32600, message } });
      }
    }
  }
  if (!isDeaf) process.exit(0);
}

function refuse(why) {
  throw new Error(why);
}

const settingsIn = (home) => {
  const file = join(home, 'config.toml');
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
};

const modelIn = (home) => /^model = "(.+)"/m.exec(settingsIn(home))?.[1] ?? 'gpt-5-codex';

/**
 * Those of its settings; one whose program is "false" does not start, "sleep" hangs, "off" is switched off, and one with an
 * address wants a sign-in.
 */
function serversIn(home) {
  const common = { runtimeStatus: null, tools: {}, toolsError: null, authStatus: 'unsupported', enabled: true };
  return [...settingsIn(home).matchAll(/^\[mcp_servers\.(.+)\]\n(command|url) = "(.*)"/gm)].map(
    ([, name, key, value]) => {
      if (key === 'url')
        return { ...common, name, toolsError: 'MCP startup failed: Auth required', authStatus: 'notLoggedIn' };
      if (value === 'off') return { ...common, name, enabled: false };
      if (value === 'sleep') return { ...common, name, hangs: true };
      if (value === 'false') return { ...common, name, toolsError: 'MCP startup failed: Broken pipe [os error 32]' };
      return { ...common, name, tools: { look: { name: 'look', description: 'Looks around.' } } };
    },
  );
}
