/** What a recorded request is, and which of them are listed in which order. */
import { surplus } from '../../shared/flow-room.ts';
import type { Flow } from '../../shared/proxy.ts';

/** Rows that are new or have changed take their place among those held, by their number. Answers a list of its own. */
export function mergeFlows(held: readonly Flow[], news: readonly Flow[]): Flow[] {
  const merged = [...held];
  for (const flow of news) {
    const at = placeOf(merged, flow.id);
    merged.splice(at, merged[at]?.id === flow.id ? 1 : 0, flow);
  }
  const gone = surplus(merged);
  return gone.size > 0 ? merged.filter(({ id }) => !gone.has(id)) : merged;
}

/** Where the row of that number stands, or would. */
function placeOf(flows: readonly Flow[], id: number): number {
  let [from, to] = [0, flows.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (flows[middle]!.id < id) from = middle + 1;
    else to = middle;
  }
  return from;
}

export type FlowTone = 'paused' | 'failed' | 'tunnel' | 'pending' | 'server' | 'client' | 'redirect' | 'info' | 'ok';

export function flowTone({ paused, state, status }: Flow): FlowTone {
  if (paused) return 'paused';
  if (state === 'failed' || state === 'tunnel') return state;
  if (status === null) return 'pending';
  if (status >= 500) return 'server';
  if (status >= 400) return 'client';
  if (status >= 300) return 'redirect';
  return status < 200 ? 'info' : 'ok';
}

export function statusText({ paused, state, status }: Flow): string {
  if (paused) return 'Paused';
  if (state === 'tunnel') return 'Tunnel';
  return status === null ? (state === 'failed' ? 'Failed' : '') : String(status);
}

/** Said in the clear to nobody: only how much went through is known. */
export const isTunnel = ({ state, method }: Flow): boolean => state === 'tunnel' || method === 'CONNECT';

/** Of one that nobody can read only the way is known. */
export function pathText(flow: Flow): string {
  if (!isTunnel(flow)) return flow.path;
  return /:\d+$/.test(flow.host) ? flow.host : `${flow.host}:443`;
}

export const KIND_LABELS = {
  all: 'All',
  json: 'JSON',
  graphql: 'GraphQL',
  xml: 'XML',
  html: 'HTML',
  form: 'Form',
  js: 'JS',
  css: 'CSS',
  image: 'Image',
  media: 'Media',
  font: 'Font',
  ws: 'WebSocket',
  other: 'Other',
} as const;
export type ContentKind = keyof typeof KIND_LABELS;

/** The first that fits. */
const KINDS_BY_TYPE: readonly [kind: ContentKind, type: RegExp][] = [
  ['json', /json/],
  ['html', /html/],
  ['xml', /xml/],
  ['js', /javascript|ecmascript/],
  ['css', /css/],
  ['form', /form/],
  ['image', /^image\//],
  ['media', /^(?:video|audio)\/|mpegurl/],
  ['font', /^font\/|woff/],
];

export function contentKind({ messages, status, graphql, contentType }: Flow): ContentKind {
  if (messages > 0 || status === 101) return 'ws';
  if (graphql !== null) return 'graphql';
  const type = (contentType ?? '').toLowerCase();
  return KINDS_BY_TYPE.find(([, test]) => test.test(type))?.[0] ?? 'other';
}

export type StatusFilter = 'all' | '2xx' | '3xx' | '4xx' | '5xx' | 'errors';

export interface FlowFilter {
  query: string;
  kind: ContentKind;
  status: StatusFilter;
  /** The name of an app; empty for any. */
  client: string;
  /** Those whose headers or bodies hold what is looked for. */
  bodyMatches?: ReadonlySet<number> | null;
}

/** A row is read again with each one that arrives, and says the same until it is replaced. */
const searchTexts = new WeakMap<Flow, string>();

function searchText(flow: Flow): string {
  const known = searchTexts.get(flow);
  if (known !== undefined) return known;
  const { method, url, status, rules, client, graphql } = flow;
  const text = [method, url, status ?? '', rules.join(' '), client?.name ?? '', graphql ?? ''].join(' ').toLowerCase();
  searchTexts.set(flow, text);
  return text;
}

function hasStatus({ state, status }: Flow, wanted: StatusFilter): boolean {
  if (wanted === 'all') return true;
  if (wanted === 'errors') return state === 'failed' || (status ?? 0) >= 400;
  return status !== null && String(status)[0] === wanted[0];
}

/** The very same list where nothing is asked for. */
export function filterFlows(flows: readonly Flow[], filter: FlowFilter): readonly Flow[] {
  const { kind, status, client, bodyMatches } = filter;
  const words = filter.query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0 && kind === 'all' && status === 'all' && client === '') return flows;
  const isMeant = (flow: Flow) => {
    const text = searchText(flow);
    return words.every((word) => text.includes(word)) || bodyMatches?.has(flow.id);
  };
  return flows.filter(
    (flow) =>
      (kind === 'all' || contentKind(flow) === kind) &&
      hasStatus(flow, status) &&
      (client === '' || flow.client?.name === client) &&
      isMeant(flow),
  );
}

const SORTED_BY = {
  time: ({ id }) => id,
  status: ({ status }) => status ?? -1,
  method: ({ method }) => method,
  host: ({ host }) => host,
  path: ({ path }) => path,
  size: ({ responseSize }) => responseSize,
  duration: ({ durationMs }) => durationMs ?? -1,
} satisfies Record<string, (flow: Flow) => number | string>;
export type SortKey = keyof typeof SORTED_BY;

const byLocale = new Intl.Collator();

/** Those that are equal keep the order in which they came, also where the largest is first. */
export function sortFlows(flows: readonly Flow[], key: SortKey, ascending: boolean): readonly Flow[] {
  if (key === 'time' && ascending) return flows;
  const valueOf: (flow: Flow) => number | string = SORTED_BY[key];
  const direction = ascending ? 1 : -1;
  return flows.toSorted((one, other) => {
    const [first, second] = [valueOf(one), valueOf(other)];
    const order =
      typeof first === 'number' && typeof second === 'number'
        ? first - second
        : byLocale.compare(String(first), String(second));
    return order * direction || one.id - other.id;
  });
}
