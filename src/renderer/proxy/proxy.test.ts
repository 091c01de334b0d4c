import { expect, onTestFinished, test, vi } from 'vitest';
import type { Flow, FlowDetail } from '../../shared/proxy.ts';
import { newApp } from '../state/testing.ts';
import { emptyDraft, RequestDraft } from './request-draft.svelte.ts';

const flowOf = (id: number, given: Partial<Flow> = {}) =>
  ({ id, method: 'GET', url: `/${id}`, rules: [], client: null, messages: 0, ...given }) as Flow;
const flows = (...ids: number[]) => ids.map((id) => flowOf(id));

function proxyWith(answers: Record<string, unknown> = {}) {
  const detail = async (id: number) => ({ summary: flowOf(id), messages: [] }) as unknown as FlowDetail;
  return newApp({ proxy: { detail, ...answers } }).proxy;
}

test('the next request is chosen when those before the reader are removed', () => {
  const proxy = proxyWith();
  proxy.receive(flows(1, 2, 3, 4, 5));
  proxy.select(2);
  proxy.pick(4, 'range');
  expect(proxy.chosenRows).toEqual([2, 3, 4]);
  proxy.pick(3, 'toggle');
  void proxy.remove(proxy.chosenRows);
  expect([proxy.visible.map(({ id }) => id), proxy.selectedId]).toEqual([[1, 3, 5], 3]);
  proxy.select(5);
  void proxy.remove([5]);
  expect(proxy.selectedId).toBe(3);
  void proxy.remove([1, 3]);
  expect(proxy.selectedId).toBeNull();
});

test('late news of what was taken off the list does not bring it back', () => {
  vi.useFakeTimers();
  const proxy = proxyWith({ remove: () => {}, clear: () => {} });
  const listed = () => {
    vi.runAllTimers();
    return proxy.visible.map(({ id }) => id);
  };
  proxy.receive(flows(1, 2));
  void proxy.remove([1]);
  proxy.receive(flows(1));
  expect(listed()).toEqual([2]);
  void proxy.clear();
  const now = Date.now();
  const file = { name: '', kind: 'import', id: null } as const;
  proxy.receive([
    flowOf(3, { started: now - 1 }),
    flowOf(4, { started: now }),
    flowOf(5, { started: now - 1, client: file }),
  ]);
  expect(listed()).toEqual([4, 5]);
  vi.setSystemTime(now - 3_600_000);
  proxy.receive([flowOf(6, { started: Date.now() })]);
  expect(listed()).toEqual([4, 5, 6]);
  vi.useRealTimers();
});

test('a held request stays before the reader until it is let go', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let held: number[] = [];
  const proxy = proxyWith({ clear: async () => held });
  const tell = (...news: Flow[]) => (proxy.receive(news), vi.runAllTimers());
  const listed = () => proxy.flows.map(({ id, paused }) => (paused ? -id : id));
  const paused = 'request';
  const started = Date.now() - 1;
  // The second one was let go just before the list is cleared, and nobody has told the page.
  tell(flowOf(1, { started, paused }), flowOf(2, { started, paused }), flowOf(3, { started }));
  held = [1];
  await proxy.clear();
  expect(listed()).toEqual([-1]);
  // Still on its way when the list was cleared.
  tell(flowOf(3, { started, paused }), flowOf(4, { started }));
  tell(...Array.from({ length: 3_100 }, (_, at) => flowOf(10 + at, { started: Date.now() })));
  expect([listed().slice(0, 2), proxy.flows.length]).toEqual([[-1, -3], 3_000]);
  tell(flowOf(1, { started }), flowOf(3, { started }));
  expect(listed().some((id) => id < 0)).toBe(false);
  tell(flowOf(3_200, { paused }));
  const removal = proxy.remove([3_200]);
  tell(flowOf(3_200, { paused }));
  await removal;
  expect(proxy.flows.at(-1)!.id).toBe(3_109);
});

test('an answer that is held is there at once, however long its request took to read', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let paused: Flow['paused'] = 'request';
  const detail = async (id: number) => {
    await new Promise((resolve) => setTimeout(resolve, paused === 'request' ? 1_000 : 0));
    return { summary: flowOf(id, { paused }), messages: [] } as unknown as FlowDetail;
  };
  const proxy = proxyWith({ detail });
  proxy.receive([flowOf(1, { paused })]);
  proxy.select(1);
  await vi.advanceTimersByTimeAsync(1_000);
  paused = 'response';
  proxy.receive([flowOf(1, { paused })]);
  await vi.advanceTimersByTimeAsync(100);
  expect(proxy.detail?.summary.paused).toBe('response');
});

