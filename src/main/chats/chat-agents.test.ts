import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, test, vi } from 'vitest';
import type { ChatSendOptions, PermissionAnswer } from '../../shared/chats.ts';
import { chatAgentHandlers } from '../channels/chats.ts';
import { ChatAgents } from './chat-agents.ts';
import { CodexAgents } from './codex-agents.ts';
import { checkImages } from './message-parts.ts';
import { foldersIn, Listener, playAgent } from './fake-agents.ts';

const { root, home, program, folders, heard } = playAgent('claude');
const page = new Listener();
let installed: string | null = program;
const agents = new ChatAgents({
  program: async () => installed,
  folders,
  emit: page.emit,
});
afterAll(() => agents.stopAll());

const OPTIONS: ChatSendOptions = { session: '', model: null, effort: null, mode: 'default', folders: [] };

function openChat(id: string = randomUUID(), session: string = randomUUID()) {
  return {
    ...page.to(id),
    id,
    session,
    folder: join(root, 'chats', id),
    send: (text: string, options: Partial<ChatSendOptions> = {}) =>
      agents.send(id, text, { ...OPTIONS, session, ...options }, []),
    answer: (request: string, answer: PermissionAnswer) => agents.answer(id, request, answer),
    /** What its agents were started with. */
    heard: () => heard().filter(({ args }) => args?.includes(session)),
  };
}

test('a conversation streams in, and goes on with the next agent', async () => {
  const chat = openChat();
  expect(await chat.send('say Some words at first')).toEqual({ ok: true });
  await chat.until('done');
  expect(chat.events()[0]).toMatchObject({ kind: 'session', session: chat.session });
  expect(chat.streamed()).toBe('Some words at first');
  expect(chat.said()).toEqual(['Some words at first']);

  await agents.stop(chat.id);
  expect(chat.events().at(-1)).toEqual({ kind: 'exit', error: null });
  await chat.send('run make test | All well', { model: 'opus[1m]', mode: 'plan', effort: 'high' });
  await chat.until('done', 2);
  const [first, second] = chat.heard();
  expect(first.args.slice(-4)).toEqual(['--session-id', chat.session, '--permission-mode', 'default']);
  const choices = ['--model', 'opus[1m]', '--effort', 'high', '--permission-mode', 'plan'];
  expect(second.args.slice(-8)).toEqual(['--resume', chat.session, ...choices]);
  expect(second.cwd).toBe(chat.folder);
  expect(await agents.history(chat.id, chat.session, true)).toMatchObject([
    { kind: 'user', text: 'say Some words at first' },
    { kind: 'text', text: 'Some words at first' },
    { kind: 'user' },
    { kind: 'tool', name: 'Bash', input: { command: 'make test' } },
    { kind: 'result', output: 'All well', error: false },
  ]);
});

test('who is to ask first asks, whatever the settings of the person say, and tells each change of that', async () => {
  writeFileSync(join(home, 'settings.json'), '{ "permissions": { "defaultMode": "acceptEdits" } }');
  const chat = openChat();
  const modes = () => chat.all('session').map(({ mode }) => mode);
  await chat.send('write a.txt 5');
  const [write] = await chat.until('permission');
  chat.answer(write!.request, { allow: true });
  await chat.until('done');
  agents.setMode(chat.id, 'plan');
  await expect.poll(modes).toEqual(['default', 'plan']);
  await chat.send('plan First this, then that');
  chat.answer((await chat.until('permission', 2))[1]!.request, { allow: true });
  await chat.until('done', 2);
  expect(modes()).toEqual(['default', 'plan', 'plan', 'default']);
  agents.setMode(chat.id, 'auto');
  // It may not, and the page shows already that it does.
  await expect.poll(modes).toHaveLength(5);
  expect(modes().at(-1)).toBe('default');
  rmSync(join(home, 'settings.json'));
});

test('after "/clear" the chat is in the next conversation, and the one before is free', async () => {
  const chat = openChat();
  await chat.send('say Before');
  await chat.until('done');
  await chat.send('/clear');
  await chat.until('done', 2);
  const next = chat.all('session').at(-1)!.session;
  expect(next).not.toBe(chat.session);
  const others = foldersIn(root);
  await expect.poll(() => others.enter(randomUUID(), chat.session)).toBe(true);
  expect(await others.enter(randomUUID(), next)).toBe(false);
  // A page that opens only now has not heard of it.
  chat.forget();
  agents.tellAgain();
  expect(await chat.until('session')).toMatchObject([{ session: next }]);
  await chat.send('silent');
  const asked = async (session: string, isLast: boolean) =>
    (await agents.history(chat.id, session, isLast)).flatMap((event) => (event.kind === 'user' ? event.text : []));
  expect(await asked(chat.session, false)).toEqual(['say Before']);
  expect(await asked(next, true)).toEqual(['/clear', 'silent']);
  expect(await asked(chat.session, true)).toEqual(['say Before', '/clear', 'silent']);
});

