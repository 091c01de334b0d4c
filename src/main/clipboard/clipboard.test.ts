import { existsSync, mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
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

test('a pasted picture gets a file, and those of yesterday go', async () => {
  const png = Buffer.from('picture');
  expect(await savePicture({ readImage: async () => null }, folder)).toBeNull();
  expect(existsSync(join(folder, 'tarvik-paste'))).toBe(false);

  mkdirSync(join(folder, 'tarvik-paste'));
  const aged = [25, 1].map((hours) => {
    const path = join(folder, 'tarvik-paste', `${hours}.png`);
    writeFileSync(path, '');
    utimesSync(path, new Date(), new Date(Date.now() - hours * 3_600_000));
    return path;
  });
  const path = await savePicture({ readImage: async () => png }, folder);
  expect(path).toMatch(/tarvik-paste\/image-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.png$/);
  expect(readFileSync(path!)).toEqual(png);
  expect(aged.map(existsSync)).toEqual([false, true]);
});
