import { expect, test } from 'vitest';
import { readNotification, readThread } from './codex-reader.ts';

const user = (text: string) => ({ type: 'userMessage', id: text, content: [{ type: 'text', text }] });

test('of a very long conversation the end is told, and one that says nothing is empty', () => {
  const step = { type: 'commandExecution', id: 'c', command: 'make', aggregatedOutput: 'x'.repeat(15_000) };
  const turns = ['First', 'Second', 'Third'].map((text) => ({ items: [user(text), ...Array(300).fill(step)] }));
  const said = (turns: object[]) =>
    readThread({ name: ' Login\nagain ', turns }).flatMap((event) =>
      event.kind === 'user' ? event.text : event.kind === 'title' ? event.title : [],
    );
  expect(said(turns)).toEqual(['Login', 'Third']);
  expect(said([{ items: [user('All'), ...Array(600).fill(step)] }])).toEqual(['Login', 'All']);
  expect(readThread({ preview: 7, turns: [] })).toEqual([]);
});

test('a command that was stopped with its turn has not failed', () => {
  const command = (id: string, exitCode: number) => ({ type: 'commandExecution', id, status: 'failed', exitCode });
  const items = [command('wrong', 2), command('stopped', -1)];
  const ended = (status: string) =>
    readThread({ turns: [{ status, items }] }).flatMap((event) => (event.kind === 'result' ? event.id : []));
  expect(ended('interrupted')).toEqual(['wrong']);
  expect(ended('completed')).toEqual(['wrong', 'stopped']);
});

test.each([
  [
    'item/started',
    { item: { type: 'mcpToolCall', id: 'm', server: 'db', tool: 'ask', arguments: { q: 1 } } },
    [{ name: 'mcp__db__ask', input: { q: 1 } }],
  ],
  [
    'item/completed',
    { item: { type: 'mcpToolCall', id: 'm', error: { message: 'No' } } },
    [{ output: 'No', error: true }],
  ],
  [
    'item/completed',
    { item: { type: 'mcpToolCall', id: 'm', result: { content: [{ text: 'a' }, {}, { text: 'b' }] } } },
    [{ output: 'a\nb', error: false }],
  ],
  [
    'item/started',
    { item: { type: 'webSearch', id: 'w', query: 'x' } },
    [{ name: 'WebSearch', input: { query: 'x' } }],
  ],
  ['item/completed', { item: user('Shown already') }, []],
  ['item/completed', { item: { type: 'commandExecution', id: 'c', exitCode: 2 } }, [{ output: '', error: true }]],
  [
    'item/completed',
    { item: { type: 'commandExecution', id: 'c', status: 'declined' } },
    [{ output: '', error: true, declined: true }],
  ],
  [
    'item/completed',
    { item: { type: 'mcpToolCall', id: 'm', status: 'failed', error: { message: 'user rejected MCP tool call' } } },
    [{ error: true, declined: true }],
  ],
  ['error', { error: { message: 'Reconnecting... 1/5' }, willRetry: true }, []],
  ['error', { error: { message: 'Reconnecting... waiting for network' }, willRetry: true }, [{ kind: 'delay' }]],
  ['item/started', { item: { type: 'commandExecution' } }, []],
  ['turn/completed', { turn: { status: 'failed' } }, [{ kind: 'done', error: 'The turn failed.' }]],
  ['thread/name/updated', { threadName: ' ' }, []],
])('%s %j', (method, params, events) => expect(readNotification(method, params)).toMatchObject(events));
