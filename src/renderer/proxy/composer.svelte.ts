/** Requests that a person writes or changes: new ones, and those that a breakpoint holds. */
import type { Flow, FlowBody, FlowDetail, ResumeAction } from '../../shared/proxy.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { bodyLanguage, headerValue, prettyBody } from './bodies.ts';
import type { ProxyDevices } from './devices/proxy-devices.svelte.ts';
import type { ProxyStore } from './proxy.svelte.ts';
import { linePairs, pairLines } from './rules/rule-model.ts';
import type { Rules } from './rules/rules.svelte.ts';

/** A request or a response as it is typed. */
export type ComposeDraft = {
  method: string;
  url: string;
  status: number;
  /** One on each line. */
  headers: string;
  body: string;
  /** The body is no text, or not all of it is here: it is not shown, and goes on as it came. */
  binary: boolean;
};

type Side = 'request' | 'response';
/** `filled` is the draft as it came. */
export type Held = { id: number; side: Side; draft: ComposeDraft; filled: ComposeDraft };

const emptyDraft = (): ComposeDraft => ({
  method: 'GET',
  url: 'https://',
  status: 200,
  headers: '',
  body: '',
  binary: false,
});
/** Of a long text only the beginning is here: changed, the rest of it would be lost. */
const isBinary = (side: FlowBody | null) => side !== null && side.size > 0 && (side.text === null || side.truncated);
const without = (side: FlowBody | null, ...names: string[]) =>
  pairLines((side?.headers ?? []).filter(([name]) => !names.includes(name.toLowerCase())));

export class Composer {
  isOpen = $state(false);
  draft = $state(emptyDraft());
  /** The recorded request whose bytes go along. */
  #bodyOf: number | undefined;
  /** Another request came in between: what was typed is still wanted. */
  #wasInterrupted = false;
  /** By flow and side: what was typed for one stays while another is looked at. */
  readonly #held = new Map<string, Held>();
  #heldBefore = new Set<number>();

  readonly paused: readonly Flow[] = $derived.by(() => this.proxy.flows.filter((flow) => this.#waits(flow)));
  readonly held = $derived.by((): Held | null => {
    const { detail } = this.proxy;
    const now = this.paused.find(({ id }) => id === this.proxy.selectedId);
    if (!now?.paused || detail?.summary.id !== now.id || detail.summary.paused !== now.paused) return null;
    return this.#heldDraft(now.paused, detail);
  });

  constructor(
    private notice: Notice,
    private docks: Docks,
    private rules: Rules,
    private proxy: ProxyStore,
    private devices: ProxyDevices,
  ) {
    proxy.heard.add(() => this.#lookForHeld());
    proxy.looked.add(() => this.#leave());
  }

  /** Whether it waits for a person; a script answers by itself. */
  #waits({ paused, pausedBy }: Flow): boolean {
    return paused !== null && paused !== undefined && !this.rules.isScript(pausedBy);
  }

  /** One that is newly held comes before the reader, unless they work on another such one. */
  #lookForHeld(): void {
    const hit = this.paused.find(({ id }) => !this.#heldBefore.has(id));
    const isBusy = this.paused.some(({ id }) => id === this.proxy.selectedId && this.#heldBefore.has(id));
    this.#heldBefore = new Set(this.paused.map(({ id }) => id));
    if (!hit || isBusy) return;
    this.docks.reveal('proxy');
    this.#closeSheets();
    this.proxy.select(hit.id);
  }

  #leave(): void {
    this.#wasInterrupted ||= this.isOpen;
    this.isOpen = false;
  }

  #closeSheets(): void {
    this.rules.isOpen = false;
    this.proxy.detailOpen = false;
    this.devices.closeSetup();
  }

  #heldDraft(side: Side, { summary, request, response }: FlowDetail): Held {
    const key = `${summary.id}:${side}`;
    const known = this.#held.get(key);
    if (known) return known;
    const source = side === 'response' ? response : request;
    const text = source?.text ?? '';
    const type = source && headerValue(source.headers, 'content-type');
    // The text shown is no longer encoded.
    const encoding = side === 'response' && source?.text != null ? ['content-encoding'] : [];
    const filled: ComposeDraft = {
      method: summary.method,
      url: summary.url,
      status: summary.status ?? 200,
      headers: without(source, 'content-length', 'transfer-encoding', ...encoding),
      body: prettyBody(text, bodyLanguage(type, text)),
      binary: isBinary(source),
    };
    const draft = $state({ ...filled });
    const held = { id: summary.id, side, draft, filled };
    this.#held.set(key, held);
    return held;
  }

  async open(id?: number): Promise<void> {
    const detail = id === undefined ? null : await tarvik.proxy.detail(id);
    if (id !== undefined || !this.#wasInterrupted) this.#fill(detail);
    this.#wasInterrupted = false;
    this.#closeSheets();
    this.docks.reveal('proxy');
    this.isOpen = true;
  }

  #fill(detail: FlowDetail | null): void {
    this.draft = emptyDraft();
    this.#bodyOf = undefined;
    if (!detail) return;
    const { summary, request } = detail;
    const binary = isBinary(request);
    if (binary) this.#bodyOf = summary.id;
    // Text is sent as it is read.
    const encoding = binary ? [] : ['content-encoding'];
    const headers = without(request, 'content-length', 'host', ...encoding);
    Object.assign(this.draft, { method: summary.method, url: summary.url, headers, body: request.text ?? '', binary });
  }

  async send(): Promise<void> {
    const { method, url, headers, body, binary } = this.draft;
    const bytes = binary && this.#bodyOf !== undefined ? { bodyOf: this.#bodyOf } : {};
    const request = {
      method,
      url: url.trim(),
      headers: linePairs(headers),
      body: binary ? null : body || null,
      ...bytes,
    };
    const sent = await answered(() => tarvik.proxy.send(request));
    if (!sent.ok) return this.notice.refuse(sent.error || 'The request could not be sent');
    this.isOpen = false;
    this.proxy.select(sent.id);
  }

  async resume(held: Held, how: 'continue' | 'abort'): Promise<void> {
    const { id } = held;
    const resumed = await answered(() => tarvik.proxy.resume(id, how === 'abort' ? { type: 'abort' } : edited(held)));
    if (!resumed.ok) this.notice.refuse(resumed.error || 'That request is no longer held');
  }

  async resumeAll(): Promise<void> {
    for (const { id } of this.paused) await answered(() => tarvik.proxy.resume(id, { type: 'continue' }));
  }
}

function edited({ side, draft, filled }: Held): ResumeAction {
  const fields = Object.keys(filled) as (keyof ComposeDraft)[];
  if (fields.every((field) => draft[field] === filled[field])) return { type: 'continue' };
  const headers = linePairs(draft.headers);
  // Left alone it goes on byte for byte, and not as it was laid out to be read.
  const body = draft.binary || draft.body === filled.body ? null : draft.body;
  if (side === 'response') return { type: 'response', status: draft.status, headers, body };
  return { type: 'request', method: draft.method, url: draft.url.trim(), headers, body };
}