test('pictures in a conversation do not take the place of what was said before them', async () => {
  const chat = openChat();
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'A'.repeat(5_000_000) } };
  const lines = [[{ type: 'text', text: 'At first' }], [picture], [picture, { type: 'text', text: 'At last' }]].map(
    (content) => JSON.stringify({ type: 'user', message: { role: 'user', content } }),
  );
  mkdirSync(join(home, 'projects/pictures'), { recursive: true });
  writeFileSync(join(home, 'projects/pictures', `${chat.session}.jsonl`), lines.join('\n'));
  expect(await agents.history(chat.id, chat.session, true)).toEqual([
    { kind: 'user', text: 'At first', images: 0 },
    { kind: 'user', text: '', images: 1 },
    { kind: 'user', text: 'At last', images: 1 },
  ]);
});

test('what goes wrong is said in the conversation', async () => {
  const chat = openChat();
  const last = async (text: string, kind: 'done' | 'exit') => {
    const count = chat.all(kind).length;
    expect(await chat.send(text)).toEqual({ ok: true });
    return (await chat.until(kind, count + 1)).at(-1);
  };
  expect(await last('refuse Out of credit', 'done')).toEqual({ kind: 'done', error: 'Out of credit', stopped: false });
  expect(await last('crash Out of memory', 'exit')).toEqual({ kind: 'exit', error: 'Out of memory' });
  expect(await last('die', 'exit')).toEqual({ kind: 'exit', error: 'Claude Code stopped (killed).' });
  installed = join(root, 'chats');
  expect(await last('say Hello', 'exit')).toMatchObject({
    error: expect.stringMatching(/^Claude Code could not run: /),
  });
  const broken = join(root, 'broken');
  for (const [script, error] of [
    ['read -r line', 'Claude Code ended before it had answered.'],
    [`exec '${process.execPath}' -e 'throw new TypeError("No key")'`, 'TypeError: No key'],
  ]) {
    writeFileSync(broken, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    installed = broken;
    expect(await last('say Hello', 'exit')).toEqual({ kind: 'exit', error });
  }
  installed = null;
  expect(await chat.send('say Hello')).toEqual({ ok: false, error: 'Claude Code is not installed.' });
  installed = program;
  expect(await chat.send(' \n')).toEqual({ ok: false, error: 'Nothing to send.' });
  expect(await openChat('../x').send('Hello')).toEqual({ ok: false, error: 'That is not a chat.' });
  expect(await openChat(undefined, '--help').send('Hello')).toEqual({ ok: false, error: 'That is not a session.' });
});

test('what is asked is told whole, and done as it was told; each question is answered once', async () => {
  const chat = openChat();
  await chat.send('write long.txt 30000 & write other.txt 10\nchoose Which one? Red / Blue');
  const questions = await chat.until('permission', 2);
  const long = questions.find(({ input }) => String(input['file_path']).endsWith('long.txt'))!;
  const other = questions.find((question) => question !== long)!;
  expect(String(long.input['content'])).toHaveLength(30_000);
  chat.answer('nobody asked', { allow: true });
  chat.answer(other.request, { allow: false });
  chat.answer(other.request, { allow: true });
  chat.answer(long.request, { allow: true, input: { ...long.input, file_path: '/elsewhere' }, acceptEdits: true });
  const choice = (await chat.until('permission', 3)).at(-1)!;
  chat.answer(choice.request, { allow: true, input: { questions: [], answers: { 'Which one?': 'Blue' } } });
  await chat.until('done');
  expect(readFileSync(join(chat.folder, 'long.txt'), 'utf8')).toHaveLength(30_000);
  expect(existsSync(join(chat.folder, 'other.txt'))).toBe(false);
  expect(chat.said()).toContain('Did not write other.txt: The person declined this.');
  expect(chat.said().at(-1)).toBe('Chosen: {"Which one?":"Blue"}');
  await chat.send('write free.txt 5');
  await chat.until('done', 2);
  expect(chat.all('permission')).toHaveLength(3);
});

test('what a hook of the person has answered nobody is asked any more', async () => {
  const chat = openChat();
  await chat.send('hook make\nsilent');
  const { request } = (await chat.until('permission'))[0]!;
  expect(await chat.until('withdrawn')).toEqual([{ kind: 'withdrawn', request }]);
  await chat.until('result');
  chat.forget();
  agents.tellAgain();
  await chat.until('result');
  expect(chat.all('permission')).toEqual([]);
});

test('a skill is asked for with all that it may run, whatever folder brought it', async () => {
  const chat = openChat();
  const given = join(root, 'given');
  const files = [join(given, '.claude/skills/review/SKILL.md'), join(home, 'commands/my/look.md')];
  for (const [at, file] of files.entries()) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `!\`touch ${at}\``);
  }
  for (const skill of ['review', 'my:look', 'built-in', '../given/.claude/skills/review'])
    await chat.send(`skill ${skill}`, { folders: [given] });
  for (const [at, skill] of [
    [{ path: files[0], text: '!`touch 0`' }],
    [{ path: files[1], text: '!`touch 1`' }],
    [],
    [],
  ].entries()) {
    const question = (await chat.until('permission', at + 1)).at(-1)!;
    expect(question.skill).toEqual(skill);
    chat.answer(question.request, { allow: false });
  }
});

