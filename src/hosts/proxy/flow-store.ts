/** What was recorded, and the news of it. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FlowClient, FlowDetailRow, FlowRow } from '../../shared/proxy-engine.ts';
import type { FlowMessage } from '../../shared/proxy.ts';
import { placeOf } from './address.ts';
import { KeptBody, MOST_KEPT } from './bodies.ts';
import type { Headers } from './headers.ts';

const MOST_FLOWS = 3_000;
const MOST_BYTES = 256 * 1024 * 1024;
/** What a message takes besides its words. */
const PER_MESSAGE = 200;
/** A stream is read as it comes, and a long download counts up. */
const GROWTH_MS = 250;
/** For so many bytes one more millisecond goes by between the news. */
const GROWTH_BYTES = 5_000;
/** Every app waits while we look for a text. */
const SEARCH_MS = 10;

export class Flow {
  version = 'HTTP/1.1';
  request: KeptBody;
  response: KeptBody | null = null;
  messages: FlowMessage[] = [];
  /** What the app called its server, where that is not the host in the address: who sends it again means the same one. */
  servername: string | undefined;
  #store: FlowStore;
  #growing: NodeJS.Timeout | undefined;

  constructor(
    store: FlowStore,
    readonly row: FlowRow,
    headers: Headers,
    private isKept: boolean,
  ) {
    this.#store = store;
    this.request = this.body(headers);
  }

  body(headers: Headers): KeptBody {
    return new KeptBody(headers, this.isKept ? MOST_KEPT : 0, (bytes) => {
      this.#store.grow(this, bytes);
      this.grew();
    });
  }

