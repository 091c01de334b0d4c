import { execFileSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { core, type GitCheckout } from '../../core/core.ts';
import { parseRange } from './byte-range.ts';
import { LinkedPictures } from './linked-pictures.ts';
import { isRevision, MediaAddresses } from './media-addresses.ts';
import { serveMedia } from './media-server.ts';

const folder = mkdtempSync(join(tmpdir(), 'media-'));
let checkout: GitCheckout;
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder });
const answer = serveMedia({
  isAllowed: (path) => path.startsWith(folder),
  mimeOf: (path) => (path.endsWith('.png') ? 'image/png' : null),
  readRevision: (path, revision) => checkout.gitStoredFile(path, revision),
});
const server = createServer(
  (request, response) => void answer(request, response, new URL(request.url!, 'http://media')),
);
const addresses = new MediaAddresses(() => `http://127.0.0.1:${(server.address() as AddressInfo).port}`);

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  git('init', '-q');
  checkout = await core.gitOpen(folder);
  // A name that git could take for a stage, and one that an address could take for something else.
  for (const name of ['2:a.png', 'ä #?%20.png']) writeFileSync(join(folder, name), 'committed');
  git('add', '.');
  git('commit', '-qm', 'Pictures');
  writeFileSync(join(folder, '2:a.png'), 'staged');
  git('add', '.');
  writeFileSync(join(folder, '2:a.png'), '0123456789');
  writeFileSync(join(folder, 'empty.png'), '');
  writeFileSync(join(folder, 'notes.txt'), 'no picture');
});
afterAll(() => void server.close());

const get = async (address: string, range?: string, method = 'GET') => {
  const answer = await fetch(address, { method, headers: range ? { range } : {} });
  return [
    answer.status,
    await answer.text(),
    answer.headers.get('content-range'),
    answer.headers.get('content-length'),
  ];
};

test('files and revisions, whole and in parts', async () => {
  const file = addresses.of(join(folder, '2:a.png'));
  expect(await get(`${file}?v=7`)).toEqual([200, '0123456789', null, '10']);
  expect(await get(file, 'bytes=5-100')).toEqual([206, '56789', 'bytes 5-9/10', '5']);
  expect(await get(file, 'bytes=10-')).toEqual([416, '', 'bytes */10', null]);
  expect(await get(file, undefined, 'HEAD')).toEqual([200, '', null, '10']);
  expect(await get(addresses.of(join(folder, 'empty.png')))).toEqual([200, '', null, '0']);

  const at = (revision: string) => addresses.ofRevision(join(folder, '2:a.png'), revision);
  expect(await get(at(''))).toEqual([200, 'staged', null, '6']);
  expect(await get(at('HEAD'), 'bytes=-3')).toEqual([206, 'ted', 'bytes 6-8/9', '3']);
  expect(await get(addresses.ofRevision(join(folder, 'ä #?%20.png'), 'HEAD'))).toEqual([200, 'committed', null, '9']);
  for (const revision of ['master', 'HEAD~1', 'HEAD^', '0123456']) {
    expect((await get(at(revision))).slice(0, 2), revision).toEqual([404, 'Not found.']);
  }
});

test('what is no media of the open folder', async () => {
  const refusals: [string, number, string][] = [
    [addresses.of('/etc/passwd'), 403, 'Not available.'],
    [`${addresses.of(folder)}/%ZZ.png`, 403, 'Not available.'],
    [addresses.of(join(folder, 'notes.txt')), 415, 'Not media.'],
    [addresses.of(join(folder, 'gone.png')), 404, 'Not found.'],
  ];
  for (const [address, status, text] of refusals) expect((await get(address)).slice(0, 2)).toEqual([status, text]);
});

test('ranges', () => {
  const cases: [string | undefined, number, ReturnType<typeof parseRange>][] = [
    [undefined, 10, 'whole'],
    [' ', 10, 'whole'],
    ['bytes=-', 10, 'whole'],
    ['bytes=0-1,4-5', 10, 'whole'],
    ['lines=0-1', 10, 'whole'],
    ['bytes=0-', 10, { start: 0, end: 9 }],
    ['bytes=-20', 10, { start: 0, end: 9 }],
    ['bytes=-0', 10, 'unsatisfiable'],
    ['bytes=-5', 0, 'unsatisfiable'],
    ['bytes=5-4', 10, 'unsatisfiable'],
  ];
  for (const [header, size, expected] of cases) expect(parseRange(header, size), header).toEqual(expected);
});

test('revisions are commits, and inside the repository', async () => {
  for (const text of ['', 'HEAD', 'HEAD^', '0123abc', '0123abc^', 'a'.repeat(64)])
    expect(isRevision(text), text).toBe(true);
  for (const text of ['main', 'HEAD~1', 'HEAD^^', '0123ABC', '012345', '--help'])
    expect(isRevision(text), text).toBe(false);
  expect(await checkout.gitStoredHash(join(folder, '2:a.png'), 'HEAD')).toMatch(/^[0-9a-f]{40}$/);
  expect(await checkout.gitStoredHash('/etc/passwd', 'HEAD')).toBeNull();
  expect(await checkout.gitStoredHash(folder, 'HEAD')).toBeNull();
});

test('pictures opened from links', async () => {
  const pictures = new LinkedPictures();
  const path = join(folder, '2:a.png');
  expect(pictures.has(path)).toBe(false);
  for (const link of [
    join(folder, 'empty.png'),
    join(folder, 'notes.txt'),
    'https://example.com/a.png',
    folder,
    'a.png',
    '',
  ]) {
    expect(await pictures.allow(link), link).toBeNull();
  }
  // As `ls --hyperlink` prints them.
  for (const host of ['', hostname()]) {
    const link = `file://${host}${folder}/x/../2:a.png`;
    expect(await pictures.allow(link), link).toEqual({ path, name: '2:a.png', bytes: 10 });
  }
  expect(await pictures.allow(`file://elsewhere${path}`)).toBeNull();
  expect(pictures.has(`${folder}/./2:a.png`)).toBe(true);
});
