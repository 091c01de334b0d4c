import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { ChatImage, ChatSendOptions } from '../../shared/chats.ts';
import { CodexAgents } from './codex-agents.ts';
import { foldersIn, Listener, playAgent } from './fake-agents.ts';

const { root, home, program, heard } = playAgent('codex');
const OPTIONS: ChatSendOptions = { session: '', model: null, effort: null, mode: 'default', folders: [] };
const begun: CodexAgents[] = [];
afterAll(() => Promise.all(begun.map((agents) => agents.stopAll())));

/** Codex as one run of Tarvik has it. */
function begin({ installed = true, limit = 30_000 } = {}) {
  const page = new Listener();
  const agents = new CodexAgents({
    program: async () => (installed ? program : null),
    folders: foldersIn(root),
    emit: page.emit,
    home: root,
    version: '1.2.3',
    limit,
  });
  begun.push(agents);
  return {
    agents,
    openChat: (id: string = randomUUID()) => ({
      ...page.to(id),
      id,
      folder: join(root, 'chats', id),
      send: (text: string, options: Partial<ChatSendOptions> = {}, images: ChatImage[] = []) =>
        agents.send(id, text, { ...OPTIONS, ...options }, images),
    }),
  };
}

const asked = (method: string, thread: string) =>
  heard().flatMap(({ sent }) => (sent?.method === method && sent.params.threadId === thread ? [sent.params] : []));

/** Begins a conversation, and answers its id. */
async function talk(
  chat: Pick<ReturnType<ReturnType<typeof begin>['openChat']>, 'send'>,
  text: string,
): Promise<string> {
  const sent = await chat.send(text);
  if (!sent.ok) throw new Error(sent.error);
  return sent.session!;
}

test('one server carries the conversations of all chats, and the next one goes on with them', async () => {
  const { agents, openChat } = begin();
  const [chat, other] = [openChat(), openChat()];
  const [session] = await Promise.all([talk(chat, 'say Some words'), talk(other, 'run make | All well')]);
  await Promise.all([chat.until('done'), other.until('done')]);
  expect(heard().filter(({ args }) => args)).toHaveLength(1);
  expect(chat.events()[0]).toEqual({ kind: 'session', session, model: 'gpt-5-codex', mode: 'default' });
  expect(chat.streamed()).toBe('Some words');
  expect(chat.said()).toEqual(['Some words']);
  expect(chat.all('title')).toEqual([{ kind: 'title', title: 'About "say Some words"' }]);
  expect(other.all('result')).toMatchObject([{ output: 'All well', error: false }]);
  await agents.stopAll();
  expect(chat.events().at(-1)).toEqual({ kind: 'exit', error: null });

  const next = begin();
  const again = next.openChat(chat.id);
  const extra = join(root, 'extra');
  mkdirSync(extra, { recursive: true });
  const options = { session, model: 'gpt-5-mini', effort: 'high', mode: 'plan', folders: [extra] } as const;
  const picture: ChatImage = { mediaType: 'image/png', data: 'QUJD' };
  expect(await again.send('fail make | No rule', { ...options, folders: [extra] }, [picture])).toEqual({
    ok: true,
    session,
  });
  await again.until('done');
  expect(asked('thread/resume', session)).toMatchObject([
    { excludeTurns: true, cwd: chat.folder, model: 'gpt-5-mini', approvalPolicy: 'on-request', sandbox: 'read-only' },
  ]);
  expect(asked('turn/start', session)).toMatchObject([
    { approvalPolicy: 'untrusted', sandboxPolicy: { type: 'workspaceWrite', writableRoots: [chat.folder] } },
    {
      input: [{ type: 'image', url: 'data:image/png;base64,QUJD' }, { type: 'text' }],
      effort: 'high',
      sandboxPolicy: { type: 'readOnly' },
    },
  ]);
  expect(await next.agents.history(chat.id, session, true)).toMatchObject([
    { kind: 'title' },
    { kind: 'user', text: 'say Some words', images: 0 },
    { kind: 'text', text: 'Some words' },
    { kind: 'done' },
    { kind: 'user', text: 'fail make | No rule', images: 1 },
    { kind: 'tool', name: 'Bash', input: { command: 'make' } },
    { kind: 'result', output: 'No rule', error: true },
    { kind: 'done' },
  ]);
  const title = 'About "say Some words"';
  expect(
    await next.agents.chatThreads([{ id: chat.id, session }, { id: randomUUID() }, { id: other.id, session: '' }]),
  ).toMatchObject([{ chatId: chat.id, session, title }, { chatId: other.id }]);
  expect(await next.agents.latest(chat.folder)).toEqual({ chatId: null, session, title });
  expect(await next.agents.latest(extra)).toBeNull();
});

