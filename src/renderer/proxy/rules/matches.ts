import type { ProxyRule } from '../../../shared/proxy.ts';
import { urlMatcher } from '../../../shared/url-matcher.ts';

export type Asked = readonly [method: string, url: string];
export type Pattern = Pick<ProxyRule, 'method' | 'url' | 'regex'>;
/** `last` is the place of the newest that fits. */
export type Matches = { count: number; last: number } | { error: string };

export function matchesOf(requests: readonly Asked[], { method, url, regex }: Pattern): Matches {
  const matches = urlMatcher(url, regex);
  if (typeof matches !== 'function') return matches;
  const wanted = method?.trim().toUpperCase() ?? '';
  let [count, last] = [0, -1];
  for (const [index, [asked, address]] of requests.entries()) {
    if ((wanted && wanted !== '*' && asked.toUpperCase() !== wanted) || !matches(address)) continue;
    count += 1;
    last = index;
  }
  return { count, last };
}
