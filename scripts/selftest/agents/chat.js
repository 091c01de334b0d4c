/**
 * Plays Claude Code for a chat: streaming JSON on standard input and output. What it does stands in the message, one
 * order a line; orders joined by " & " are done at the same time:
 *
 *     say Some **text**          streams it, word by word; "\n" begins a line
 *     hold One half | the other  streams the first half; the other once a file "go" is in the chat's folder
 *     stream 20000               so many words, 2,000 a second
 *     think                      reasons, and says nothing of it
 *     run make test | All well   a step with that output; `fail make | No rule` one that went wrong
 *     steps 500                  so many of them at once
 *     write notes.txt 30000      asks to write a file of so many characters, and writes what it is then told to
 *     choose Which one? A / B    a question with choices, and says what was chosen
 *     plan First this, then that shows a plan to be agreed to
 *     strange                    writes what nobody knows, asks what no chat answers, and says the answer
 *     refuse Out of credit       ends the turn with that error
 *     crash Out of memory        ends with code 1 and that on its standard error; `die` is killed
 *     silent                     says nothing until it is stopped; `deaf` hears neither that nor its own end
 *
 * It can also be asked about its models and its servers, which played-servers.js has.
 *
 * "Please write a file" writes smoke.txt. Any other message is answered with "Stand-in reply to" and its text.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { PlayedServers } from './played-servers.js';

const EFFORTS = ['low', 'medium', 'high', 'max'];
const thinks = { supportsEffort: true, supportedEffortLevels: EFFORTS };
const MODELS = [
  {
    value: 'default',
    displayName: 'Default (recommended)',
    description: 'Opus 4.6 · Most capable for hard work',
    ...thinks,
  },
  { value: 'sonnet', displayName: 'Sonnet', description: 'Sonnet 4.6 · For everyday tasks', ...thinks },
  { value: 'haiku', displayName: 'Haiku', description: 'Haiku 4.5 · Quick answers' },
  { value: 'claude-opus-4-5', displayName: 'Opus 4.5', description: 'The one before', ...thinks },
  { value: 'claude-sonnet-4-5[1m]', displayName: 'Sonnet 4.5 (1M context)', description: 'For long sessions' },
];

export async function chat(args, files) {
  const option = (name) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);
  let { '--permission-mode': mode = 'default', '--model': model = 'claude-opus-4-6' } = {
    '--permission-mode': option('--permission-mode'),
    '--model': option('--model'),
  };
  const resumed = option('--resume');
  if (Boolean(resumed) !== files.isBegun) {
    console.error(resumed ? `No conversation found with session ID: ${resumed}` : 'Session ID is already in use.');
    process.exit(1);
  }
  files.entrypoint = 'sdk-cli';

  const questions = new Map();
  let turn = new AbortController();
  let deaf = false;
  const write = (line) => process.stdout.write(`${JSON.stringify({ ...line, session_id: files.session })}\n`);
  const stream = (event) => write({ type: 'stream_event', event, parent_tool_use_id: null });
  const tell = (line) => {
    files.keep(line);
    write({ ...line, parent_tool_use_id: null });
  };
  const assistant = (block, id = `msg_${randomUUID()}`) =>
    tell({ type: 'assistant', message: { id, role: 'assistant', model, content: [block] } });
  const stopped = () =>
    new Promise((_, reject) =>
      turn.signal.addEventListener('abort', () => reject(new Error('Stopped')), { once: true }),
    );
  const pause = (ms) => sleep(ms, null, { signal: turn.signal });

  async function say(text, rest = '', perSecond = 200) {
    const id = `msg_${randomUUID()}`;
    stream({ type: 'message_start', message: { id, role: 'assistant', content: [] } });
    stream({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
    for (const part of [text, rest]) {
      if (part === rest && rest) while (!existsSync('go')) await pause(20);
      const words = part.match(/\s*\S+\s*$|\s*\S+/g) ?? [];
      const began = Date.now();
      for (let at = 0; at < words.length; await pause(5)) {
        const due = 1 + Math.floor(((Date.now() - began) * perSecond) / 1000);
        for (; at < words.length && at < due; at++)
          stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: words[at] } });
      }
    }
    assistant({ type: 'text', text: text + rest }, id);
    stream({ type: 'content_block_stop', index: 0 });
    stream({ type: 'message_stop' });
  }

  /** Asks the person, and waits as long as that takes. */
  async function ask(request) {
    const request_id = randomUUID();
    write({ type: 'control_request', request_id, request });
    const answer = new Promise((answered) => questions.set(request_id, answered));
    return Promise.race([answer, stopped()]);
  }

  async function step(name, input, use, asks = false) {
    const id = `toolu_${randomUUID()}`;
    assistant({ type: 'tool_use', id, name, input });
    const suggestions = name === 'Write' ? [{ type: 'setMode', mode: 'acceptEdits', destination: 'session' }] : [];
    const request = { subtype: 'can_use_tool', tool_name: name, input, permission_suggestions: suggestions };
    const answer = asks ? (await ask(request)).response : { behavior: 'allow', updatedInput: input };
    for (const change of answer.updatedPermissions ?? []) if (change.type === 'setMode') mode = change.mode;
    const isAllowed = answer.behavior === 'allow';
    const { output, error = !isAllowed } = isAllowed ? use(answer.updatedInput) : { output: answer.message };
    const content = [{ type: 'tool_result', tool_use_id: id, content: output, is_error: error }];
    tell({ type: 'user', message: { role: 'user', content } });
    return { isAllowed, output };
  }

  const run = (command, output = '', error = false) => step('Bash', { command }, () => ({ output, error }));

  async function writeFile(name, length) {
    const content = 'A line of this file.\n'.repeat(length / 21 + 1).slice(0, length);
    const save = (input) => {
      writeFileSync(input.file_path, input.content);
      return { output: `File created at ${input.file_path}` };
    };
    const { isAllowed, output } = await step(
      'Write',
      { file_path: resolve(name), content },
      save,
      mode !== 'acceptEdits',
    );
    await say(isAllowed ? `Wrote ${name}.` : `Did not write ${name}: ${output}`);
  }

  async function choose(question, choices) {
    const options = choices.split(' / ').map((label) => ({ label, description: `What ${label} means` }));
    const input = { questions: [{ question, header: 'Choice', options, multiSelect: false }] };
    const chosen = ({ answers }) => ({ output: JSON.stringify(answers ?? null) });
    await say(`Chosen: ${(await step('AskUserQuestion', input, chosen, true)).output}`);
  }

  async function beStrange() {
    process.stdout.write('No JSON at all\n{"type":\n[]\n');
    write({ type: 'weather', outlook: 'fair' });
    const answers = await Promise.all([
      ask({ subtype: 'hook_callback', callback_id: 'x' }),
      ask({ subtype: 'can_use_tool', input: {} }),
    ]);
    await say(answers.map(({ error }) => error).join(' '));
  }

  const orders = [
    [/^say (.+)$/, (text) => say(text.replaceAll('\\n', '\n'))],
    [/^hold (.+?)\|(.+)$/, say],
    [/^stream (\d+)$/, (count) => say(Array.from({ length: count }, wordOf).join(''), '', 2_000)],
    [/^think$/, () => stream({ type: 'content_block_start', index: 0, content_block: { type: 'thinking' } })],
    [/^run (.+?)(?: \| (.+))?$/, (command, output) => run(command, output)],
    [/^fail (.+?)(?: \| (.+))?$/, (command, output) => run(command, output, true)],
    [/^steps (\d+)$/, (count) => Promise.all(Array.from({ length: count }, (_, at) => run(`step ${at + 1}`, 'done')))],
    [/^write (\S+) (\d+)$/, (name, length) => writeFile(name, Number(length))],
    [/^Please write a file$/, () => writeFile('smoke.txt', 100)],
    [/^choose (.+\?) (.+)$/, choose],
    [/^plan (.+)$/, (plan) => step('ExitPlanMode', { plan }, () => ({ output: 'Agreed.' }), true)],
    [/^strange$/, beStrange],
    [/^refuse (.+)$/, (why) => Promise.reject(new Error(why))],
    [/^crash (.+)$/, (why) => (console.error(`Something went wrong:\n${why}`), process.exit(1))],
    [/^die$/, () => (process.kill(process.pid, 'SIGKILL'), stopped())],
    [/^silent$/, stopped],
    [/^deaf$/, () => ((deaf = true), process.on('SIGTERM', () => {}), setInterval(() => {}, 1_000), stopped())],
  ];
  const wordOf = (_, at) => `word${at}${at % 60 === 59 ? '.\n\n' : ' '}`;
  const orderIn = (text) => {
    const order = orders.find(([pattern]) => pattern.test(text));
    return order && (() => order[1](...order[0].exec(text).slice(1)));
  };

  async function take(content) {
    turn = new AbortController();
    files.keep({ type: 'user', message: { role: 'user', content } });
    write({ type: 'system', subtype: 'init', model, permissionMode: mode, cwd: process.cwd(), tools: [] });
    const text = content.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
    const rows = text.split('\n').map((row) => row.split(' & ').map(orderIn));
    try {
      if (rows.flat().every(Boolean)) for (const row of rows) await Promise.all(row.map((order) => order()));
      else await say(`Stand-in reply to ${text}`);
      write({ type: 'result', subtype: 'success', is_error: false, result: '' });
    } catch (error) {
      if (turn.signal.aborted) write({ type: 'result', subtype: 'error_during_execution', is_error: true, errors: [] });
      else write({ type: 'result', subtype: 'success', is_error: true, result: error.message });
    }
  }

  const servers = new PlayedServers(files.home);
  const about = {
    initialize: () => ({ models: MODELS, commands: [] }),
    mcp_status: () => ({ mcpServers: servers.status() }),
    mcp_toggle: ({ serverName, enabled }) => servers.toggle(serverName, enabled),
    mcp_reconnect: ({ serverName }) => servers.reconnect(serverName),
    mcp_authenticate: ({ serverName }) => servers.authenticate(serverName),
  };

  async function control({ request_id, request }) {
    const { subtype } = request;
    if (subtype in about) {
      if (files.faults.mute) await new Promise(() => {});
      try {
        return { subtype: 'success', request_id, response: (await about[subtype](request)) ?? {} };
      } catch (error) {
        return { subtype: 'error', request_id, error: error.message };
      }
    }
    if (subtype === 'interrupt') turn.abort();
    else if (subtype === 'set_permission_mode') mode = request.mode;
    else if (subtype === 'set_model') model = request.model ?? 'claude-opus-4-6';
    else if (subtype !== 'apply_flag_settings') return { subtype: 'error', request_id, error: `Unknown: ${subtype}` };
    return { subtype: 'success', request_id, response: {} };
  }

  let last = Promise.resolve();
  for await (const text of createInterface({ input: process.stdin })) {
    const line = JSON.parse(text);
    files.hear({ sent: line });
    if (deaf) continue;
    if (line.type === 'user') last = last.then(() => take(line.message.content));
    else if (line.type === 'control_response') questions.get(line.response.request_id)?.(line.response);
    else if (line.type === 'control_request')
      void control(line).then((response) => write({ type: 'control_response', response }));
  }
  if (!deaf) process.exit(0);
}
