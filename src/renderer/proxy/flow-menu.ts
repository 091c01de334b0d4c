/** What can be done with a recorded request. */
import type { Flow, FlowDetail } from '../../shared/proxy.ts';
import type { ContextMenuItem } from '../components/ContextMenu.svelte';
import { app } from '../state/app.ts';
import { isTunnel } from './flow-list.ts';
import { defaultAction, type RuleType } from './rules/rule-model.ts';
import { curlOf, fetchOf, okhttpOf, swiftOf } from './request-code.ts';

const CODE: readonly [label: string, what: string, write: (detail: FlowDetail) => string][] = [
  ['cURL', 'cURL', curlOf],
  ['URLSession', 'Swift', swiftOf],
  ['OkHttp', 'Kotlin', okhttpOf],
  ['fetch', 'fetch', fetchOf],
];

const RULES: readonly [label: string, type: RuleType][] = [
  ['Map Remote', 'mapRemote'],
  ['Breakpoint', 'breakpoint'],
  ['Slow network', 'throttle'],
  ['Block', 'block'],
];

async function copyCode(id: number, what: string, write: (detail: FlowDetail) => string) {
  const detail = await tarvik.proxy.detail(id);
  if (!detail) return app.notice.refuse('This request is no longer kept.');
  const { text, size, truncated } = detail.request;
  const fault = truncated ? 'was not kept whole' : text === null && size > 0 ? 'is no text' : null;
  // Half an order is another order.
  const code = write(truncated ? { ...detail, request: { ...detail.request, text: null } } : detail);
  app.notice.copyText(code, `${what} copied${fault ? ` without the body, which ${fault}` : ''}`);
}

function itemsOfOne(flow: Flow): ContextMenuItem[] {
  const { id, host, url } = flow;
  if (isTunnel(flow)) return [{ label: `Decrypt ${host}`, run: () => app.rules.here.decryptHost(host) }];
  return [
    { label: 'Copy URL', run: () => app.notice.copyText(url, 'URL copied') },
    ...CODE.map(([label, what, write]) => ({ label: `Copy as ${label}`, run: () => copyCode(id, what, write) })),
    { label: 'Send again', separatorBefore: true, run: () => app.proxy.replay(id) },
    { label: 'Edit and send', run: () => app.composer.open(id) },
    { label: 'Map Local', separatorBefore: true, run: () => app.rules.mock(id) },
    ...RULES.map(([label, type]) => ({ label, run: () => app.rules.ruleFor(flow, defaultAction(type)) })),
  ];
}

/** The copies and the sending are about this request, the last ones about all that are chosen. */
export function flowMenu(flow: Flow): ContextMenuItem[] {
  const chosen = app.proxy.chosenRows;
  const several = chosen.length > 1 ? ` ${chosen.length}` : '';
  return [
    ...itemsOfOne(flow),
    { label: `Only ${flow.host}`, separatorBefore: true, run: () => (app.proxy.query = flow.host) },
    { label: `Export${several} as HAR`, run: () => app.proxy.exportHar(chosen) },
    { label: `Remove${several}`, danger: true, run: () => app.proxy.remove(chosen) },
  ];
}
