/** The traffic that the debugging proxy has recorded, and what the developer looks at of it. */
import { tick } from 'svelte';
import { isHeld, isImported } from '../../shared/flow-room.ts';
import type { Flow, FlowDetail, FlowMessage, ProxyStatus } from '../../shared/proxy.ts';
import { Readings } from '../../shared/turns.ts';
import { counted } from '../../shared/words.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import type { OperationHistory, WayBack } from '../state/operation-history.svelte.ts';
import { readText, removeText, writeText } from '../state/storage.ts';
import { type ContentKind, filterFlows, mergeFlows, type SortKey, sortFlows, type StatusFilter } from './flow-list.ts';

const SHOWN_KEY = 'tarvik.proxy.shown';
/** What it was called before. */
const FORMER_SHOWN_KEY = 'tarvik.glimmet.shown';

/** Shorter texts stand in nearly every body. */
const BODY_SEARCH_FROM = 3;
const BODY_SEARCH_DELAY = 250;

const STEP = 100;
/** So much longer than a request took to read and to draw is it left alone. */
const REST = 5;

/** Where a new order begins with the largest. */
const LARGEST_FIRST: readonly SortKey[] = ['status', 'size', 'duration'];

export type DetailSide = 'request' | 'response' | 'messages' | 'timing';
export type DetailView = 'headers' | 'query' | 'cookies' | 'body' | 'raw';

export class ProxyStore {
  /** The newest requests, in the order in which they began. */
  flows = $state.raw<readonly Flow[]>([]);
  /** There is news in the list. */
  readonly heard = new Listeners();
  /** Somebody looks at a request. */
  readonly looked = new Listeners();
  status = $state.raw<ProxyStatus>({ running: false, port: null, recording: true, targets: [] });
  /** Told, and not yet in the list. */
  readonly #news: Flow[] = [];
  /** News of what was taken off the list may be on its way still. */
  readonly #removed = new Set<number>();
  #clearedAt = 0;
  /** Held since, or still: their news counts, whatever was cleared. */
  #held = new Set<number>();
  #step: ReturnType<typeof setTimeout> | undefined;
  /** It is being started or stopped. */
  busy = $state(false);
  /** Whether it has its button on the stripe. */
  shown = $state(readShown());

