import { expect, test } from 'vitest';
import type { Flow } from '../../shared/proxy.ts';
import { contentKind, filterFlows, type FlowFilter, flowTone, mergeFlows, sortFlows, statusText } from './flow-list.ts';

const flowOf = (id: number, given: Partial<Flow> = {}): Flow => ({
  ...{ id, started: id, method: 'GET', url: `https://a.example/${id}`, scheme: 'https', host: 'a.example' },
  ...{ path: `/${id}`, state: 'done', status: 200, requestSize: 0, responseSize: 0, durationMs: 1, ttfbMs: 1 },
  ...{
    contentType: null,
    error: null,
    rules: [],
    mocked: false,
    client: null,
    graphql: null,
    paused: null,
    repository: '',
  },
  ...{ pausedBy: null, edited: false, messages: 0, remote: null, untrusted: false, ...given },
});
const ids = (flows: readonly Flow[]) => flows.map(({ id }) => id);

test('news takes the place of what was known, and the oldest goes when there are too many', () => {
  const held = [2, 3, 5].map((id) => flowOf(id));
  const merged = mergeFlows(held, [flowOf(3, { status: 404 }), flowOf(4), flowOf(9)]);
  expect([ids(merged), merged[1]!.status, ids(held)]).toEqual([[2, 3, 4, 5, 9], 404, [2, 3, 5]]);
  const many = mergeFlows(
    merged,
    Array.from({ length: 3_000 }, (_, at) => flowOf(10 + at)),
  );
  expect([many.length, many[0]!.id, mergeFlows(many, [flowOf(3_009, { status: 500 })]).at(-1)!.status]).toEqual([
    3_000, 10, 500,
  ]);
});

test.each<[Partial<Flow>, tone: string, text: string, kind: string]>([
  [{ paused: 'response', status: 200, contentType: 'application/json' }, 'paused', 'Paused', 'json'],
  [{ status: 101 }, 'info', '101', 'ws'],
  [{ status: null, state: 'failed' }, 'failed', 'Failed', 'other'],
  [{ status: null, state: 'pending' }, 'pending', '', 'other'],
  [{ status: null, state: 'tunnel' }, 'tunnel', 'Tunnel', 'other'],
  [{ status: 503, graphql: 'Boats', contentType: 'application/json' }, 'server', '503', 'graphql'],
  [{ status: 304, contentType: 'image/svg+xml' }, 'redirect', '304', 'xml'],
])('%o is read as %s', (given, tone, text, kind) => {
  const flow = flowOf(1, given);
  expect([flowTone(flow), statusText(flow), contentKind(flow)]).toEqual([tone, text, kind]);
});

test('words are found in any order and across what is said of a request; other filters hold for all', () => {
  const flows = [
    flowOf(1, { method: 'POST', url: 'https://a.example/Login', contentType: 'text/html', client: client('Harbor') }),
    flowOf(2, { status: 404, rules: ['No boats'] }),
    flowOf(3, { status: null, state: 'failed' }),
  ];
  const found = (filter: Partial<FlowFilter>) =>
    ids(filterFlows(flows, { query: '', kind: 'all', status: 'all', client: '', ...filter }));
  expect(filterFlows(flows, { query: '  ', kind: 'all', status: 'all', client: '' })).toBe(flows);
  expect(found({ query: 'login post' })).toEqual([1]);
  expect(found({ query: 'boats' })).toEqual([2]);
  expect(found({ query: 'pier', bodyMatches: new Set([1, 3]) })).toEqual([1, 3]);
  expect(found({ query: 'pier', bodyMatches: new Set([1, 3]), kind: 'html' })).toEqual([1]);
  expect(found({ status: 'errors' })).toEqual([2, 3]);
  expect(found({ status: '4xx' })).toEqual([2]);
  expect([found({ client: 'Harbor' }), found({ client: 'harbor' })]).toEqual([[1], []]);
});

const client = (name: string): Flow['client'] => ({ name, kind: 'device', id: null });

test('equal ones keep the order in which they came, whichever way they are sorted', () => {
  const flows = [null, 200, 404, 200].map((status, id) => flowOf(id, { status, path: `/${'bab'[id] ?? 'c'}` }));
  expect(ids(sortFlows(flows, 'status', false))).toEqual([2, 1, 3, 0]);
  expect(ids(sortFlows(flows, 'status', true))).toEqual([0, 1, 3, 2]);
  expect(ids(sortFlows(flows, 'path', true))).toEqual([1, 0, 2, 3]);
  expect(ids(sortFlows(flows, 'time', false))).toEqual([3, 2, 1, 0]);
});
