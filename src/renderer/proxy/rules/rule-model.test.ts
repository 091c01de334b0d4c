import { expect, test } from 'vitest';
import type { ProxyRule } from '../../../shared/proxy.ts';
import { matchesOf } from './matches.ts';
import { patternFor } from './rule-model.ts';

test('a rule means an address as it is listed, and still one as a browser writes it anew', () => {
  const meets = (url: string, address: string) =>
    matchesOf([['GET', address]], { url, method: null, regex: false } as ProxyRule);
  for (const path of ["/search?q=O'Brien", '/items/{id}', '/v1/../v2', '/v1/%2e%2E/v2']) {
    const address = `https://shop.example${path}`;
    expect(patternFor(address)).toBe(`shop.example${path.split('?')[0]}`);
    for (const pattern of [address, new URL(address).href, patternFor(address)]) {
      expect(meets(pattern, address), pattern).toEqual({ count: 1, last: 0 });
    }
  }
  expect(meets('shop.example/v1/v2', 'https://shop.example/v1/../v2')).toEqual({ count: 0, last: -1 });
});
