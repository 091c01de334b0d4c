import { expect, test } from 'vitest';
import type { ChatEvent } from '../../shared/chats.ts';
import {
  addUserMessage,
  applyEvents,
  type ChatThread,
  EMPTY_THREAD,
  markStopping,
  threadBlocks,
  threadFromHistory,
  type ThreadItem,
  withHistory,
} from './thread.ts';

const text = (text: string, message = 'm'): ChatEvent => ({ kind: 'text', message, index: 0, text });
const delta = (text: string, message = 'm'): ChatEvent => ({ kind: 'delta', message, index: 0, text });
const tool = (id: string): ChatEvent => ({ kind: 'tool', id, name: 'Bash', input: {} });
const result = (id: string, error = false): ChatEvent => ({ kind: 'result', id, output: 'out', error });
const done = (error: string | null = null, stopped = false): ChatEvent => ({ kind: 'done', error, stopped });
const exit = (error: string | null = null): ChatEvent => ({ kind: 'exit', error });
const ask = (request: string): ChatEvent => ({
  kind: 'permission',
  request,
  tool: 'Bash',
  input: {},
  description: null,
  acceptEdits: false,
  places: [],
});

/** "a…" is still being written, "Bash running" a step. */
const told = ({ items }: Pick<ChatThread, 'items'>): string[] =>
  items.map((item) => {
    if (item.kind === 'tool') return `${item.name} ${item.state}`;
    if (item.kind === 'text') return item.text + (item.streaming ? '…' : '');
    return `${item.kind === 'user' ? 'user' : item.tone}: ${item.text}`;
  });

const asked = addUserMessage(EMPTY_THREAD, 'Hi');

test.each<[string, ChatThread, ChatEvent[], string[], Partial<ChatThread>]>([
  ['pieces make one text', EMPTY_THREAD, [delta('a'), delta('b')], ['ab…'], { busy: true }],
  ['a whole text takes their place', EMPTY_THREAD, [delta('a'), tool('t'), text('abc')], ['abc', 'Bash running'], {}],
  ['more of a text that was whole', EMPTY_THREAD, [text('ab'), delta('c')], ['abc…'], { busy: true }],
  ['a result of nothing known', EMPTY_THREAD, [text('a'), result('m:0'), result('x')], ['a'], {}],
  ['a step fails', EMPTY_THREAD, [tool('t'), result('t', true)], ['Bash failed'], { busy: true }],
  [
    'somebody says no to one',
    EMPTY_THREAD,
    [tool('t'), { kind: 'result', id: 't', output: 'Not now', error: true, declined: true }],
    ['Bash declined'],
    {},
  ],
  ['the turn ends', asked, [delta('a'), tool('t'), done()], ['user: Hi', 'a', 'Bash stopped'], { busy: false }],
  ['it fails', asked, [done('No credit')], ['user: Hi', 'danger: No credit'], { busy: false }],
  [
    'it says why first, and one cannot do that here',
    asked,
    [text('Please run /login'), done('Please run /login')],
    ['user: Hi', 'Please run /login', expect.stringMatching(/^danger: .*in a shell/)],
    { busy: false },
  ],
  [
    'somebody else answers',
    asked,
    [ask('a'), ask('b'), { kind: 'withdrawn', request: 'a' }],
    ['user: Hi'],
    { questions: [expect.objectContaining({ request: 'b' })] },
  ],
  ['it was stopped', markStopping(asked), [done('Oops')], ['user: Hi', 'quiet: Stopped'], { stopping: false }],
  ['it had to be ended for that', markStopping(asked), [exit()], ['user: Hi', 'quiet: Stopped'], { busy: false }],
  [
    'the agent ends',
    asked,
    [{ kind: 'session', session: 's', model: null, mode: null }, exit()],
    ['user: Hi'],
    { live: false },
  ],
  [
    'and takes its questions along',
    asked,
    [ask('1'), exit('Killed')],
    ['user: Hi', 'danger: Killed'],
    { questions: [] },
  ],
])('%s', (_, thread, events, items, flags) => {
  const after = applyEvents(thread, events);
  expect(told(after)).toEqual(items);
  expect(after).toMatchObject(flags);
});

test('why nothing happens stands there only until the agent goes on, and comes again when it is held up again', () => {
  const delay: ChatEvent = { kind: 'delay', reason: 'No network' };
  const waiting = applyEvents(asked, [delay]);
  expect(told(waiting)).toEqual(['user: Hi', 'quiet: No network']);
  expect(told(applyEvents(waiting, [{ kind: 'delay', reason: 'Busy' }]))).toEqual(['user: Hi', 'quiet: Busy']);
  const on = applyEvents(addUserMessage(waiting, 'Well?'), [delta('a'), delta('b')]);
  expect(told(on)).toEqual(['user: Hi', 'user: Well?', 'ab…']);
  expect(told(applyEvents(on, [delay, delta('c')]))).toEqual(['user: Hi', 'user: Well?', 'abc…']);
  expect(told(applyEvents(on, [delay, done('No answer')])).slice(2)).toEqual(['ab', 'danger: No answer']);
});

test('a question told twice is asked once', () => {
  expect(applyEvents(asked, [ask('1'), ask('2'), ask('1')]).questions.map(({ request }) => request)).toEqual([
    '1',
    '2',
  ]);
});

test('a history is over, whatever it does not tell the end of', () => {
  const thread = threadFromHistory([{ kind: 'user', text: 'Hi', images: 1 }, tool('t'), delta('a'), ask('1')]);
  expect(told(thread)).toEqual(['user: Hi', 'Bash stopped', 'a']);
  expect(thread).toMatchObject({ busy: false, questions: [] });
});

test('a page that opens in the middle of a turn has all of it once, whichever comes first', () => {
  const history: ChatEvent[] = [
    { kind: 'user', text: 'One', images: 0 },
    text('First', 'a'),
    { kind: 'user', text: 'Two', images: 0 },
    tool('t'),
  ];
  const running = [{ kind: 'thinking' } as const, tool('t'), text('Sec', 'b'), ask('1')];
  const whole = ['user: One', 'First', 'user: Two', 'Bash running', 'Second…'];
  const live = applyEvents(EMPTY_THREAD, running);

  const late = withHistory(applyEvents(live, [delta('ond', 'b')]), history);
  const early = applyEvents(withHistory(EMPTY_THREAD, history), [...running, delta('ond', 'b')]);
  // Told once more, as for another page.
  const again = applyEvents(early, [...running, text('Second', 'b')]);
  expect(told(late)).toEqual(whole);
  expect(told(early)).toEqual(whole);
  expect(told(again)).toEqual([...whole.slice(0, -1), 'Second']);
  for (const thread of [late, early, again]) {
    expect(thread).toMatchObject({ busy: true, questions: [{ request: '1' }] });
    expect(new Set(thread.items.map(({ key }) => key)).size).toBe(thread.items.length);
  }
  // What is written next has a key of its own.
  expect(addUserMessage(late, 'Three').items.at(-1)!.key).toBe('user-3');
});

test('steps that follow each other are one block, and what has not changed stays itself', () => {
  const { items } = applyEvents(EMPTY_THREAD, [tool('a'), text(' ', 'blank'), tool('b'), text('Hi'), tool('c')]);
  const blocks = threadBlocks(items);
  expect(blocks.map(({ key }) => key)).toEqual(['tools-a', 'm:0', 'tools-c']);

  const after = threadBlocks([...items.slice(0, -1), { ...items.at(-1), state: 'done' } as ThreadItem], blocks);
  expect(after.map((block, index) => block === blocks[index])).toEqual([true, true, false]);
});
