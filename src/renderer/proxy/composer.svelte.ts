/** Requests that a person writes or changes: new ones, and those that a breakpoint holds. */
import { isHeld } from '../../shared/flow-room.ts';
import { isHostOf } from '../../shared/host-line.ts';
import type { Flow, FlowBody, HeaderPair, ResumeAction, SendRequest } from '../../shared/proxy.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered } from '../failure.ts';
import { writtenCloseQuestion } from '../frame/close-questions.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import { readSession, writeSession } from '../state/storage.ts';
import { bodyLanguage, headerValue, prettyBody } from './bodies.ts';
import type { ProxyDevices } from './devices/proxy-devices.svelte.ts';
import type { ProxyStore } from './proxy.svelte.ts';
import { type ComposeDraft, emptyDraft, type PackedRequest, RequestDraft, type Side } from './request-draft.svelte.ts';
import { linePairs, mockOf, pairLines } from './rules/rule-model.ts';
import type { Rules } from './rules/rules.svelte.ts';

/** Of a long text only the beginning is here: changed, the rest of it would be lost. */
const isBinary = (side: FlowBody | null) => side !== null && side.size > 0 && (side.text === null || side.truncated);
const omit = (pairs: readonly HeaderPair[], ...names: string[]) =>
  pairs.filter(([name]) => !names.includes(name.toLowerCase()));
const without = (side: FlowBody | null, ...names: string[]) => pairLines(omit(side?.headers ?? [], ...names));

const KEY = 'tarvik.proxy.requests';

export class Composer {
  /** The one that somebody writes in the detail's place. */
  written = $state.raw<RequestDraft | null>(null);
  /** Those that nobody waits for, also while something else is looked at. */
  #own = $state.raw<readonly RequestDraft[]>([]);
  /** By flow and side: those that are held. */
  readonly #held = new Map<string, RequestDraft>();
  #heldBefore = new Set<number>();
  /** Was held while somebody wrote, and comes up when they have done. */
  #late: number | null = null;

