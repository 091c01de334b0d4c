import { expect, test } from 'vitest';
import { readdressed } from './host-line.ts';

const LIVE = 'https://shop.example/orders';

test.each([
  // The line, the new address, and what the line says then. A rule may have led it elsewhere.
  ['Shop.EXAMPLE', 'https://staging.example/orders', 'staging.example'],
  ['shop.example:443', 'http://localhost:3000/', 'localhost:3000'],
  ['shop.example', 'https://shop.example/other', 'shop.example'],
  ['SHOP.example:443', `${LIVE}?a`, 'SHOP.example:443'],
  ['shop.example:443', 'http://shop.example/', 'shop.example'],
  ['tenant.example', 'https://staging.example/', 'tenant.example'],
  ['shop.example:8443', 'https://staging.example/', 'shop.example:8443'],
  ['staging.example', `${LIVE}?a`, 'staging.example', 'https://staging.example/orders'],
  ['staging.example', 'https://third.example/', 'third.example', 'https://staging.example/orders'],
  ['shop.example', 'https://third.example/', 'shop.example', 'https://staging.example/orders'],
])('%s, sent to %s, names %s', (line, address, named, remote: string | null = null) => {
  const headers = readdressed([['hOST', line]], { url: LIVE, remote }, address);
  expect(headers).toEqual([['hOST', named]]);
});
