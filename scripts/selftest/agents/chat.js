/**
 * Plays Claude Code for a chat: streaming JSON on standard input and output. What it does stands in the message: see
 * orders.js. These orders it alone knows:
 *
 *     choose Which one? A / B    a question with choices, and says what was chosen
 *     plan First this, then that shows a plan to be agreed to
 *     skill review               wants to use a skill
 *     job npm run dev            runs that in the background from now on
 *     hook make                  asks to run that, and a hook of the person's says yes
 *     strange                    writes what nobody knows, asks what no chat answers, and says the answer
 *     /clear                     goes on in another conversation
 *
 * It can also be asked about its models and its servers, which played-servers.js has.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { obey, stopped } from './orders.js';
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
  // Who is not told goes by the person's settings.
  let { '--permission-mode': mode = files.usualMode, '--model': model = 'claude-opus-4-6' } = {
    '--permission-mode': option('--permission-mode'),
    '--model': option('--model'),
  };
  const resumed = option('--resume');
  if (Boolean(resumed) !== files.isBegun) {
    console.error(resumed ? `No conversation found with session ID: ${resumed}` : 'Session ID is already in use.');
    process.exit(1);
  }
  files.entrypoint = 'sdk-cli';
  files.begin();
  process.on('SIGTERM', () => agent.isDeaf || files.leave());

  const questions = new Map();
  let turn = new AbortController();
  const send = (line) => process.stdout.write(`${JSON.stringify({ ...line, session_id: files.session })}\n`);
  const stream = (event) => send({ type: 'stream_event', event, parent_tool_use_id: null });
  const tell = (line) => {
    files.keep(line);
    send({ ...line, parent_tool_use_id: null });
  };
  const assistant = (block, id = `msg_${randomUUID()}`) =>
    tell({ type: 'assistant', message: { id, role: 'assistant', model, content: [block] } });

  function answer() {
    const id = `msg_${randomUUID()}`;
    stream({ type: 'message_start', message: { id, role: 'assistant', content: [] } });
    stream({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
    return {
      piece: (text) => stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } }),
      end(text) {
        assistant({ type: 'text', text }, id);
        stream({ type: 'content_block_stop', index: 0 });
        stream({ type: 'message_stop' });
      },
    };
  }

  function turnTo(next) {
    mode = next;
    send({ type: 'system', subtype: 'status', status: null, permissionMode: mode });
  }

  /** Asks the person, and waits as long as that takes. */
  async function ask(request) {
    const request_id = randomUUID();
    send({ type: 'control_request', request_id, request });
    const answer = new Promise((answered) => questions.set(request_id, answered));
    return Promise.race([answer, stopped(turn.signal)]);
  }

  async function step(name, input, use, asks = false) {
    const id = `toolu_${randomUUID()}`;
    assistant({ type: 'tool_use', id, name, input });
    const suggestions = name === 'Write' ? [{ type: 'setMode', mode: 'acceptEdits', destination: 'session' }] : [];
    const request = { subtype: 'can_use_tool', tool_name: name, input, permission_suggestions: suggestions };
    const answer = asks ? (await ask(request)).response : { behavior: 'allow', updatedInput: input };
    for (const change of answer.updatedPermissions ?? []) if (change.type === 'setMode') turnTo(change.mode);
    const isAllowed = answer.behavior === 'allow';
    if (isAllowed && name === 'ExitPlanMode') turnTo('default');
    const { output, error = !isAllowed } = isAllowed ? use(answer.updatedInput) : { output: answer.message };
    const content = [{ type: 'tool_result', tool_use_id: id, content: output, is_error: error }];
    const result = { type: 'user', message: { role: 'user', content } };
    const decision = { decision: isAllowed ? 'accept' : 'reject' };
    files.keep({ ...result, permissionDecision: decision });
    send({ ...result, parent_tool_use_id: null, tool_result_meta: [{ id, permission_decision: decision }] });
    return { isAllowed, output };
  }

  function write(name, content) {
    const save = (input) => {
      writeFileSync(input.file_path, input.content);
      return { output: `File created at ${input.file_path}` };
    };
    return step('Write', { file_path: resolve(name), content }, save, mode !== 'acceptEdits');
  }

  async function choose(say, question, choices) {
    const options = choices.split(' / ').map((label) => ({ label, description: `What ${label} means` }));
    const input = { questions: [{ question, header: 'Choice', options, multiSelect: false }] };
    const chosen = ({ answers }) => ({ output: JSON.stringify(answers ?? null) });
    await say(`Chosen: ${(await step('AskUserQuestion', input, chosen, true)).output}`);
  }

  async function beStrange(say) {
    process.stdout.write('No JSON at all\n{"type":\n[]\n');
    send({ type: 'weather', outlook: 'fair' });
    const answers = await Promise.all([
      ask({ subtype: 'hook_callback', callback_id: 'x' }),
      ask({ subtype: 'can_use_tool', input: {} }),
    ]);
    await say(answers.map(({ error }) => error).join(' '));
  }

  function askHook(command) {
    void ask({ subtype: 'can_use_tool', tool_name: 'Bash', input: { command } }).catch(() => {});
    const [request_id] = [...questions.keys()].slice(-1);
    send({ type: 'control_cancel_request', request_id });
    return step('Bash', { command }, () => ({ output: 'Made.' }));
  }

  const tasks = [];
  const tellTasks = () => send({ type: 'system', subtype: 'background_tasks_changed', tasks });
  function begin(command) {
    const task = { task_id: randomUUID(), task_type: 'local_bash', description: 'Runs it' };
    const id = `toolu_${randomUUID()}`;
    assistant({ type: 'tool_use', id, name: 'Bash', input: { command, run_in_background: true } });
    tasks.push(task);
    tellTasks();
    send({ type: 'system', subtype: 'task_started', task_id: task.task_id, tool_use_id: id });
  }

  const agent = {
    folder: '.',
    isDeaf: false,
    answer,
    write,
    run: (command, { output = '', error = false, asks }) => step('Bash', { command }, () => ({ output, error }), asks),
    think: () => stream({ type: 'content_block_start', index: 0, content_block: { type: 'thinking' } }),
    orders: (say) => [
      [/^choose (.+\?) (.+)$/, (question, choices) => choose(say, question, choices)],
      [/^plan (.+)$/, (plan) => step('ExitPlanMode', { plan }, () => ({ output: 'Agreed.' }), true)],
      [/^skill (.+)$/, (skill) => step('Skill', { skill }, () => ({ output: `Launching skill: ${skill}` }), true)],
      [/^job (.+)$/, begin],
      [/^hook (.+)$/, askHook],
      [/^strange$/, () => beStrange(say)],
    ],
  };

  async function take({ uuid, message: { content } }) {
    turn = new AbortController();
    const text = content.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
    const isCleared = text === '/clear';
    if (isCleared) files.clear(uuid);
    else files.keep({ type: 'user', uuid, message: { role: 'user', content } });
    send({ type: 'system', subtype: 'init', model, permissionMode: mode, cwd: process.cwd(), tools: [] });
    try {
      if (!isCleared) await obey(text, agent, turn.signal);
      send({ type: 'result', subtype: 'success', is_error: false, result: '' });
    } catch (error) {
      if (turn.signal.aborted) send({ type: 'result', subtype: 'error_during_execution', is_error: true, errors: [] });
      else send({ type: 'result', subtype: 'success', is_error: true, result: error.message });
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
    else if (subtype === 'set_permission_mode') {
      if (request.mode === 'auto' && files.usualMode !== 'auto')
        return { subtype: 'error', request_id, error: 'Cannot set permission mode to auto: disabled by settings' };
      turnTo(request.mode);
    } else if (subtype === 'stop_task') {
      tasks.splice(tasks.findIndex(({ task_id: id }) => id === request.task_id) >>> 0, 1);
      tellTasks();
    } else if (subtype === 'set_model') model = request.model ?? 'claude-opus-4-6';
    else if (subtype !== 'apply_flag_settings') return { subtype: 'error', request_id, error: `Unknown: ${subtype}` };
    return { subtype: 'success', request_id, response: {} };
  }

  let last = Promise.resolve();
  for await (const text of createInterface({ input: process.stdin })) {
    const line = JSON.parse(text);
    files.hear({ sent: line });
    if (agent.isDeaf) continue;
    // As the real one: it hears nobody while it connects a server.
    await servers.connecting;
    if (line.type === 'user') last = last.then(() => take(line));
    else if (line.type === 'control_response') questions.get(line.response.request_id)?.(line.response);
    else if (line.type === 'control_request')
      void control(line).then((response) => send({ type: 'control_response', response }));
  }
  if (!agent.isDeaf) await files.leave();
}