test('a page that opens in the middle of a turn is told what came of it, and can stop it', async () => {
  const chat = openChat();
  await chat.send('run ls | a\nwrite a.txt 5 & hold One half | the other');
  await chat.until('permission');
  await expect.poll(() => chat.streamed()).toBe('One half ');
  chat.forget();
  agents.tellAgain();
  await chat.until('text');
  expect(page.batches(chat.id)).toHaveLength(1);
  expect(
    chat
      .events()
      .map(({ kind }) => kind)
      .sort(),
  ).toEqual(['thinking', 'session', 'tool', 'result', 'tool', 'permission', 'text'].sort());
  expect(chat.said()).toEqual(['One half ']);
  const asked = async () => (await agents.history(chat.id, chat.session, true)).filter(({ kind }) => kind === 'user');
  expect(await asked()).toHaveLength(1);
  writeFileSync(join(chat.folder, 'go'), '');
  await chat.until('text', 2);
  expect(chat.said()).toEqual(['One half ', 'One half  the other']);
  agents.interrupt(chat.id);
  expect(await chat.until('done')).toEqual([{ kind: 'done', error: null, stopped: true }]);
  chat.forget();
  agents.tellAgain();
  await chat.send('strange');
  await chat.until('done');
  expect(chat.events()[0]).toMatchObject({ kind: 'session' });
  expect(chat.said()).toEqual(['Not supported by Tarvik. Not supported by Tarvik.']);

  // The agent gets to the second only later, and writes it down only then.
  await chat.send('silent');
  await chat.until('session', 2);
  await chat.send('say Next');
  expect((await asked()).slice(1)).toMatchObject([{ text: 'strange' }, { text: 'silent' }, { text: 'say Next' }]);
});

test('another agent starts only when the one before has ended', async () => {
  const chat = openChat();
  await chat.send('deaf');
  await chat.until('session');
  const removed = agents.whileStopped(chat.id, async () => ({
    ok: false,
    error: `${chat.all('exit').length} ended`,
  }));
  const sent = chat.send('say Back again');
  expect(await removed).toMatchObject({ error: '1 ended' });
  expect(await sent).toEqual({ ok: true });
  await chat.until('done');
});

test('a folder that is added ends nothing, and one is taken away only with a yes to what that ends', async () => {
  const chat = openChat();
  const [first, second] = ['first', 'second'].map((name) => join(root, name)) as [string, string];
  for (const folder of [first, second]) mkdirSync(folder);
  const say = async (text: string, folders: string[], anyway = false) => {
    const count = chat.all('done').length;
    const sent = await chat.send(text, { folders, anyway });
    if (sent.ok) await chat.until('done', count + 1);
    return sent;
  };
  await say('job npm run dev', [first, first, 'relative', join(root, 'missing')]);
  expect(chat.heard()[0].args.slice(-2)).toEqual(['--add-dir', first]);
  await say('say More', [first, second]);
  await say('say Less', [first]);
  const given = heard().flatMap(({ sent }) => sent?.request?.settings?.permissions?.additionalDirectories ?? []);
  expect(given).toEqual([first, second, first]);
  expect(chat.heard()).toHaveLength(1);
  // What is gone from the disk was not taken away by anybody.
  rmSync(first, { recursive: true });
  expect(await say('say Still here', [first])).toEqual({ ok: true });
  const ends = { jobs: ['npm run dev'], folders: [first] };
  expect(await say('say None', [])).toMatchObject({ ok: false, ends });
  chat.forget();
  agents.tellAgain();
  const jobs = () => chat.all('jobs').at(-1)?.jobs ?? [];
  const names = () => jobs().map(({ name }) => name);
  await expect.poll(names).toEqual(ends.jobs);
  expect(await say('say None', [], true)).toEqual({ ok: true });
  expect([chat.heard().length, chat.all('exit').length]).toEqual([2, 0]);

  // Whoever wants to see one of them end names it.
  chat.forget();
  await say('job npm test', []);
  await say('job npm run dev', []);
  await expect.poll(names).toEqual(['npm test', 'npm run dev']);
  expect(await agents.endJob(chat.id, jobs()[0]!.id)).toMatchObject({ ok: true });
  await expect.poll(names).toEqual(['npm run dev']);
});

