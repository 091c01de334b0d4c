/** What was recorded, and the news of it. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isHeld, isImported, surplus } from '../../shared/flow-room.ts';
import type { FlowClient, FlowDetailRow, FlowRow } from '../../shared/proxy-engine.ts';
import type { FlowMessage } from '../../shared/proxy.ts';
import { placeOf } from './address.ts';
import { KeptBody, MOST_KEPT, type PackedBody, readableBody } from './bodies.ts';
import type { Headers } from './headers.ts';

/** Of all bodies and messages together; what was imported has as much again. */
const MOST_BYTES = 256 * 1024 * 1024;
/** After so much more, or so many more requests, one looks again whether there is too much: not with each piece. */
const LOOK_BYTES = 16 * 1024 * 1024;
const LOOK_FLOWS = 100;
/** Shorter ones are what a list is read for, and take hardly any room. */
const LONG = 64 * 1024;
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
  /** The last ones of a long conversation; the row counts all. */
  messages: FlowMessage[] = [];
  #messageBytes = 0;
  /** What the app called its server, where that is not the host in the address: who sends it again means the same one. */
  servername: string | undefined;
  #store: FlowStore;
  #growing: NodeJS.Timeout | undefined;

  constructor(
    store: FlowStore,
    readonly row: FlowRow,
    headers: Headers,
    private isRead: boolean,
  ) {
    this.#store = store;
    this.request = this.body(headers);
  }

  body(headers: Headers): KeptBody {
    return new KeptBody(headers, this.isRead ? MOST_KEPT : 0, (bytes) => {
      this.#store.grow(bytes);
      this.grew();
    });
  }

  /** Somebody can read it, or could again. */
  get isKept(): boolean {
    return this.#store.keeps(this);
  }

  /** What it holds of bodies and messages, in bytes. */
  get kept(): number {
    return this.request.kept + (this.response?.kept ?? 0) + this.#messageBytes;
  }

  get isWhole(): boolean {
    return (
      this.request.isWhole && this.response?.isWhole !== false && this.messages.length === (this.row.messages ?? 0)
    );
  }

  /** Gives up what is long of it, and answers how much that was. */
  shorten(): number {
    const before = this.kept;
    for (const body of [this.request, this.response]) if (body && body.kept > LONG) body.letGo();
    if (this.#messageBytes > LONG) this.#dropMessages(LONG);
    return before - this.kept;
  }

  /** The oldest go, until no more than so much is left, or one. */
  #dropMessages(most: number): void {
    let gone = 0;
    while (this.#messageBytes > most && gone < this.messages.length - 1) {
      this.#messageBytes -= this.messages[gone++]!.size + PER_MESSAGE;
    }
    this.messages.splice(0, gone);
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
    this.row.requestSize = this.request.size + this.request.passed;
    if (this.response) this.row.responseSize = this.response.size + this.response.passed;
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
    this.#messageBytes += message.size + PER_MESSAGE;
    // Many at a time: each time the rest is moved.
    if (this.#messageBytes > MOST_KEPT) this.#dropMessages(MOST_KEPT * 0.75);
    this.#store.grow(message.size + PER_MESSAGE);
    this.change({ messages: (this.row.messages ?? 0) + 1 });
  }

  get packed(): KeptFlow {
    const { row, version, request, response, messages } = this;
    return { summary: row, version, request: request.packed, response: response?.packed ?? null, messages };
  }

  detail(): Promise<FlowDetailRow> {
    return readable(this.packed);
  }
}

/** All that is kept of a flow, its bodies as they came: reading them takes long. */
export type KeptFlow = Pick<FlowDetailRow, 'summary' | 'version' | 'messages'> & {
  request: PackedBody;
  response: PackedBody | null;
};

export async function readable({ request, response, ...others }: KeptFlow): Promise<FlowDetailRow> {
  const [asked, answered] = await Promise.all([readableBody(request), response && readableBody(response)]);
  return { ...others, request: asked, response: answered };
}

export class FlowStore {
  isRecording = true;
  /** What comes now belongs to it. */
  repository = '';
  #flows = new Map<number, Flow>();
  /** Taken off the list by a person, who may want them back: those removed first come first. */
  #removed = new Map<number, Flow>();
  /** Since one looked last whether there is too much. */
  #grown = 0;
  #begun = 0;
  #news = new Map<number, FlowRow>();
  #heard: (() => void) | null = null;