  readonly paused: readonly Flow[] = $derived.by(() => this.proxy.flows.filter(isHeld));
  readonly held = $derived.by((): RequestDraft | null => {
    const now = this.paused.find(({ id }) => id === this.proxy.selectedId);
    return now?.paused ? this.#heldDraft(now.id, now.paused) : null;
  });
  /** The one before the reader. */
  readonly shown = $derived(this.written ?? this.held);
  readonly unsent = $derived(this.#own.filter((draft) => draft !== this.written && draft.isTyped));

  constructor(
    private notice: Notice,
    private history: OperationHistory,
    private keyboard: Keyboard,
    private docks: Docks,
    private rules: Rules,
    private proxy: ProxyStore,
    private devices: ProxyDevices,
  ) {
    proxy.heard.add(() => this.#lookForHeld());
    proxy.looked.add(() => this.#leave());
    rules.closed.add(() => this.#bringUpLate());
  }

  start(): void {
    for (const packed of (readSession(KEY) ?? []) as PackedRequest[]) {
      const draft = RequestDraft.unpacked(packed);
      // Whether it is held still is known with the list.
      if (draft.standing === 'held') this.#held.set(`${draft.flowId}:${draft.side}`, draft);
      else this.#own = [...this.#own, draft];
    }
    // Not for the next start: an app's requests hold passwords and tokens, which nobody asked to have written down.
    addEventListener('pagehide', () =>
      writeSession(
        KEY,
        this.#written.map((draft) => draft.packed()),
      ),
    );
  }

  get #written(): RequestDraft[] {
    return [...this.#own, ...this.#held.values()].filter(({ isTyped }) => isTyped);
  }

  /** Something that somebody wrote would go with the window. */
  get hasUnsent(): boolean {
    return !this.rules.isGivenUp && this.#written.length + this.rules.unsavedCount > 0;
  }

  /** Asks before the window takes it along: false until then. */
  prepareToClose(): boolean {
    if (!this.hasUnsent) return true;
    const close = () => {
      this.rules.isGivenUp = true;
      tarvik.window.close();
    };
    const question = writtenCloseQuestion(this.#written.length, this.rules.unsavedCount);
    this.notice.ask({ question, agents: [], close, keep: () => tarvik.window.stay() });
    return false;
  }

  // Those that are held

  /** One that is newly held comes before the reader, unless they work on another such one or write something. */
  #lookForHeld(): void {
    this.#endHolds();
    const hit = this.paused.find(({ id }) => !this.#heldBefore.has(id));
    const isBusy = this.paused.some(({ id }) => id === this.proxy.selectedId && this.#heldBefore.has(id));
    this.#heldBefore = new Set(this.paused.map(({ id }) => id));
    if (!hit || isBusy) return;
    if (this.#isWriting) this.#late ??= hit.id;
    else this.bringUp(hit.id);
  }

  get #isWriting(): boolean {
    const { inSheet } = this.rules;
    if (inSheet && (inSheet.isWritten || this.keyboard.isInText)) return true;
    if (!this.written || !this.docks.isOpen('proxy')) return false;
    return this.written.isTyped || (this.keyboard.at === 'proxy' && this.keyboard.isInText);
  }

  #bringUpLate(late = this.#late): void {
    this.#late = null;
    if (late !== null && this.paused.some(({ id }) => id === late)) this.bringUp(late);
  }

  bringUp(id: number): void {
    this.#late = null;
    this.docks.reveal('proxy');
    this.#closeSheets();
    this.proxy.bringUp(id);
  }

  #closeSheets(): void {
    this.rules.close();
    this.proxy.closeDetail();
    this.devices.closeSetup();
  }

  #heldDraft(id: number, side: Side): RequestDraft | null {
    const key = `${id}:${side}`;
    const known = this.#held.get(key);
    if (known) return known;
    const { detail } = this.proxy;
    if (detail?.summary.id !== id || detail.summary.paused !== side) return null;
    const { summary } = detail;
    const source = detail[side];
    const text = source?.text ?? '';
    const type = source && headerValue(source.headers, 'content-type');
    // The text shown is no longer encoded.
    const encoding = side === 'response' && source?.text != null ? ['content-encoding'] : [];
    const filled: ComposeDraft = {
      method: summary.method,
      url: summary.url,
      status: summary.status ?? 200,
      headers: without(source, 'content-length', 'transfer-encoding', ...encoding),
      body: source?.truncated ? '' : prettyBody(text, bodyLanguage(type, text)),
      binary: isBinary(source),
      cut: source?.truncated ?? false,
    };
    const draft = new RequestDraft(id, side, filled, 'held', summary);
    this.#held.set(key, draft);
    return draft;
  }

  /** Whose app has left, or whom somebody else let go: what is typed there is one's own from now on. */
  #endHolds(): void {
    const waiting = new Set(this.paused.map(({ id, paused }) => `${id}:${paused}`));
    for (const [key, draft] of this.#held) {
      if (waiting.has(key) || draft.isOnItsWay) continue;
      this.#held.delete(key);
      draft.leave();
      if (!draft.isTyped) continue;
      this.#own = [...this.#own, draft];
      if (draft.flowId === this.proxy.selectedId) this.written ??= draft;
    }
  }

  async resume(draft: RequestDraft, how: 'continue' | 'abort'): Promise<void> {
    const { flowId, text } = draft;
    const given = { ...text };
    draft.isOnItsWay = true;
    const action: ResumeAction = how === 'abort' ? { type: 'abort' } : edited(draft);
    const resumed = await answered(() => tarvik.proxy.resume(flowId!, action));
    draft.isOnItsWay = false;
    if (!resumed.ok) this.notice.refuse(resumed.error || 'That request is no longer held');
    else if (how === 'abort') this.#giveUp(draft);
    else draft.settle(given);
    this.#endHolds();
  }

  /** What somebody has changed goes on as they changed it: the server would get the very order that they were mending. */
  async resumeAll(): Promise<void> {
    for (const { id, paused } of this.paused) {
      const draft = this.#held.get(`${id}:${paused}`);
      if (draft?.isTyped) await this.resume(draft, 'continue');
      else await answered(() => tarvik.proxy.resume(id, { type: 'continue' }));
    }
  }

  // One's own

  /** Something else is looked at; what is typed waits. */
  #leave(): void {
    this.#endHolds();
    this.#late = null;
    this.written = null;
    this.#own = this.#own.filter((draft) => draft.isTyped);
  }

  /** A new request, or one made from a recorded one: what was typed of it before is there again. */
  async open(id: number | null = null): Promise<void> {
    const known = this.#own.find((draft) => draft.flowId === id && draft.side === 'request');
    this.goOn(known ?? new RequestDraft(id, 'request', id === null ? emptyDraft() : await filledFrom(id)));
  }

  goOn(draft: RequestDraft): void {
    this.#leave();
    this.#own = [...this.#own.filter((other) => other !== draft), draft];
    this.#closeSheets();
    this.docks.reveal('proxy');
    this.written = draft;
  }

  async send(draft: RequestDraft): Promise<void> {
    const given = { ...draft.text };
    const sent = await answered(() => tarvik.proxy.send(this.#requestOf(draft)));
    if (!sent.ok) return this.notice.refuse(sent.error || 'The request could not be sent');
    draft.settle(given);
    if (this.written === draft) this.proxy.select(sent.id);
  }

  #requestOf({ flowId, text, filled }: RequestDraft): SendRequest {
    const { method, headers, body, binary, cut } = text;
    const request = { method, url: text.url.trim(), headers: linePairs(headers) };
    const isKept = flowId !== null && this.proxy.flows.some(({ id }) => id === flowId);
    // Left alone it goes byte for byte, and not as it was laid out to be read.
    if (!cut && (binary || (isKept && body !== '' && body === filled.body)))
      return { ...request, body: null, bodyOf: flowId! };
    return { ...request, headers: omit(request.headers, 'content-encoding'), body: body || null };
  }

  /** An answer that came too late for its app is what the next one gets. */
  async answerFromNowOn(draft: RequestDraft): Promise<void> {
    const given = { ...draft.text };
    if (!(await this.rules.add(mockOf(draft.text, { ...draft.text, headers: linePairs(draft.text.headers) })))) return;
    draft.settle(given);
    if (this.written === draft) this.#leave();
  }

  /** Whoever wrote it wants it no longer. */
  discard(draft: RequestDraft): void {
    const late = this.#late;
    this.#giveUp(draft);
    this.#leave();
    this.#bringUpLate(late);
  }

  #giveUp(draft: RequestDraft): void {
    if (!draft.isTyped) return;
    const packed = draft.packed();
    const { text } = packed;
    const undo = () => {
      const again = RequestDraft.unpacked(packed);
      if (again.standing === 'held') again.leave();
      this.goOn(again);
      return { ok: true } as const;
    };
    this.history.record({ label: 'Discard request', detail: `${text.method} ${text.url}`, folder: null, undo });
    draft.settle(text);
  }
}

async function filledFrom(id: number): Promise<ComposeDraft> {
  const detail = await tarvik.proxy.detail(id);
  if (!detail) return emptyDraft();
  const { summary, request } = detail;
  const cut = request.truncated;
  const binary = !cut && isBinary(request);
  // Text is sent as it is read.
  const encoding = binary ? [] : ['content-encoding'];
  // Another name than the server's is there because somebody wrote it.
  const isServers = isHostOf(headerValue(request.headers, 'host') ?? '', summary.remote ?? summary.url);
  const headers = without(request, 'content-length', ...(isServers ? ['host'] : []), ...encoding);
  const body = cut ? '' : (request.text ?? '');
  return { ...emptyDraft(), method: summary.method, url: summary.url, headers, body, binary, cut };
}

function edited({ side, text, filled, isTyped }: RequestDraft): ResumeAction {
  if (!isTyped) return { type: 'continue' };
  const headers = linePairs(text.headers);
  // Left alone it goes on byte for byte, and not as it was laid out to be read.
  const body = text.binary || text.body === filled.body ? null : text.body;
  if (side === 'response') return { type: 'response', status: text.status, headers, body };
  return { type: 'request', method: text.method, url: text.url.trim(), headers, body };
}
