import { expect, test } from 'vitest';
import type { FlowBody, FlowDetail, HeaderPair } from '../../shared/proxy.ts';
import {
  bodyLanguage,
  hexDump,
  imageSource,
  prettyBody,
  queryParams,
  rawRequest,
  rawResponse,
  requestCookies,
  responseCookies,
} from './bodies.ts';
import { detailWidth, formatDuration } from './figures.ts';

const bodyOf = (text: string | null, headers: HeaderPair[] = [], base64: string | null = null): FlowBody => ({
  ...{ headers, text, base64, truncated: false },
  size: text?.length ?? atob(base64 ?? '').length,
});

test.each([
  ['{"a":[1,{}],"b":"\\u00e9"}', '{\n  "a": [\n    1,\n    {}\n  ],\n  "b": "é"\n}'],
  // Read as a value it would be another number, and the keys would change places.
  [
    '{"id":12345678901234567890,"10":[ ],"2":"a\\\\\\",:{\\/" }',
    '{\n  "id": 12345678901234567890,\n  "10": [],\n  "2": "a\\\\\\",:{/"\n}',
  ],
  ['{"a":1} {', '{"a":1} {'],
])('%s is set to be read, and says the same', (text, set) => {
  expect(prettyBody(text, 'json')).toBe(set);
});

test.each([
  ['Application/LD+JSON', '', 'json'],
  ['image/svg+xml', '', 'xml'],
  [null, ' [1]', 'json'],
  ['text/plain', '\n<p>', 'html'],
  [null, '', 'plaintext'],
])('%s with %j is coloured as %s', (type, text, language) => expect(bodyLanguage(type, text)).toBe(language));

test('cookies, queries and pictures are read out of what was sent', () => {
  expect(requestCookies([['COOKIE', 'a=1=2; b;; c=']])).toEqual([
    ['a', '1=2'],
    ['b', ''],
    ['c', ''],
  ]);
  expect(
    responseCookies([
      ['Set-Cookie', 'sid = 1 ; Path=/;; HttpOnly'],
      ['set-cookie', 'gone'],
    ]),
  ).toEqual([
    { name: 'sid', value: '1', attributes: 'Path=/; HttpOnly' },
    { name: 'gone', value: '', attributes: '' },
  ]);
  expect(queryParams('https://a.example/?q=a+b%26&q=#x?y=1')).toEqual([
    ['q', 'a b&'],
    ['q', ''],
  ]);
  const svg: HeaderPair[] = [['content-type', 'image/svg+xml; charset=utf-8']];
  expect(imageSource(bodyOf('<svg/>', svg))).toBe('data:image/svg+xml;charset=utf-8,%3Csvg%2F%3E');
  expect(imageSource({ ...bodyOf('<svg/>', svg), truncated: true })).toBeNull();
});

test('both sides stand there as they were said', () => {
  const summary = { method: 'POST', path: '/jobs?x=1', url: '', host: 'a.example', status: 299 };
  const detail = {
    ...{ summary, version: 'HTTP_1_1', messages: [] },
    request: bodyOf('hi', [['Accept', '*/*']]),
    response: bodyOf(null, [['X-A', '1']], 'AAEC'),
  } as unknown as FlowDetail;
  expect(rawRequest(detail)).toBe('POST /jobs?x=1 HTTP/1.1\nHost: a.example\nAccept: */*\n\nhi');
  expect(rawResponse(detail)).toBe('HTTP/1.1 299\nX-A: 1\n\n<3 B of binary>');
  expect(rawResponse({ ...detail, response: null })).toBe('');
});

test('bytes are shown sixteen a line, and how many are left out', () => {
  expect(hexDump(btoa('0123456789abcdé\n!'))).toBe(
    '00000000  30 31 32 33 34 35 36 37 38 39 61 62 63 64 e9 0a  0123456789abcd..\n' + `00000010  21${' '.repeat(47)}!`,
  );
  expect(
    hexDump(btoa('x'.repeat(64 * 1024 + 1)))
      .split('\n')
      .slice(4_095),
  ).toEqual([expect.stringMatching(/^0000fff0 /), '… 1 B more']);
});

test('figures are as long as they need to be', () => {
  expect([null, 999.6, 1_000, 10_000].map(formatDuration)).toEqual(['', '1000 ms', '1.00 s', '10.0 s']);
  expect([detailWidth(639, 500), detailWidth(1_000, 900), detailWidth(1_000, 100)]).toEqual([288, 640, 280]);
});
