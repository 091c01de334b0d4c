import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { ChatCatalog } from '../../shared/chats.ts';
import { JsonFile } from '../profile/json-file.ts';
import { ChatAgents } from './chat-agents.ts';
import { ClaudeCatalog } from './claude-catalog.ts';
import { chatsIn, ClaudeServers } from './claude-servers.ts';
import { playAgent } from './fake-agents.ts';

const { root, home, program, folders, heard } = playAgent('claude');
const agents = new ChatAgents({ program: async () => program, folders, emit() {} });
afterAll(() => agents.stopAll());

/** As after a start of Tarvik. */
function begin() {
  const host = {
    program: async () => program,
    chat: (id: string) => agents.anyChat(id),
    root: () => folders.rootPath(),
    switched: new JsonFile(join(root, 'chat-servers.json'), chatsIn),
  };
  const catalog = new ClaudeCatalog(host);
  const servers = new ClaudeServers(host, catalog);
  return {
    modelList: () => catalog.modelList(),
    ask: (chat: string, fresh = false) => catalog.catalog(chat, [], fresh),
    act: (chat: string, server: unknown, action: string) => servers.act(chat, [], server, action),
    /** What a chat has, as "name: status". */
    async list(chat: string, fresh = false) {
      return (await catalog.catalog(chat, [], fresh)).servers.map(({ name, status }) => `${name}: ${status}`);
    },
  };
}

const write = (name: string, content: object) => writeFileSync(join(home, name), JSON.stringify(content));

/** The servers in Claude Code's settings, each with how it behaves. */
function setServers(servers: Record<string, object>): void {
  const entries = Object.entries(servers).map(([name, play]) => [name, { command: 'true', play }]);
  write('.claude.json', { mcpServers: Object.fromEntries(entries) });
}

const starts = (): { args: string[]; cwd: string; pid: number }[] => heard().filter(({ args }) => args);

const isRunning = (pid: number): boolean => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

beforeEach(async () => {
  await agents.stopAll();
  rmSync(home, { recursive: true, force: true });
  rmSync(join(root, 'chat-servers.json'), { force: true });
  mkdirSync(home);
});

test('many chats ask once; a server that is off in one of them is on in the others, also after a restart', async () => {
  setServers({ docs: {}, tickets: { fails: 'spawn tickets ENOENT: {"code":1}', scope: 'project' } });
  const chats = Array.from({ length: 20 }, () => randomUUID());
  const first = begin();
  const catalogs = await Promise.all(chats.map((chat) => first.ask(chat)));
  expect(await first.ask(chats[0]!)).toEqual(catalogs[19]);
  expect(starts()).toHaveLength(1);
  await expect.poll(() => isRunning(starts()[0]!.pid)).toBe(false);
  const [{ models, servers }] = catalogs as [ChatCatalog];
  expect(models.map(({ value }) => value)).toEqual([
    null,
    'sonnet',
    'haiku',
    'claude-opus-4-5',
    'claude-sonnet-4-5[1m]',
  ]);
  expect(await begin().modelList()).toEqual(models);
  expect(models[0]).toMatchObject({ label: 'Default (recommended)', efforts: ['low', 'medium', 'high', 'max'] });
  expect(servers).toMatchObject([
    { name: 'docs', status: 'connected', scope: 'user', tools: [{ readOnly: true }, { destructive: true }] },
    { name: 'tickets', status: 'failed', scope: 'project', error: 'spawn tickets ENOENT' },
  ]);

  const [one, other] = chats as [string, string];
  const off = await first.act(one, 'docs', 'disable');
  expect(off).toMatchObject({ ok: true, servers: [{ name: 'docs', status: 'disabled', tools: [] }, {}] });
  for (const tarvik of [first, begin()]) {
    expect(await tarvik.list(other)).toContain('docs: connected');
    expect(await tarvik.list(one)).toContain('docs: disabled');
    expect(await tarvik.list(other)).toContain('docs: connected');
  }
  expect(await first.act(one, 'docs', 'enable')).toMatchObject({ servers: [{ status: 'connected' }, {}] });
});

