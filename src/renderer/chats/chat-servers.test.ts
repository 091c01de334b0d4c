import { beforeEach, expect, test } from 'vitest';
import type { ChatCatalog, McpOutcome, McpServerInfo } from '../../shared/chats.ts';
import { newApp } from '../state/testing.ts';
import { Chat } from './chat.svelte.ts';
import { newRecord } from './chat-records.ts';
import { DEFAULT_CHOICES } from './choices.ts';
import { hintOf, titleOf, toolsWith } from './server-words.ts';

type Status = McpServerInfo['status'];

const server = (name: string, status: Status): McpServerInfo => ({ name, status, tools: [], scope: null, error: null });
const id = '11111111-0000-4000-8000-000000000000';

beforeEach(() => localStorage.clear());

/** A chat whose main process answers when the test says so. */
function open() {
  const waiting: { answer: (value: any) => void; what: unknown[] }[] = [];
  const later = (...what: unknown[]) => new Promise<any>((answer) => waiting.push({ answer, what }));
  const { agentModels } = newApp({ chatAgent: { catalog: later, mcp: later } });
  const { servers } = new Chat(newRecord(id, 1), DEFAULT_CHOICES, { keep() {}, ask() {}, nameOf: () => undefined });
  return {
    servers,
    agentModels,
    read: (fresh = false) => servers.read(agentModels, fresh),
    waiting,
    answer: async (value: ChatCatalog | McpOutcome, at = 0) => {
      waiting.splice(at, 1)[0]!.answer(value);
      await new Promise((done) => setTimeout(done));
    },
    shown: () => servers.list?.map(({ name, status }) => `${name}: ${status}`),
  };
}

const both = (one: Status, other: Status) => [server('one', one), server('other', other)];
const catalog = (servers: McpServerInfo[], at = Date.now()): ChatCatalog => ({ models: [], servers, at });

test('a switch shows at once, and no list that was read before takes it back', async () => {
  const { servers, read, answer, shown } = open();
  void read();
  await answer(catalog(both('connected', 'connected')));
  void read(true);
  const off = servers.act('one', 'disable');
  void servers.act('other', 'disable');
  expect(shown()).toEqual(['one: disabled', 'other: disabled']);
  await answer(catalog(both('connected', 'connected')));
  expect(shown()).toEqual(['one: disabled', 'other: disabled']);
  // The other one is still on its way.
  await answer({ ok: true, servers: both('disabled', 'connected') });
  expect(await off).toEqual({ error: null, signingIn: false });
  expect(shown()).toEqual(['one: disabled', 'other: disabled']);
  await answer({ ok: false, error: 'It refused.' });
  expect(shown()).toEqual(['one: disabled', 'other: connected']);
  expect(servers.acts.size).toBe(0);
});

test('an agent that was too slow is asked once more, and one that says nothing changes nothing', async () => {
  const { agentModels, servers, read, answer, waiting, shown } = open();
  const model = { engine: 'claude', value: 'opus', label: 'Opus', description: '', efforts: [] } as const;
  void read();
  await answer({ ...catalog([], 0), models: [{ ...model, efforts: [] }] });
  expect(agentModels.list).toHaveLength(1);
  expect(shown()).toBeUndefined();
  await answer(catalog(both('connected', 'failed')));
  expect(shown()).toEqual(['one: connected', 'other: failed']);
  expect([servers.isReading, waiting.length]).toEqual([false, 0]);
  void read();
  expect(waiting).toHaveLength(0);
  void read(true);
  await answer(catalog([], 0));
  expect(agentModels.list).toHaveLength(1);
  expect(shown()).toHaveLength(2);
  expect(newApp().agentModels.list).toHaveLength(1);
});

test('servers in words', () => {
  const tools = ['Look', 'go'].map((name) => ({ name, description: 'At Home', readOnly: false, destructive: false }));
  const docs = { ...server('claude.ai Docs', 'connected'), tools, scope: 'claudeai' };
  expect([titleOf(docs), titleOf({ ...docs, scope: 'user' })]).toEqual(['Docs', 'claude.ai Docs']);
  expect(hintOf(docs)).toBe('claude.ai · 2 tools');
  expect(hintOf({ ...docs, tools: tools.slice(1), scope: 'odd' })).toBe('odd · 1 tool');
  expect(hintOf(server('x', 'needs-auth'))).toBe('Needs sign-in');
  expect(toolsWith(tools, ' LOOK')).toHaveLength(1);
  expect(toolsWith(tools, 'home')).toHaveLength(2);
});