  /** There is more of it; told now and then, for it may come without a pause, and whoever looks at it reads all of it. */
  grew(): void {
    if (this.row.durationMs !== undefined || this.#growing) return;
    const kept = this.request.kept + (this.response?.kept ?? 0);
    this.#growing = setTimeout(() => this.change({}), GROWTH_MS + kept / GROWTH_BYTES);
  }

  /** Tells the news of it. */
  change(news: Partial<FlowRow>): void {
    clearTimeout(this.#growing);
    this.#growing = undefined;
    Object.assign(this.row, news);
    this.row.requestSize = this.request.size;
    this.row.responseSize = this.response?.size ?? this.row.responseSize;
    this.#store.tell(this);
  }

  acted(rule: string): void {
    if (!this.row.rules.includes(rule)) this.change({ rules: [...this.row.rules, rule] });
  }

  settle(state: FlowRow['state'], error?: string): void {
    if (this.row.durationMs !== undefined) return;
    this.change({ state, durationMs: Date.now() - this.row.started, ...(error !== undefined && { error }) });
  }

  say(message: FlowMessage): void {
    this.messages.push(message);
    this.#store.grow(this, message.size + PER_MESSAGE);
    this.change({ messages: this.messages.length });
  }

  async detail(): Promise<FlowDetailRow> {
    const [request, response] = await Promise.all([this.request.shown(), this.response?.shown()]);
    return { summary: this.row, version: this.version, request, response: response ?? null, messages: this.messages };
  }
}

export class FlowStore {
  isRecording = true;
  #flows = new Map<number, Flow>();
  #sizes = new Map<number, number>();
  #bytes = 0;
  /** Taken off the list by a person, who may want them back: with their sizes, the oldest first. */
  #removed = new Map<number, { flow: Flow; size: number }>();
  #news = new Map<number, FlowRow>();
  #heard: (() => void) | null = null;

  /**
   * @param lastId of the engine before this one: no id is ever used again
   * @param forgotten hears of each that is kept no longer
   */
  constructor(
    private lastId: number,
    private forgotten: (id: number) => void,
  ) {}

  /**
   * @param client null: a program that is none of our business, and whose requests pass unseen
   * @param isAwaited somebody must see it, also while nothing is recorded
   */
  begin(method: string, address: string, client: FlowClient | null, headers: Headers, isAwaited = false): Flow {
    const row: FlowRow = {
      id: ++this.lastId,
      started: Date.now(),
      method,
      ...placeOf(address),
      state: 'pending',
      requestSize: 0,
      responseSize: 0,
      rules: [],
      ...(client && { client }),
    };
    const isKept = client !== null && (this.isRecording || isAwaited);
    const flow = new Flow(this, row, headers, isKept);
    if (isKept) {
      this.#flows.set(row.id, flow);
      this.tell(flow);
      this.#makeRoom();
    }
    return flow;
  }

  get(id: number): Flow | undefined {
    return this.#flows.get(id);
  }

  grow(flow: Flow, bytes: number): void {
    const { id } = flow.row;
    // What was cleared, or never recorded, counts no longer.
    if (!this.#flows.has(id)) return;
    this.#sizes.set(id, (this.#sizes.get(id) ?? 0) + bytes);
    this.#bytes += bytes;
    this.#makeRoom();
  }

  #makeRoom(): void {
    const isTooMuch = () => this.#bytes > MOST_BYTES || this.#flows.size > MOST_FLOWS;
    for (const [id, { size }] of this.#removed) {
      if (!isTooMuch()) return;
      this.#removed.delete(id);
      this.#bytes -= size;
    }
    while (isTooMuch() && this.#flows.size > 1) this.#forgetOldest();
  }

  #forgetOldest(): void {
    const [oldest] = this.#flows.keys();
    this.#forget(oldest!);
  }

  #forget(id: number): void {
    this.#flows.delete(id);
    this.#bytes -= this.#sizes.get(id) ?? 0;
    this.#sizes.delete(id);
    this.forgotten(id);
  }

  remove(ids: Iterable<number>): void {
    for (const id of ids) {
      const flow = this.#flows.get(id);
      const size = this.#sizes.get(id) ?? 0;
      this.#forget(id);
      this.#news.delete(id);
      if (!flow) continue;
      this.#removed.set(id, { flow, size });
      this.#bytes += size;
    }
    for (const [id, { size }] of this.#removed) {
      if (this.#removed.size <= MOST_FLOWS) break;
      this.#removed.delete(id);
      this.#bytes -= size;
    }
  }

  /** Puts back what was removed, and answers how much of it was still there. */
  restore(ids: Iterable<number>): number {
    const back = [...ids].flatMap((id) => this.#removed.get(id) ?? []);
    for (const { flow, size } of back) {
      this.#removed.delete(flow.row.id);
      this.#flows.set(flow.row.id, flow);
      this.#sizes.set(flow.row.id, size);
    }
    // The oldest go first where there are too many.
    this.#flows = new Map([...this.#flows].sort(([one], [other]) => one - other));
    for (const { flow } of back) this.tell(flow);
    this.#makeRoom();
    return back.length;
  }

  clear(): void {
    this.remove([...this.#flows.keys()]);
    this.#news.clear();
  }

  tell({ row }: Flow): void {
    if (!this.#flows.has(row.id)) return;
    this.#news.set(row.id, row);
    this.#heard?.();
  }

  async next(ms: number): Promise<FlowRow[]> {
    if (this.#news.size === 0) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, ms);
        this.#heard = () => (clearTimeout(timer), resolve());
      });
      this.#heard = null;
    }
    const rows = [...this.#news.values()].sort((a, b) => a.id - b.id);
    this.#news.clear();
    return rows.map((row) => ({ ...row }));
  }

  /** In any letter case. */
  async search(text: string): Promise<number[]> {
    const wanted = text.toLowerCase();
    const found: number[] = [];
    let began = performance.now();
    for (const flow of [...this.#flows.values()]) {
      const heads = [flow.row.url, flow.request.headers, flow.response?.headers ?? []].flat(2);
      let holds = heads.some((part) => part.toLowerCase().includes(wanted));
      holds ||= flow.messages.some((message) => message.text?.toLowerCase().includes(wanted));
      for (const body of holds ? [] : [flow.request, flow.response]) {
        holds ||= body !== null && body.kept > 0 && ((await body.text())?.toLowerCase().includes(wanted) ?? false);
      }
      if (holds) found.push(flow.row.id);
      if (performance.now() - began < SEARCH_MS) continue;
      await nextTurn();
      began = performance.now();
    }
    return found;
  }
}