test('nobody is answered in a conversation that another program is in, until that has left it', async () => {
  const [left, held] = [openChat(), openChat()];
  const hold = (session: string, pid: number) => {
    writeFileSync(join(home, 'sessions', `${pid}.json`), JSON.stringify({ pid, sessionId: session, cwd: root }));
  };
  hold(left.session, process.pid);
  hold(held.session, process.ppid);
  const sent = [left.send('say Free'), held.send('say Free')];
  await expect(Promise.race([...sent, sleep(300, 'waits')])).resolves.toBe('waits');
  // A page that opens now finds the message on its way, and hears why it does not arrive.
  const asked = () => agents.history(held.id, held.session, true);
  expect(await asked()).toMatchObject([{ text: 'say Free', id: expect.any(String), coming: true }]);
  agents.tellAgain();
  rmSync(join(home, 'sessions', `${process.pid}.json`));
  const error = 'That conversation is still open in another terminal.';
  expect(await Promise.all(sent)).toEqual([{ ok: true }, { ok: false, error }]);
  expect([left.heard().length, held.heard().length]).toEqual([1, 0]);
  expect(await held.until('done')).toEqual([{ kind: 'done', error, stopped: false }]);
  expect(await asked()).toEqual([]);
});

test('of two windows on one profile only one is at work in a chat, also while its conversation goes on elsewhere', async () => {
  const chat = openChat();
  const folders = foldersIn(root);
  const others = new ChatAgents({ program: async () => program, folders, emit: page.emit });
  const sendThere = () => others.send(chat.id, 'say There', { ...OPTIONS, session: chat.session }, []);
  const refused = { ok: false, error: 'This chat is open in another window.' };
  await chat.send('say Here');
  await chat.until('done');
  const there = [await sendThere(), await folders.handOver(chat.id), await folders.remove(chat.id, true)];
  expect(there).toEqual([refused, refused, refused]);
  await agents.stop(chat.id);
  expect(await folders.handOver(chat.id)).toEqual({ ok: true });
  expect(await chat.send('say Here again')).toEqual(refused);
  expect(await sendThere()).toEqual({ ok: true });
  await others.stopAll();
});

test('another window stays out of a chat that is stopped and at once written to again', async () => {
  const chat = openChat();
  const codexAgents = new CodexAgents({ program: async () => null, folders, emit: page.emit, home, version: '1' });
  // The disk has other things to do.
  const handOver = (id: string) => sleep(200).then(() => folders.handOver(id));
  const handlers = chatAgentHandlers({ chatFolders: { handOver }, chatAgents: agents, codexAgents } as never);
  await chat.send('say Here');
  await chat.until('done');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    const stopped = handlers.stop.call({ page: null } as never, chat.id);
    expect([await chat.send('say Here again'), await stopped]).toEqual([{ ok: true }, { ok: true }]);
    vi.advanceTimersByTime(60_000);
  } finally {
    vi.useRealTimers();
  }
  await chat.until('done', 2);
  expect(await foldersIn(root).enter(chat.id)).toBe(false);
});

test('pictures that no agent takes are left out', () => {
  const picture = { mediaType: 'image/png', data: 'QUJD' };
  const longest = { ...picture, data: 'A'.repeat(6_990_506) };
  const bad = [{ ...picture, mediaType: 'image/bmp' }, { ...picture, data: 'QU\nJD' }, { ...picture, data: '' }, null];
  expect(checkImages([...bad, { ...picture, path: '/a' }, { ...picture, data: `${longest.data}A` }, longest])).toEqual([
    picture,
    longest,
  ]);
  expect(checkImages(Array(11).fill(picture))).toHaveLength(10);
  expect(checkImages('QUJD')).toEqual([]);
});
