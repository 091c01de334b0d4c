import { mkdtempSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
import { copiedFiles } from './copied-files.ts';
import { savePicture } from './pasted-pictures.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'clipboard-'));
});

test('files copied in other programs, each once and only while they exist', async () => {
  const [odd, plain, gone] = ['a & b &lt; é.txt', 'plain.txt', 'gone.txt'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  for (const path of [odd, plain]) writeFileSync(path, '');
  const url = (path: string) => pathToFileURL(path).href;
  const names = [plain, odd].map((path) => `<string>${path.replaceAll('&', '&amp;')}</string>`).join('\n');
  const cases: [string, Record<string, string | Buffer>, string[]][] = [
    [
      'linux',
      {
        'text/uri-list': `# copied\r\n\r\n${url(odd)}\r\n${url(plain)}\r\n${odd}\r\nhttp://example.org/x\r\n${url(gone)}`,
      },
      [odd, plain],
    ],
    ['linux', { 'text/uri-list': 'just words' }, []],
    ['linux', {}, []],
    ['darwin', { NSFilenamesPboardType: `<array>${names}</array>`, 'public.file-url': url(odd) }, [plain, odd]],
    ['darwin', { 'public.file-url': url(odd) }, [odd]],
    ['win32', { FileNameW: Buffer.from(`${plain}\0\0`, 'utf16le') }, [plain]],
  ];
  for (const [platform, formats, expected] of cases) {
    const read = async (format: string) =>
      formats[format] === undefined ? null : Buffer.from(formats[format] as string);
    expect(await copiedFiles({ read }, platform)).toEqual(expected);
  }
  expect(await copiedFiles({ read: () => Promise.reject(new Error('No clipboard.')) })).toEqual([]);
});

test('a pasted picture gets a file that nobody else reads, and those of yesterday go', async () => {
  const clipboard = { readImage: async () => Buffer.from('picture') };
  const own = join(folder, 'pasted');
  expect(await savePicture({ readImage: async () => null }, own)).toBeNull();
  expect(readdirSync(folder)).toEqual([]);

  const path = (await savePicture(clipboard, own))!;
  expect(path).toMatch(/pasted\/image-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.png$/);
  expect(readFileSync(path, 'utf8')).toBe('picture');
  expect([own, path].map((at) => (statSync(at).mode & 0o777).toString(8))).toEqual(['700', '600']);

  const aged = (name: string, hours: number) => {
    writeFileSync(join(own, name), '');
    utimesSync(join(own, name), new Date(), new Date(Date.now() - hours * 3_600_000));
  };
  aged('image-2020-01-01T00-00-00-000Z.png', 25);
  aged('image-2020-01-02T00-00-00-000Z.png', 1);
  aged('notes.txt', 25);
  await savePicture(clipboard, own);
  expect(readdirSync(own).filter((name) => /2020|notes/.test(name))).toEqual([
    'image-2020-01-02T00-00-00-000Z.png',
    'notes.txt',
  ]);
});
