import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { claudeContext, claudeWindow } from './claude-context.ts';
import { claudeSessionOf, claudeSessions, hasConversation, modeOf, summariseTranscript } from './claude-sessions.ts';
import { agentContext } from './context.ts';
import { subagentsOf } from './subagents.ts';

const lines = (...entries: object[]) => entries.map((entry) => JSON.stringify(entry) + '\n').join('');
const newHome = () => mkdtempSync(join(tmpdir(), 'tarvik-agents-'));
const SESSION = '11111111-2222-3333-4444-555555555555';

/** Writes a file below a home; `age` is how long ago (ms) it was written last. */
function put(home: string, path: string, content: string | object, age = 0): void {
  const file = join(home, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  const written = (Date.now() - age) / 1000;
  utimesSync(file, written, written);
}

const used = (tokens: number, model = 'claude-sonnet-5', more: object = {}) => ({
  type: 'assistant',
  message: { model, usage: { input_tokens: tokens, output_tokens: 1 } },
  ...more,
});

test.each([
  ['claude-opus-4-6', 1_000_000],
  ['claude-opus-4-5', 200_000],
  ['claude-opus-4-20250514', 200_000],
  ['claude-sonnet-5', 1_000_000],
  ['claude-haiku-4-5', 200_000],
  ['anything[1M]', 1_000_000],
])('%s takes %i tokens', (model, total) => expect(claudeWindow(model)).toBe(total));

test('the context is that of the main conversation, newest first', () => {
  const text = lines(
    used(10),
    used(20, 'claude-opus-4-5-20251101[1m]'),
    used(99, 'claude-opus-4-6', { isSidechain: true }),
    used(99, '<synthetic>'),
    { type: 'assistant', message: { model: 'x', usage: {} } },
  );
  expect(claudeContext(text)).toEqual({ model: 'claude-opus-4-5', used: 21, total: 1_000_000 });
  expect(claudeContext('{"type":"assistant","usage" cut')).toBeNull();
});

test('contexts are found through the files of running agents', async () => {
  const [claude, codex] = [newHome(), newHome()];
  const homes = { claude, codex };
  const ask = (agent: string, pid: number | null, cwd: string) => agentContext({ agent, pid, cwd }, homes);
  const record = { sessionId: SESSION, cwd: '/a/b.c', startedAt: 1 };
  put(claude, `sessions/${process.pid}.json`, { ...record, pid: process.pid, updatedAt: 5 });
  // The only use lies further from the end than the first look reaches.
  put(claude, `projects/-a-b-c/${SESSION}.jsonl`, lines(used(7)) + `${'x'.repeat(600 * 1024)}\n`);
  expect(await ask('claude', process.pid, '/elsewhere')).toMatchObject({ used: 8 });
  expect(await ask('claude', null, '/a/b.c/')).toMatchObject({ used: 8 });
  expect(await ask('claude', null, '/a')).toBeNull();
  // It goes on elsewhere, and is written down where it began.
  put(claude, `sessions/${process.pid}.json`, { ...record, cwd: '/moved', pid: process.pid });
  expect(await ask('claude', process.pid, '/moved')).toMatchObject({ used: 8 });

  const now = new Date();
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'));
  const info = { last_token_usage: { input_tokens: 3, output_tokens: 4 }, model_context_window: 100 };
  const rollout = (cwd: string, ...more: object[]) => lines({ type: 'session_meta', payload: { cwd } }, ...more);
  put(codex, `sessions/${day.join('/')}/new.jsonl`, rollout('/other'));
  const turns = [{ type: 'turn_context', payload: { model: 'gpt' } }, { payload: { type: 'token_count', info } }];
  put(codex, `sessions/${day.join('/')}/old.jsonl`, rollout('/a', ...turns), 5_000);
  expect(await ask('codex', null, '/a')).toEqual({ model: 'gpt', used: 7, total: 100 });
  expect([await ask('codex', null, '/b'), await ask('cat', null, '/a')]).toEqual([null, null]);
});

test('a record that a killed agent left does not speak for the process that has its number now', async () => {
  const home = newHome();
  const record = { pid: process.pid, sessionId: SESSION, cwd: '/a', startedAt: 1 };
  put(home, `sessions/${process.pid}.json`, record, 24 * 60 * 60_000);
  put(home, `projects/-a/${SESSION}.jsonl`, lines({ type: 'user', message: { content: 'Hello' } }));
  expect(await claudeSessionOf(process.pid, home)).toBeNull();
  expect(await claudeSessions('/a', home)).toMatchObject([{ id: SESSION, title: 'Hello', live: false }]);
  put(home, `sessions/${process.pid}.json`, record);
  // Its folder may have been moved since it wrote that down.
  expect(await claudeSessionOf(process.pid, home)).toEqual({ id: SESSION, cwd: process.cwd(), startedAt: 1 });
  put(home, `sessions/${process.pid}.json`, { ...record, cwd: home });
  expect(await claudeSessionOf(process.pid, home)).toMatchObject({ cwd: home });
  expect(await claudeSessions('/a', home)).toMatchObject([{ live: true }]);
});

const user = (content: unknown, more: object = {}) => ({ type: 'user', message: { content }, ...more });

test.each<[string, object[], object[], object]>([
  [
    'what the machinery put in is nobody’s prompt',
    [
      user('<system-reminder>x'),
      user('<task-notification>x'),
      user('meta', { isMeta: true }),
      user([{ type: 'text', text: ' Fix\n  it ' }]),
    ],
    [],
    { title: 'Fix it', lastPrompt: null },
  ],
  [
    'a title that somebody gave wins',
    [user('First')],
    [
      { type: 'custom-title', customTitle: 'Mine' },
      { type: 'ai-title', aiTitle: 'Its' },
      { type: 'summary', summary: 'Sum' },
      { type: 'last-prompt', lastPrompt: 'Last' },
    ],
    { title: 'Mine', lastPrompt: 'Last' },
  ],
  [
    'the branch is the last one it was on, but for subagents',
    [user('x', { gitBranch: 'one', cwd: '/a', entrypoint: 'cli' })],
    [{ gitBranch: 'two' }, { gitBranch: 'three', isSidechain: true }],
    { branch: 'two', cwd: '/a', entrypoint: 'cli' },
  ],
  ['a detached checkout is on none', [user('x', { gitBranch: 'one' })], [{ gitBranch: 'HEAD' }], { branch: null }],
  ['long texts are cut', [user('y'.repeat(300))], [], { title: `${'y'.repeat(199)}…` }],
])('of a conversation, %s', (_, head, tail, summary) => {
  expect(summariseTranscript(lines(...head), `cut"}\n${lines(...tail)}`)).toMatchObject(summary);
});

test('a folder lists its newest conversations, and none of a folder that shares its name', async () => {
  const home = newHome();
  for (let at = 0; at < 100; at++)
    put(home, `projects/-a-b/${at}.jsonl`, lines(user(`Prompt ${at}`, { cwd: at % 2 ? '/a/b' : '/a-b' })), at * 1_000);
  put(home, 'projects/-a-b/empty.jsonl', '');
  const listed = await claudeSessions('/a/b', home);
  expect(listed.map(({ title }) => title)).toEqual(Array.from({ length: 40 }, (_, at) => `Prompt ${at * 2 + 1}`));
});

test('an agent that nobody has talked to yet is in no conversation', async () => {
  const home = newHome();
  put(home, `projects/-a/${SESSION}.jsonl`, lines(user('Hello')));
  const other = SESSION.replaceAll('1', '2');
  const asked = [SESSION, other, `../-a/${SESSION}`].map((id) => hasConversation(id, home));
  expect(await Promise.all(asked)).toEqual([true, false, false]);
});

test('a conversation goes on in the mode that it was in last', async () => {
  const home = newHome();
  const told = (permissionMode: string) => ({ type: 'permission-mode', permissionMode });
  const modeAfter = async (...entries: object[]) => {
    put(home, `projects/-a/${SESSION}.jsonl`, lines(...entries));
    return modeOf(SESSION, home);
  };
  const quote = user('It says {"permissionMode":"auto"} here');
  expect(await modeAfter(told('auto'), { ...user('Hello'), permissionMode: 'default' }, quote)).toBe('default');
  expect(await modeAfter(told('default'), told('bypassPermissions'))).toBeNull();
  expect(await modeAfter(user('Hello'))).toBeNull();
});

test('subagents are those that still work, with everybody above them', async () => {
  const home = newHome();
  const startedAt = Date.now() - 1_000;
  put(home, `sessions/${process.pid}.json`, { pid: process.pid, sessionId: SESSION, cwd: '/a', startedAt });
  const add = (id: string, meta: object, last: object = {}, age = 0) => {
    // Not where the conversation's folder would have it.
    const folder = `projects/elsewhere/${SESSION}/subagents`;
    put(home, `${folder}/agent-${id}.meta.json`, { agentType: 'helper', ...meta });
    put(home, `${folder}/agent-${id}.jsonl`, lines(last), age);
  };
  add('done', { description: 'Outer', finished: true });
  add('outer', { description: ' Middle ', parentAgentId: 'done' });
  add('inner', { parentAgentId: 'outer', name: 'Ann' });
  add('loop', { parentAgentId: 'loop' });
  add('stopped', { stoppedByUser: true });
  add('ended', {}, { type: 'assistant', message: { stop_reason: 'end_turn' } });
  add('told', {}, { text: 'Report delivered to your caller' });
  add('quiet', {}, {}, 11 * 60_000);
  const found = await subagentsOf(process.pid, Date.now(), home);
  expect(found.map(({ id, ancestors }) => [id, ...ancestors.map(({ description }) => description)]).sort()).toEqual([
    ['inner', 'Outer', 'Middle'],
    ['loop'],
    ['outer', 'Outer'],
  ]);
  expect(found.find(({ id }) => id === 'inner')).toMatchObject({ type: 'helper', name: 'Ann', parent: 'outer' });
  expect(found.find(({ id }) => id === 'inner')!.ancestors[0]!.ended).toEqual(expect.any(Number));
  // After the conversation was resumed they belong to a process that is gone.
  const later = { pid: process.pid, sessionId: SESSION, cwd: '/a', startedAt: Date.now() + 10_000 };
  put(home, `sessions/${process.pid}.json`, later);
  expect(await subagentsOf(process.pid, Date.now(), home)).toEqual([]);
});