test('two servers that are switched off at once are both off, and a message sent meanwhile finds them so', async () => {
  setServers({ docs: { takes: 300 }, tickets: {} });
  const { act, list } = begin();
  const chat = randomUUID();
  const acts = [act(chat, 'docs', 'disable'), act(chat, 'tickets', 'disable')];
  const options = { session: randomUUID(), model: null, effort: null, mode: 'default', folders: [] } as const;
  const sent = agents.send(chat, 'say Hello', { ...options, folders: [] }, []);
  expect(await Promise.all(acts)).toMatchObject([{ ok: true }, { ok: true }]);
  expect(await sent).toEqual({ ok: true });
  await expect.poll(() => starts().at(-1)!.args).toContain(options.session);
  // Nothing is connected in the middle of a turn.
  await expect.poll(() => agents.anyChat(chat).isWorking).toBe(false);
  const { length } = starts();
  expect(await list(chat, true)).toEqual(['docs: disabled', 'tickets: disabled']);
  expect(await act(chat, 'docs', 'enable')).toMatchObject({ ok: true });
  // Its own agent was asked each time.
  expect(starts()).toHaveLength(length);
});

test('whoever stops an agent is heard while it connects a server, and it connects none in the middle of a turn', async () => {
  setServers({ docs: {}, stuck: { hangs: true } });
  const { act } = begin();
  const chat = randomUUID();
  const options = { session: randomUUID(), model: null, effort: null, mode: 'default', folders: [] } as const;
  const say = (text: string) => agents.send(chat, text, { ...options, folders: [] }, []);
  await say('silent');
  expect(await act(chat, 'docs', 'reconnect')).toMatchObject({ ok: false, error: expect.stringMatching(/^Claude/) });
  agents.interrupt(chat);
  await expect.poll(() => agents.anyChat(chat).isWorking).toBe(false);

  const connecting = act(chat, 'stuck', 'reconnect');
  const stopped = { ok: false, error: 'Claude Code was stopped before it had the message.' };
  const waiting = say('say Too late');
  agents.interrupt(chat);
  expect(await waiting).toEqual(stopped);
  expect(await agents.stop(chat)).toEqual({ ok: true });
  expect(await connecting).toMatchObject({ ok: false });
});

test('whoever signs in comes back to the one who asked, which then ends', async () => {
  setServers({ mail: { signIn: true }, odd: { signIn: true, authUrl: 'file:///etc/passwd' } });
  const { act, list } = begin();
  const [chat, other] = [randomUUID(), randomUUID()];
  expect(await list(other)).toContain('mail: needs-auth');
  expect(await act(chat, 'odd', 'signIn')).toMatchObject({ ok: false, error: 'The sign-in page could not be opened.' });
  const { url } = await act(chat, 'mail', 'signIn');
  expect(url).toMatch(/^http:/);
  const { pid } = starts().at(-1)!;
  expect(await (await fetch(url!)).text()).toContain('Sign in to mail');
  await fetch(new URL('/callback', url!));
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false), { timeout: 15_000 });
  expect(await list(other)).toContain('mail: connected');
  await expect.poll(() => starts().filter(({ pid }) => isRunning(pid))).toEqual([]);
});

test('what goes wrong is one sentence, and what hangs does not hold up the rest', async () => {
  setServers({ stuck: { hangs: true }, broken: { fails: 'No such program' } });
  const { act, list, ask } = begin();
  const chat = randomUUID();
  expect(await act(chat, 'broken', 'reconnect')).toMatchObject({
    ok: false,
    error: 'No such program',
    servers: [{}, {}],
  });
  for (const [server, action] of [
    [' ', 'enable'],
    ['x'.repeat(201), 'enable'],
    ['broken', 'remove'],
    [7, 'enable'],
  ] as const)
    expect(await act(chat, server, action)).toEqual({ ok: false, error: 'Nothing to do.' });
  const [seen, off] = await Promise.all([list(randomUUID(), true), act(chat, 'stuck', 'disable')]);
  expect(seen).toEqual(['stuck: pending', 'broken: failed']);
  expect(off).toMatchObject({ ok: true, servers: [{ status: 'disabled' }, {}] });

  write('play.json', { mute: true });
  const began = Date.now();
  const [late, models] = await Promise.all([ask(chat, true), begin().modelList()]);
  expect(late).toMatchObject({ models: [{}, {}, {}, {}, {}], servers: [{ status: 'disabled' }, {}] });
  expect(late.at).toBeLessThanOrEqual(began);
  expect(models).toEqual([]);
});