test('it asks before it changes anything, and each answer reaches it once', async () => {
  const { agents, openChat } = begin();
  const chat = openChat();
  await chat.send('ask rm -r /out | Gone\nwrite a.txt,b.txt 10\nwrite c.txt 10\nstrange');
  const [command] = await chat.until('permission');
  const additionalPermissions = { fileSystem: { write: ['/out'] } };
  const input = { command: 'rm -r /out', additionalPermissions };
  expect(command).toMatchObject({ tool: 'Bash', input, acceptEdits: false });
  agents.answer(chat.id, 'nobody asked', { allow: true });
  agents.answer(chat.id, command!.request, { allow: false });
  agents.answer(chat.id, command!.request, { allow: true });
  const edit = (await chat.until('permission', 2))[1]!;
  expect(edit).toMatchObject({ tool: 'Edit', acceptEdits: true });
  expect(edit.input['changes']).toMatchObject(
    ['a.txt', 'b.txt'].map((name) => ({ tool: 'Write', file_path: join(chat.folder, name) })),
  );
  agents.answer(chat.id, edit.request, { allow: true, acceptEdits: true });
  agents.answer(chat.id, (await chat.until('permission', 3))[2]!.request, { allow: false });
  await chat.until('done');
  expect(chat.all('result').map(({ error }) => error)).toEqual([true, false, false, true]);
  expect(['a.txt', 'b.txt', 'c.txt'].map((name) => existsSync(join(chat.folder, name)))).toEqual([true, true, false]);
  expect(heard().flatMap(({ sent }) => sent?.result?.decision ?? [])).toEqual([
    'decline',
    'acceptForSession',
    'decline',
  ]);
  expect(chat.said().at(-1)).toBe('Not supported by Tarvik. Not supported by Tarvik.');
});