  /** @param lastId of the engine before this one: no id is ever used again */
  constructor(private lastId: number) {}

  /**
   * @param client null: a program that is none of our business, and whose requests pass unseen
   * @param wanted also while nothing is recorded: somebody must see it, or a script read it
   */
  begin(
    method: string,
    address: string,
    client: FlowClient | null,
    headers: Headers,
    { isAwaited = false, isRead = false } = {},
  ): Flow {
    const row: FlowRow = {
      id: ++this.lastId,
      started: Date.now(),
      method,
      ...placeOf(address),
      state: 'pending',
      requestSize: 0,
      responseSize: 0,
      repository: this.repository,
      rules: [],
      ...(client && { client }),
    };
    const isListed = client !== null && (this.isRecording || isAwaited);
    const flow = new Flow(this, row, headers, isListed || isRead);
    if (isListed) {
      this.list(flow);
      this.tell(flow);
      if (++this.#begun >= LOOK_FLOWS) this.#makeRoom();
    }
    return flow;
  }

  /** Also one that was cleared, or has grown old, since it began: somebody must see it now. */
  list(flow: Flow): void {
    this.#removed.delete(flow.row.id);
    this.#flows.set(flow.row.id, flow);
  }

  get(id: number): Flow | undefined {
    return this.#flows.get(id);
  }

  keeps({ row }: Flow): boolean {
    return this.#flows.has(row.id) || this.#removed.has(row.id);
  }

  grow(bytes: number): void {
    this.#grown += bytes;
    if (this.#grown >= LOOK_BYTES) this.#makeRoom();
  }

  /** Where it costs least: first what was removed, then long bodies, then whole requests, the oldest of each. */
  #makeRoom(): void {
    this.#grown = this.#begun = 0;
    // One that was held may have come back behind younger ones.
    const flows = [...this.#flows.values()].sort((one, other) => one.row.id - other.row.id);
    for (const id of surplus(flows.map(({ row }) => row))) this.#flows.delete(id);
    for (const id of surplus([...this.#removed.values()].map(({ row }) => row))) this.#removed.delete(id);
    for (const wanted of [true, false]) {
      const alike = ({ row }: Flow) => isImported(row) === wanted;
      const listed = flows.filter((flow) => alike(flow) && this.#flows.has(flow.row.id));
      const removed = [...this.#removed.values()].filter(alike);
      let tooMuch = [...listed, ...removed].reduce((sum, { kept }) => sum + kept, -MOST_BYTES);
      const free = (from: Flow[], give: (flow: Flow) => number) => {
        for (const flow of from) {
          if (tooMuch <= 0) return;
          tooMuch -= give(flow);
        }
      };
      const idle = listed.filter(({ row }) => !isHeld(row));
      free(removed, ({ row, kept }) => (this.#removed.delete(row.id), kept));
      free(idle, (flow) => flow.shorten());
      free(idle, ({ row, kept }) => (this.#flows.delete(row.id), kept));
    }
  }

  remove(ids: Iterable<number>): void {
    for (const id of ids) {
      const flow = this.#flows.get(id);
      this.#flows.delete(id);
      if (!flow?.row.scripted) this.#news.delete(id);
      if (flow) this.#removed.set(id, flow);
    }
    this.#makeRoom();
  }

  /** Puts back what was removed, and answers how much of it was still there. */
  restore(ids: Iterable<number>): number {
    const back = [...ids].flatMap((id) => this.#removed.get(id) ?? []);
    for (const flow of back) {
      this.list(flow);
      this.tell(flow);
    }
    this.#makeRoom();
    return back.length;
  }

  /** Answers which are held, and stay. */
  clear(): number[] {
    const held = [...this.#flows.values()].filter(({ row }) => isHeld(row)).map(({ row }) => row.id);
    const stays = new Set(held);
    this.remove([...this.#flows.keys()].filter((id) => !stays.has(id)));
    return held;
  }

  tell({ row }: Flow): void {
    // Whoever cleared the list has not let it go: its script still has to hear of it.
    if (!this.#flows.has(row.id) && !row.scripted) return;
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
    return rows.map((row) => ({ ...row, ...(!this.#flows.has(row.id) && { unlisted: true }) }));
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