test('an order that was changed goes on changed when all are let go together', async () => {
  const paused = 'request';
  const resumed: unknown[][] = [];
  const { proxy, composer } = newApp({
    proxy: {
      detail: async (id: number) => ({ summary: flowOf(id, { paused }), request: { headers: [], text: '1000' } }),
      resume: async (...given: unknown[]) => (resumed.push(given), { ok: true }),
    },
  });
  proxy.receive([flowOf(1, { paused }), flowOf(2, { paused })]);
  proxy.select(1);
  await vi.waitFor(() => expect(composer.held?.text.body).toBe('1000'));
  composer.held!.text.body = '1';
  await composer.resumeAll();
  expect(resumed).toEqual([
    [1, { type: 'request', method: 'GET', url: '/1', headers: [], body: '1' }],
    [2, { type: 'continue' }],
  ]);
});

test('while an address is typed, the Host line beside it names the server that it would reach', () => {
  const live = 'https://shop.example/a';
  const headers = 'Accept: x\nhost: localhost:3000';
  const listed = { url: live, remote: 'http://localhost:3000/a' };
  const draft = new RequestDraft(1, 'request', { ...emptyDraft(), url: live, headers }, 'held', listed);
  const type = (url: string) => {
    while (!url.startsWith(draft.text.url)) draft.readdress(draft.text.url.slice(0, -1));
    while (draft.text.url !== url) draft.readdress(url.slice(0, draft.text.url.length + 1));
    return draft.text.headers.split('\n')[1];
  };
  expect(type('http://staging.example/a')).toBe('host: staging.example');
  expect(type('https://shop.example/b')).toBe('host: localhost:3000');
  draft.leave();
  expect([draft.text.headers, draft.filled.headers]).toEqual(Array(2).fill('Accept: x\nhost: shop.example'));
  draft.text.headers = 'Host: tenant.example';
  expect([type('http://third.example/'), draft.text.headers]).toEqual([undefined, 'Host: tenant.example']);
});

test('a page that begins anew shows what is held', async () => {
  const proxy = proxyWith({ flows: async () => [flowOf(1), flowOf(2, { paused: 'request' })] });
  proxy.start();
  await vi.waitFor(() => expect(proxy.selectedId).toBe(2));
});

test('an answer about a request that was left, or kept no longer, is not shown as another', async () => {
  const asked: [id: number, answer: (detail: FlowDetail | null) => void][] = [];
  const detail = (id: number) => new Promise<FlowDetail | null>((answer) => asked.push([id, answer]));
  const proxy = proxyWith({ detail });
  const told = (id: number, messages = 0) => ({ summary: flowOf(id, { messages }), messages: [] }) as never;
  proxy.receive(flows(1, 2, 3));
  proxy.select(1);
  proxy.select(2);
  proxy.select(3);
  asked[0]![1](told(1));
  // What was passed by on the way is not asked for.
  await vi.waitFor(() => expect(asked.map(([id]) => id)).toEqual([1, 3]));
  expect(proxy.detail).toBeNull();
  asked[1]![1](told(3, 2));
  await vi.waitFor(() => expect([proxy.detail?.summary.id, proxy.detailSide]).toEqual([3, 'messages']));

  proxy.detailSide = 'timing';
  proxy.receive([flowOf(3, { messages: 3 })]);
  await vi.waitFor(() => expect(asked).toHaveLength(3));
  asked[2]![1](null);
  await vi.waitFor(() => expect([proxy.detail, proxy.detailGone, proxy.detailSide]).toEqual([null, true, 'timing']));
});

test('bodies are searched for what stands in the field when typing pauses', async () => {
  vi.useFakeTimers();
  const answers: ((ids: number[]) => void)[] = [];
  const search = vi.fn((_text: string) => new Promise<number[]>((answer) => answers.push(answer)));
  const proxy = proxyWith({ search });
  const found = () => proxy.visible.map(({ id }) => id);
  proxy.receive(flows(1, 2, 3));
  for (const typed of ['pi', 'pie', 'pier ']) proxy.query = typed;
  await vi.advanceTimersByTimeAsync(250);
  expect(search.mock.calls).toEqual([['pier']]);
  proxy.query = 'piers';
  answers[0]!([1]);
  await vi.advanceTimersByTimeAsync(250);
  expect([found(), proxy.searching]).toEqual([[], true]);
  answers[1]!([2]);
  await vi.advanceTimersByTimeAsync(0);
  expect([found(), proxy.searching]).toEqual([[2], false]);
  proxy.receive(flows(4));
  await vi.advanceTimersByTimeAsync(250);
  answers[2]!([2, 4]);
  await vi.advanceTimersByTimeAsync(0);
  expect(found()).toEqual([2, 4]);
  proxy.query = 'piers 4';
  expect(found()).toEqual([2, 4]);
  proxy.query = 'quay';
  expect(found()).toEqual([]);
  proxy.query = 'pi';
  expect(found()).toEqual([]);
  vi.useRealTimers();
});