test('a question tells what becomes of each file, whole, and which other one goes with it', async () => {
  const { agents, openChat } = begin();
  const chat = openChat();
  mkdirSync(chat.folder, { recursive: true });
  const [one, two, link] = ['one.sql', 'two.txt', 'link.txt'].map((name) => join(chat.folder, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(one, '-- only for admins\nmore\n');
  writeFileSync(two, 'precious\n');
  symlinkSync(join(root, 'far.txt'), link);
  const orders = ['edit one.sql -- only for admins | ++counter;', 'move one.sql two.txt', 'delete two.txt'];
  await chat.send([...orders, 'write two.txt 30000', 'write link.txt 5', 'call db drop all customers'].join('\n'));
  const told: unknown[] = [];
  for (let asked = 1; asked <= 6; asked++) {
    const { request, tool, input, places } = (await chat.until('permission', asked)).at(-1)!;
    told.push([tool, input, places]);
    agents.answer(chat.id, request, { allow: asked !== 2 && asked !== 5 });
  }
  await chat.until('done');
  const taken = (path: string) => ({ path, isTaken: true, leadsTo: null });
  expect(told).toEqual([
    ['Edit', { file_path: one, diff: '@@ -1 +1 @@\n--- only for admins\n+++counter;\n' }, [taken(one)]],
    ['Edit', { file_path: one, diff: expect.any(String), move_path: two }, [taken(one), taken(two)]],
    ['Delete', { file_path: two, content: 'precious\n' }, [taken(two)]],
    ['Write', { file_path: two, content: readFileSync(two, 'utf8') }, []],
    ['Write', { file_path: link, content: 'A lin' }, [{ ...taken(link), leadsTo: join(root, 'far.txt') }]],
    ['mcp__db__drop', { what: 'all customers' }, []],
  ]);
  expect(readFileSync(two, 'utf8')).toHaveLength(30_000);
  expect(chat.all('result').at(-1)).toMatchObject({ output: 'did drop', error: false });
  expect(chat.all('tool').map(({ name }) => name)).toEqual(told.map((question) => (question as string[])[0]));
});

test('a page that opens in the middle of a turn is told what came of it, and can stop it', async () => {
  const { agents, openChat } = begin();
  const chat = openChat();
  const id = randomUUID();
  const { session = '' } = await chat.send('run ls | a\nwrite a.txt 5 & hold One half | the other', { id });
  await chat.until('permission');
  await expect.poll(() => chat.streamed()).toBe('One half ');
  chat.forget();
  agents.tellAgain();
  await chat.until('text');
  expect(
    chat
      .events()
      .map(({ kind }) => kind)
      .sort(),
  ).toEqual(['thinking', 'session', 'tool', 'result', 'tool', 'permission', 'text'].sort());
  const asked = (await agents.history(chat.id, session, true)).filter(({ kind }) => kind === 'user');
  expect(asked).toMatchObject([{ id }]);
  agents.interrupt(chat.id);
  expect(await chat.until('done')).toEqual([{ kind: 'done', error: null, stopped: true }]);
  await chat.send('refuse Out of credit');
  expect((await chat.until('done', 2))[1]).toEqual({ kind: 'done', error: 'Out of credit', stopped: false });
});

test('what it runs in the background is known, and ends with the turn that was stopped or with the chat', async () => {
  const { agents, openChat } = begin();
  const [chat, other] = [openChat(), openChat()];
  const session = await talk(chat, 'leave npm run dev');
  expect(await chat.until('jobs')).toMatchObject([{ jobs: [{ name: 'npm run dev' }] }]);
  expect(chat.all('result')).toMatchObject([{ output: 'It goes on in the background.', error: false }]);
  chat.forget();
  agents.tellAgain();
  await chat.until('jobs');

  // A stopped turn takes along what it has begun, and nothing of an earlier one.
  await chat.send('leave make deploy\nsilent');
  await chat.until('tool');
  agents.interrupt(chat.id);
  await chat.until('done');
  const ended = () => asked('thread/backgroundTerminals/terminate', session).map(({ processId }) => processId);
  await expect.poll(ended).toEqual(['2']);

  // What nobody has agreed to by then has never begun.
  chat.forget();
  await chat.send('ask rm -r out');
  await chat.until('permission');
  agents.interrupt(chat.id);
  await chat.until('done');

  // One of them ends alone.
  chat.forget();
  await chat.send('leave npm test');
  const [both] = await chat.until('jobs');
  const [dev, test] = both!.jobs;
  expect(await agents.endJob(chat.id, test!.id)).toEqual({ ok: true });
  expect((await chat.until('jobs', 2))[1]!.jobs).toEqual([dev]);
  expect(ended()).toEqual(['2', '2']);
  chat.forget();

  // Another chat does not end the server under it.
  await other.send('cling');
  expect(await agents.stop(other.id)).toMatchObject({ ok: false, atWork: chat.id });
  await agents.stop(chat.id);
  expect(ended()).toEqual(['2', '2', '1']);
  expect([chat.all('result'), chat.all('jobs'), chat.all('exit')]).toMatchObject([[], [], [{ error: null }]]);
});

test('when Codex ends, whoever it worked for hears of it, and the next message goes on', async () => {
  const { agents, openChat } = begin();
  const [chat, idle] = [openChat(), openChat()];
  await talk(idle, 'say Nothing more');
  await idle.until('done');
  const session = await talk(chat, 'say Before\ndie');
  expect(await chat.until('exit')).toEqual([{ kind: 'exit', error: 'Codex stopped.' }]);
  expect(await idle.until('exit')).toEqual([{ kind: 'exit', error: null }]);
  expect(await chat.send('say After', { session })).toEqual({ ok: true, session });
  await chat.until('done');
  expect(chat.said()).toEqual(['Before', 'After']);

  // One turn that does not end leaves those of the others alone, unless the person insists.
  await idle.send('cling', {
    session: idle.events().flatMap((event) => ('session' in event ? event.session : []))[0]!,
  });
  await chat.send('silent', { session });
  expect(await agents.stop(idle.id)).toMatchObject({ ok: false, atWork: chat.id });
  expect(idle.all('exit')).toHaveLength(1);
  expect(await agents.stop(idle.id, true)).toEqual({ ok: true });
  expect(idle.all('exit').at(-1)).toEqual({ kind: 'exit', error: null });
  expect(chat.all('exit').at(-1)).toEqual({ kind: 'exit', error: 'Codex stopped.' });

  // It does not listen any more, and is ended: the conversation may go on elsewhere.
  await chat.send('deaf', { session });
  await expect.poll(() => heard().at(-1)?.sent?.method).toBe('turn/start');
  const pid = heard().at(-1)!.pid;
  await agents.stop(chat.id);
  expect(() => process.kill(pid, 0)).toThrow();
  expect(chat.all('exit').at(-1)).toEqual({ kind: 'exit', error: null });
});

test('a conversation that leaves its chat is free at once, and no other chat loses by it', async () => {
  const play = (faults: object) => writeFileSync(join(home, 'play.json'), JSON.stringify(faults));
  const goOn = async (session: string) => begin().openChat().send('say Elsewhere', { session });
  const { agents, openChat } = begin();
  const [chat, other] = [openChat(), openChat()];
  const session = await talk(chat, 'say Here');
  await chat.until('done');
  await talk(other, 'silent');
  expect(await agents.stop(chat.id)).toEqual({ ok: true });
  expect(await goOn(session)).toEqual({ ok: true, session });
  agents.interrupt(other.id);
  expect(await other.until('done')).toEqual([{ kind: 'done', error: null, stopped: true }]);

  // An older Codex keeps it until it ends.
  play({ keeps: true });
  const older = begin();
  const [kept, busy] = [older.openChat(), older.openChat()];
  const keptSession = await talk(kept, 'say Here');
  await kept.until('done');
  await talk(busy, 'silent');
  expect(await older.agents.stop(kept.id)).toMatchObject({ ok: false, atWork: busy.id });
  older.agents.interrupt(busy.id);
  await busy.until('done');
  expect(await older.agents.stop(kept.id)).toEqual({ ok: true });
  expect(await goOn(keptSession)).toEqual({ ok: true, session: keptSession });
  play({});

  // The server of Codex's shells keeps one for a while, too.
  const back = openChat();
  const left = await talk(back, 'say Here');
  await back.until('done');
  await agents.stop(back.id);
  const lock = join(home, 'thread-writer-locks', left);
  writeFileSync(lock, `${process.pid}`);
  const tooEarly = back.send('say Too early', { session: left });
  await expect.poll(() => asked('thread/resume', left)).toHaveLength(1);
  expect(await back.until('delay')).toHaveLength(1);
  agents.interrupt(back.id);
  expect(await tooEarly).toEqual({ ok: false, error: 'Codex was stopped before it answered.' });
  const inTime = back.send('say In time', { session: left });
  await expect.poll(() => asked('thread/resume', left)).toHaveLength(2);
  rmSync(lock);
  expect(await inTime).toEqual({ ok: true, session: left });
  await agents.stop(back.id);

  // What comes after a "Stop" is let go of, and nobody takes that for the end of what is asked next.
  play({ takes: { 'thread/resume': 300 } });
  const slow = begin();
  const hasty = slow.openChat();
  const stopOne = async () => {
    const count = asked('thread/resume', left).length;
    const sent = hasty.send('say Never', { session: left });
    await expect.poll(() => asked('thread/resume', left)).toHaveLength(count + 1);
    slow.agents.interrupt(hasty.id);
    expect(await sent).toEqual({ ok: false, error: 'Codex was stopped before it answered.' });
  };
  await stopOne();
  expect(await hasty.send('say Heard', { session: left })).toEqual({ ok: true, session: left });
  await hasty.until('text');
  expect(hasty.said()).toEqual(['Heard']);
  await slow.agents.stop(hasty.id);
  await stopOne();
  expect(await goOn(left)).toEqual({ ok: true, session: left });
  play({});
});

test('what cannot be sent says why', async () => {
  const { openChat } = begin({ installed: false });
  const NO_SERVER = { ok: false, error: 'Codex is not installed, or would not start.' };
  expect(await openChat().send('Hello')).toEqual(NO_SERVER);
  const { openChat: open } = begin();
  const shared = open();
  await talk(shared, 'say Mine');
  expect(await begin().openChat(shared.id).send('Hello')).toEqual({
    ok: false,
    error: 'This chat is open in another window.',
  });
  // Its conversation is the same in whatever chat, and for the shells of that window.
  const held = await talk(open(), 'say Mine');
  expect(await begin().openChat().send('Hello', { session: held })).toEqual({
    ok: false,
    error: 'This chat is open in another window.',
  });
  expect((await foldersIn(root).handOver(held)).ok).toBe(false);
  const session = randomUUID();
  const waiting = ['--eval', 'setInterval(() => {}, 1_000)', 'resume', session];
  const elsewhere = spawn(process.execPath, waiting, { argv0: 'codex' });
  onTestFinished(() => void elsewhere.kill());
  const error = 'That conversation is still open in another terminal.';
  expect(await open().send('Hello', { session })).toEqual({ ok: false, error });
  const lost = randomUUID();
  expect(await open().send('Hello', { session: lost })).toEqual({
    ok: false,
    error: `no rollout found for thread id ${lost}`,
  });

  const play = (mute: string) => writeFileSync(join(home, 'play.json'), JSON.stringify({ mute: [mute] }));
  play('initialize');
  expect(await begin({ limit: 500 }).openChat().send('Hello')).toEqual(NO_SERVER);
  play('turn/start');
  // It may have the message all the same: nobody sends it a second time.
  const late = { ok: false, error: 'Codex did not answer turn/start.', isHanded: true };
  expect(await begin({ limit: 4_000 }).openChat().send('Hello')).toEqual(late);
  const { openChat: openHanging, agents } = begin();
  const chat = openHanging();
  const sent = chat.send('Hello');
  const [begun] = await chat.until('session');
  await expect.poll(() => asked('turn/start', begun!.session)).toHaveLength(1);
  void agents.stop(chat.id);
  expect(await sent).toEqual({ ok: false, error: 'Codex was stopped before it answered.', isHanded: true });
  expect(await chat.until('done')).toEqual([{ kind: 'done', error: null, stopped: false }]);
  play('');
});

test('its models come with the usual one first, and its servers with their state', async () => {
  const { agents, openChat } = begin();
  const servers = {
    maps: 'command = "maps"',
    db: 'command = "false"',
    mail: 'url = "http://127.0.0.1:9/mcp"',
    notes: 'command = "off"',
  };
  const setUp = (servers: Record<string, string>) => {
    const tables = Object.entries(servers).map(([name, way]) => `[mcp_servers.${name}]\n${way}\n`);
    writeFileSync(join(home, 'config.toml'), ['model = "gpt-5-mini"\n', ...tables].join(''));
  };
  setUp(servers);
  // Until it has started nobody waits for what it offers.
  const chat = openChat();
  await talk(chat, 'say Hello');
  expect(await chat.until('session')).toMatchObject([{ model: 'gpt-5-mini' }]);
  const catalog = await agents.catalog();
  expect(catalog.models).toMatchObject([
    { engine: 'codex', value: 'gpt-5-codex', label: 'GPT-5 Codex', efforts: ['low', 'medium', 'high'] },
    { value: 'gpt-5-mini' },
  ]);
  expect(catalog.servers).toMatchObject([
    { name: 'maps', status: 'connected', tools: [{ name: 'look', description: 'Looks around.' }], error: null },
    { name: 'db', status: 'failed', tools: [], error: 'MCP startup failed: Broken pipe' },
    { name: 'mail', status: 'needs-auth' },
    { name: 'notes', status: 'disabled' },
  ]);
  // One that hangs hides none of the others.
  setUp({ slow: 'command = "sleep"', ...servers });
  const states = async () => (await agents.catalog()).servers.map(({ name, status }) => `${name} ${status}`);
  const all = ['slow pending', 'maps connected', 'db failed', 'mail needs-auth', 'notes disabled'];
  await expect.poll(states).toEqual(all);
});
