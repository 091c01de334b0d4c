import http from 'node:http';
import type { Hand } from '../hand.ts';
import { workflow } from '../workflow.ts';
import { listen, viaProxy } from './proxy.ts';

const LONG_PATH = `/proxy-long/${'segment-'.repeat(260)}end?${'query=value&'.repeat(60)}`;
const LONG_HEADER = 'v'.repeat(600);
const LONG_BODY = JSON.stringify({
  token: 't'.repeat(3_000),
  list: Array.from({ length: 40 }, (_, at) => `item-${at}-${'x'.repeat(40)}`),
});
const WIDTHS = ['as it is', '1000 wide'] as const;

/** Addresses, headers and bodies of any length leave the panel as wide as it is. */
export const proxyFit = workflow('proxy fit', async (test) => {
  const { evaluate, problems, page } = test;
  const started = await evaluate('proxy: long requests fit the panel', async ({ until, find, show }) => {
    await show('Proxy (Beta)');
    const fitStartedHere = !(await tarvik.proxy.status()).running;
    const start = find('.proxy .start');
    if (fitStartedHere && start) start.click();
    else if (fitStartedHere) await tarvik.proxy.start([]);
    const port = await until(async () => (await tarvik.proxy.status()).port);
    return { fitPort: port, fitStartedHere };
  });
  if (problems.skipping) return {};
  if (typeof started.fitPort !== 'number') {
    problems.push('proxy fit: the proxy did not start');
    return started;
  }

  const origin = http.createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'application/json', 'x-long': LONG_HEADER });
    response.end(LONG_BODY);
  });
  const seen: Record<string, unknown> = {};
  try {
    const target = (await listen(origin)) + LONG_PATH;
    const headers = { 'x-long-request': LONG_HEADER };
    await viaProxy(started.fitPort, target, { headers });
    const json = { ...headers, 'content-type': 'application/json' };
    await viaProxy(started.fitPort, target, { method: 'POST', headers: json, body: LONG_BODY });
    for (const width of WIDTHS) {
      if (width === '1000 wide') await page.setWidth(1_000);
      const { error, fitOverflow = {} }: Swept = await evaluate(`proxy: long requests, every view, ${width}`, sweep);
      if (error) {
        problems.push(`proxy fit: ${error}`);
        return { error };
      }
      seen[`fitOverflow ${width}`] = fitOverflow;
      for (const [place, offenders] of Object.entries(fitOverflow)) {
        problems.unless(
          offenders.length === 0,
          `the proxy panel is wider than its window (${width}) in ${place}: ${offenders.join('; ')}`,
        );
      }
      await test.shot(`proxy-long-${width.replaceAll(' ', '-')}`);
    }
  } finally {
    await page.setWidth(null);
    origin.closeAllConnections();
    origin.close();
    if (started.fitStartedHere) {
      await evaluate('proxy: long requests, stop', async () => ({ stopped: !(await tarvik.proxy.stop()).running }));
    }
  }
  return seen;
});

interface Swept {
  [field: string]: unknown;
  error?: string;
  /** By place: what sticks out there. */
  fitOverflow?: Record<string, string[]>;
}

/** Runs in the page: what sticks out of the panel, in every view of a long request. */
async function sweep(hand: Hand): Promise<Swept> {
  const { sleep, until, find, all, text } = hand;
  const MOST = 12;

  const nameOf = (element: Element, panel: Element) => {
    const chain: string[] = [];
    for (let at: Element | null = element; at && at !== panel && chain.length < 4; at = at.parentElement) {
      chain.unshift([at.tagName.toLowerCase(), [...at.classList].slice(0, 2).join('.')].filter(Boolean).join('.'));
    }
    return chain.join(' > ');
  };

  function overflow(): string[] {
    const panel = find('.proxy');
    if (!panel) return ['no proxy panel'];
    const found = new Set<string>();
    for (let at: Element | null = panel; at; at = at.parentElement) {
      const over = at.scrollWidth - at.clientWidth;
      if (over > 1 && getComputedStyle(at).overflowX !== 'hidden')
        found.add(`scrolls: ${nameOf(at, panel)} by ${over}`);
    }
    for (const element of all('*', panel)) {
      const { left, right, width } = element.getBoundingClientRect();
      if (width === 0 || element.closest('.monaco-editor')) continue;
      const holder = element.closest('.proxy .list, .proxy .side') ?? panel;
      const limit = holder.getBoundingClientRect().right + 1;
      if (right <= limit || left >= limit) continue;
      const name = holder === panel ? 'edge' : holder.classList[0];
      found.add(`past the ${name}: ${nameOf(element, panel)} by ${Math.round(right - limit)}`);
    }
    return [...found].slice(0, MOST);
  }

  const row = await until(() => all('.flows .row').find((each) => text(each).includes('proxy-long')));
  if (!row) return { error: 'the long request was not listed' };
  const fitOverflow: Record<string, string[]> = { list: overflow() };
  row.click();
  await sleep(500);
  const button = (group: string, label: string) =>
    all(`.side .detail .${group} button`).find((each) => text(each) === label);
  for (const side of ['Request', 'Response', 'Timing']) {
    const choice = button('sides', side);
    if (!choice) continue;
    choice.click();
    await sleep(300);
    fitOverflow[side] = overflow();
    for (const view of ['Headers', 'Query', 'Cookies', 'Body', 'Raw']) {
      const way = button('views', view);
      if (!way) continue;
      way.click();
      await sleep(400);
      fitOverflow[`${side} ${view}`] = overflow();
    }
  }
  return { fitOverflow };
}