  selectedId = $state<number | null>(null);
  /** It came before the reader by itself, who has not chosen any since: no key removes it. */
  cameUp = false;
  /** Those that are exported or removed together; the selected one is among them at first. */
  picked = $state.raw<ReadonlySet<number>>(new Set());
  detail = $state.raw<FlowDetail | null>(null);
  /** The selected one is kept no longer. */
  detailGone = $state(false);
  /** It is shown large, over the window. */
  detailOpen = $state(false);
  detailSide = $state<DetailSide>('response');
  detailView = $state<DetailView>('body');
  /** The message that is read, and its place in the whole conversation, whose beginning may be gone. */
  detailMessage = $state.raw<{ at: number; message: FlowMessage } | null>(null);
  #shownId: number | null = null;
  /** A long conversation is read whole with each new message: the longer that took, the longer until the next time. */
  #lookAgain: ReturnType<typeof setTimeout> | undefined;
  #rest = 0;
  readonly #details = new Readings(async () => {
    const id = this.selectedId;
    return { id, detail: id === null ? null : await tarvik.proxy.detail(id) };
  });

  #query = $state('');
  kind = $state<ContentKind>('all');
  statusFilter = $state<StatusFilter>('all');
  /** The name of an app; empty for any. */
  client = $state('');
  sortKey = $state<SortKey>('time');
  ascending = $state(true);
  #bodyMatches = $state.raw<ReadonlySet<number> | null>(null);
  #searchTimer: ReturnType<typeof setTimeout> | undefined;
  #searchRest = 0;
  #searched = '';
  /** Nobody has looked into the bodies yet for what is typed. */
  searching = $state(false);

  readonly visible = $derived.by(() => {
    const { kind, statusFilter: status, client } = this;
    const filter = { query: this.#query, kind, status, client, bodyMatches: this.#bodyMatches };
    return sortFlows(filterFlows(this.flows, filter), this.sortKey, this.ascending);
  });
  readonly clients = $derived([...new Set(this.flows.map(({ client }) => client?.name ?? ''))].filter(Boolean).sort());
  /** What is typed does not count: it stands there to be read. */
  readonly filtering = $derived(this.kind !== 'all' || this.statusFilter !== 'all' || this.client !== '');

  constructor(
    private notice: Notice,
    private docks: Docks,
    private history: OperationHistory,
  ) {}

  start(): void {
    tarvik.proxy.onFlows((flows) => this.receive(flows));
    tarvik.proxy.onStatus((status) => {
      this.status = status;
      if (status.said !== undefined) this.notice.announce(status.said);
    });
    // What is told meanwhile is newer than the answers.
    const { status } = this;
    void tarvik.proxy.flows().then((listed) => {
      this.flows = mergeFlows(listed, this.flows);
      // An app may wait since before the page began anew.
      this.heard.tell();
    });
    void tarvik.proxy.status().then((now) => this.status === status && (this.status = now));
  }

  /** At once, and where an app talks without a pause in steps that one can follow. */
  receive(news: readonly Flow[]): void {
    // Set back since then, the clock cannot tell any more what came before.
    if (this.#clearedAt > Date.now()) this.#clearedAt = 0;
    for (const flow of news) if (isHeld(flow)) this.#held.add(flow.id);
    this.#news.push(...news.filter((flow) => !this.#isGone(flow)));
    if (this.#step === undefined) this.#takeNews();
  }

  #isGone(flow: Flow): boolean {
    const { id, started } = flow;
    if (this.#held.has(id)) return false;
    return this.#removed.has(id) || (started < this.#clearedAt && !isImported(flow));
  }

  #takeNews(): void {
    const news = this.#news.splice(0);
    this.#step = news.length > 0 ? setTimeout(() => this.#takeNews(), STEP) : undefined;
    if (news.length === 0) return;
    this.flows = mergeFlows(this.flows, news);
    const looked = news.findLast(({ id }) => id === this.selectedId);
    const before = this.detail?.summary;
    // An app waits for whoever looks at what is held now.
    if (looked && before && (looked.paused !== before.paused || looked.state !== before.state)) void this.#loadDetail();
    else if (looked) this.#lookAgain ??= setTimeout(() => this.#loadDetail(), this.#rest);
    // What comes in now may hold it too.
    if (this.#bodyMatches) this.#searchBodiesIn(this.#searchRest);
    this.heard.tell();
  }

  // Running

  startProxy(deviceIds: readonly string[]): Promise<void> {
    return this.#change(() => tarvik.proxy.start(deviceIds));
  }

  /** These devices and no others, while it runs. */
  pointAt(deviceIds: readonly string[]): Promise<void> {
    return this.#change(() => tarvik.proxy.setTargets(deviceIds));
  }

  stopProxy(): Promise<void> {
    return this.#change(() => tarvik.proxy.stop());
  }

  async #change(change: () => Promise<ProxyStatus>): Promise<void> {
    this.status = await this.whileBusy(change);
  }

  /** Nothing else is started, stopped or pointed meanwhile. */
  async whileBusy<T>(work: () => Promise<T>): Promise<T> {
    this.busy = true;
    try {
      return await work();
    } finally {
      this.busy = false;
    }
  }

  async setRecording(on: boolean): Promise<void> {
    this.status = await tarvik.proxy.setRecording(on);
  }

  /** Hidden, it is stopped too: nothing stays pointed at a proxy whose controls are out of sight. */
  setShown(on: boolean): void {
    this.shown = on;
    writeText(SHOWN_KEY, on ? 'yes' : 'no');
    if (on) return;
    this.detailOpen = false;
    if (this.docks.isOpen('proxy')) this.docks.closePanel();
    if (this.status.running) void this.stopProxy();
  }

  // What is looked at

  /** Another sheet comes up, or the reader is done with it. */
  closeDetail(): void {
    this.detailOpen = false;
  }

  select(id: number | null): void {
    this.looked.tell();
    this.cameUp = false;
    this.picked = new Set(id === null ? [] : [id]);
    if (id === this.selectedId) return;
    this.selectedId = id;
    this.detail = null;
    this.detailGone = false;
    this.#shownId = null;
    if (id !== null) void this.#loadDetail();
  }

  bringUp(id: number): void {
    this.select(id);
    this.cameUp = true;
  }

  async #loadDetail(): Promise<void> {
    clearTimeout(this.#lookAgain);
    this.#lookAgain = undefined;
    const began = performance.now();
    const { id, detail } = await this.#details.fresh();
    if (id === null || id !== this.selectedId) return;
    if (detail && id !== this.#shownId) {
      this.#shownId = id;
      if (detail.summary.messages > 0) this.detailSide = 'messages';
      else if (this.detailSide === 'messages') this.detailSide = 'response';
      this.detailMessage = null;
    }
    this.detail = detail;
    this.detailGone = detail === null;
    // Drawing a long text takes longer than reading it.
    await tick();
    this.#rest = REST * (performance.now() - began);
  }

  /** "range": from the selected one to this one. */
  pick(id: number, how: 'toggle' | 'range'): void {
    this.cameUp = false;
    const picked = new Set(this.picked);
    if (how === 'toggle') {
      if (!picked.delete(id)) picked.add(id);
    } else {
      const ends = [this.selectedId, id].map((end) => this.visible.findIndex((flow) => flow.id === end));
      if (ends.includes(-1)) return;
      for (const flow of this.visible.slice(Math.min(...ends), Math.max(...ends) + 1)) picked.add(flow.id);
    }
    this.picked = picked;
  }

  pickAll(): void {
    this.cameUp = false;
    this.picked = new Set(this.visible.map(({ id }) => id));
  }

  /** What an act on several means: those picked, as they are listed. */
  get chosenRows(): number[] {
    if (this.picked.size === 0) return this.selectedId === null ? [] : [this.selectedId];
    return this.visible.filter(({ id }) => this.picked.has(id)).map(({ id }) => id);
  }

  /** One way, the other way, and back to the order in which they came, which has no column of its own. */
  sortBy(key: SortKey): void {
    const begins = !LARGEST_FIRST.includes(key);
    const isOver = key === this.sortKey && key !== 'time' && this.ascending !== begins;
    this.ascending = isOver || (key === this.sortKey ? !this.ascending : begins);
    this.sortKey = isOver ? 'time' : key;
  }

  resetFilters(): void {
    this.kind = 'all';
    this.statusFilter = 'all';
    this.client = '';
  }

  get query(): string {
    return this.#query;
  }

  set query(query: string) {
    this.#query = query;
    clearTimeout(this.#searchTimer);
    this.#searchTimer = undefined;
    const text = query.trim();
    this.searching = text.length >= BODY_SEARCH_FROM;
    if (this.searching) this.#searchBodiesIn(BODY_SEARCH_DELAY);
    // What held the text before stays while somebody goes on typing it, and no longer.
    const goesOn = text.includes(this.#searched) || this.#searched.includes(text);
    if (!this.searching || !goesOn) this.#bodyMatches = null;
  }

  #searchBodiesIn(ms: number): void {
    this.#searchTimer ??= setTimeout(() => void this.#searchBodies(), ms);
  }

  async #searchBodies(): Promise<void> {
    this.#searchTimer = undefined;
    const began = performance.now();
    const text = this.#query.trim();
    const ids = await tarvik.proxy.search(text).catch(() => []);
    if (text !== this.#query.trim()) return;
    this.#bodyMatches = new Set(ids);
    this.#searched = text;
    this.searching = false;
    this.#searchRest = Math.max(BODY_SEARCH_DELAY, REST * (performance.now() - began));
  }

  // What is done with requests

  /** An app waits for those that are held: they stay. */
  async clear(): Promise<void> {
    this.#recordRemoval(this.flows.filter((flow) => !isHeld(flow)));
    this.#clearedAt = Date.now();
    this.#takeOff((flow) => !isHeld(flow));
    const held = new Set(await tarvik.proxy.clear());
    for (const id of held) this.#held.add(id);
    // Let go at the same moment.
    this.#takeOff((flow) => isHeld(flow) && !held.has(flow.id));
  }

  /** Also from the news that is not listed yet. */
  #takeOff(isGone: (flow: Flow) => boolean): void {
    for (const flow of [...this.flows, ...this.#news]) if (isGone(flow)) this.#held.delete(flow.id);
    const stays = (flow: Flow) => !isGone(flow);
    this.#news.splice(0, Infinity, ...this.#news.filter(stays));
    if (this.flows.every(stays)) return;
    this.flows = this.flows.filter(stays);
    const { selectedId } = this;
    if (selectedId !== null && !this.flows.some(({ id }) => id === selectedId)) this.select(null);
  }

  /** What happened once in an app may never happen again. */
  #recordRemoval(flows: readonly Flow[]): void {
    const [first] = flows;
    if (!first) return;
    const ids = flows.map(({ id }) => id);
    const undo = async (): Promise<WayBack> => {
      for (const id of ids) this.#removed.delete(id);
      this.#clearedAt = 0;
      if ((await tarvik.proxy.restore(ids)) > 0) return { ok: true };
      return { ok: false, error: 'The removed requests are no longer kept.', closed: true };
    };
    const isOne = flows.length === 1;
    const detail = isOne ? `${first.method} ${first.path}` : `${flows.length}`;
    this.history.record({ label: isOne ? 'Remove request' : 'Remove requests', detail, folder: null, undo });
  }

  /** The one after them is selected then, else the one before. Those that are held are cut off. */
  async remove(ids: readonly number[]): Promise<void> {
    if (ids.length === 0) return;
    const gone = new Set(ids);
    const isGone = ({ id }: Flow) => gone.has(id);
    const stays = (flow: Flow) => !isGone(flow);
    for (const id of ids) this.#removed.add(id);
    this.#recordRemoval(this.flows.filter(isGone));
    const at = Math.max(
      0,
      this.visible.findIndex(({ id }) => id === this.selectedId),
    );
    const next = this.visible.slice(at).find(stays) ?? this.visible.slice(0, at).findLast(stays);
    this.#takeOff(isGone);
    this.select(next?.id ?? null);
    await tarvik.proxy.remove(ids);
    // That it is held may have been on its way still: it was cut off.
    this.#takeOff(isGone);
  }

  async replay(id: number): Promise<void> {
    const sent = await answered(() => tarvik.proxy.replay(id));
    if (sent.ok) this.select(sent.id);
    else this.notice.refuse(sent.error || 'The request could not be sent again');
  }

  async exportHar(ids: readonly number[]): Promise<void> {
    const saved = await tarvik.proxy.exportHar(ids);
    if (!saved) return;
    if (saved.ok) this.notice.flash(`Saved ${counted(saved.count, 'request')}`);
    else this.notice.refuse(saved.error || 'The file could not be saved');
  }

  async importHar(): Promise<void> {
    const read = await tarvik.proxy.importHar();
    if (!read) return;
    if (!read.ok) return this.notice.refuse(read.error || 'The file could not be read');
    const { found, count, cut } = read;
    const missing = [
      count < found && `Only ${count} of its ${counted(found, 'request')} fit`,
      cut > 0 && `${counted(cut, 'request')} came without a long body`,
    ].filter(Boolean);
    if (missing.length > 0) this.notice.refuse(missing.join('. '));
  }
}

function readShown(): boolean {
  const former = readText(FORMER_SHOWN_KEY);
  if (former !== null) {
    if (readText(SHOWN_KEY) === null) writeText(SHOWN_KEY, former);
    removeText(FORMER_SHOWN_KEY);
  }
  return readText(SHOWN_KEY) !== 'no';
}
