import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import type { TextSearchOptions, TextSearchResult } from '../../../shared/files.ts';
import { files } from '../files.ts';
import { ripgrep } from './ripgrep.ts';

let root: string;
const write = (path: string, content: string | Uint8Array = '') => {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), content);
};

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'search-')));
  execFileSync('git', ['init', '-q'], { cwd: root });
});

const defaults = { query: '', caseSensitive: false, wholeWord: false, regex: false, fileMask: '' };
async function find(options: Partial<TextSearchOptions>): Promise<TextSearchResult> {
  return JSON.parse(await files.searchText([root], { ...defaults, ...options }));
}
const places = ({ results }: TextSearchResult) =>
  results.flatMap((file) => file.matches.map((match) => `${file.relative}:${match.line}:${match.column}`));

describe('text', () => {
  test('what each option finds, a folder before its sub-folders', async () => {
    write('src/b.ts', 'const greet = 1;\r\nGreeting(greet)\r\n');
    write('src/a/deep.ts', 'greet');
    write('z.json', '-e greet.*');
    write('.github/flow.yml', 'greet');
    write('dist/out.ts', 'greet');
    write('debug.log', 'greet');
    write('binary', new Uint8Array([0, 1, ...Buffer.from('greet')]));
    write('.gitignore', 'dist\n*.log\n');

    const everywhere = [
      'z.json:1:4',
      '.github/flow.yml:1:1',
      'src/b.ts:1:7',
      'src/b.ts:2:1',
      'src/b.ts:2:10',
      'src/a/deep.ts:1:1',
    ];
    const cases: [Partial<TextSearchOptions>, string[]][] = [
      [{ query: 'greet' }, everywhere],
      [{ query: 'greet', wholeWord: true }, everywhere.filter((place) => place !== 'src/b.ts:2:1')],
      [{ query: 'Greet', caseSensitive: true }, ['src/b.ts:2:1']],
      [{ query: '-e greet.*' }, ['z.json:1:1']],
      [{ query: 'greet\\)$', regex: true }, ['src/b.ts:2:10']],
      [{ query: 'greet(?=ing)', regex: true }, ['src/b.ts:2:1']],
      [{ query: '1;\\ngreet', regex: true }, ['src/b.ts:1:15']],
      [{ query: 'greet', fileMask: '*.{json,yml}, *.log' }, everywhere.slice(0, 2)],
      [{ query: 'greet', fileMask: '*.ts,!deep.*' }, everywhere.slice(2, 5)],
      [{ query: 'greet', fileMask: 'src/**, dist/**' }, everywhere.slice(2)],
      [{ query: 'greet', fileMask: 'a, dist' }, everywhere.slice(5)],
      [{ query: 'greet', fileMask: 'src/a/' }, everywhere.slice(5)],
      [{ query: 'greet', fileMask: 'b.ts' }, everywhere.slice(2, 5)],
      [{ query: '' }, []],
    ];
    for (const [options, expected] of cases)
      expect([options, places(await find(options))]).toEqual([options, expected]);
  });

  test('offsets count as the editor counts, also in a line too long to be listed', async () => {
    write('names.txt', '\ufeff🙂 é Ω here\n');
    write('latin.txt', Buffer.from('caf\xe9 here', 'latin1'));
    write('long.txt', `${'🙂'.repeat(200_000)}here${'x'.repeat(500_000)} here`);
    const { results } = await find({ query: 'here' });
    expect(results.map((file) => file.matches.map((match) => match.column))).toEqual([[6], [400_001, 900_006], [8]]);
    for (const { matches } of results)
      for (const { text, start, length } of matches) {
        expect(text.slice(start, start + length)).toBe('here');
        expect(text.length).toBeLessThanOrEqual(500);
        expect(Buffer.from(text).toString()).toBe(text);
      }
  });

  test('a letter is found whether it was written as one byte or as several', async () => {
    write('new.txt', 'in München, 鐀\n');
    write('old.txt', Buffer.from('in M\xfcnchen, caf\xe9, (\xdcber)', 'latin1'));
    const cases: [Partial<TextSearchOptions>, string[]][] = [
      [{ query: 'München' }, ['new.txt:1:4', 'old.txt:1:4']],
      [{ query: 'MÜNCHEN' }, ['new.txt:1:4', 'old.txt:1:4']],
      [{ query: 'MÜNCHEN', caseSensitive: true }, []],
      [{ query: 'mün\\w+', regex: true }, ['new.txt:1:4', 'old.txt:1:4']],
      [{ query: 'é' }, ['old.txt:1:16']],
      [{ query: '(über)' }, ['old.txt:1:19']],
    ];
    for (const [options, expected] of cases)
      expect([options, places(await find(options))]).toEqual([options, expected]);
    expect((await find({ query: 'über' })).results[0]!.matches[0]!.text).toBe('in München, café, (Über)');
  });

  test('a broken question, too many answers, and a question that came too late', async () => {
    write('many.txt', 'a\n'.repeat(20_001));
    expect((await find({ query: '(', regex: true })).error).toBe('That is not a valid expression: unclosed group.');
    expect((await find({ query: 'a', fileMask: '[' })).error).toMatch(/^Error parsing glob .+\.$/);
    expect(await find({ query: 'a' })).toMatchObject({ matchCount: 20_000, truncated: true });
    const [older, newer] = await Promise.all([find({ query: 'a' }), find({ query: 'A', caseSensitive: true })]);
    expect([older.matchCount, newer.matchCount, newer.error]).toEqual([0, 0, undefined]);
  });
});

test('names', async () => {
  const paths = [
    'app/MainActivity.kt',
    'app/main/Activity.kt',
    'lib/domain.ts',
    'main.ts',
    'docs/remain.md',
    'a\nb/main.css',
  ];
  for (const path of paths) write(path);
  const search = async (query: string) => (await files.searchFiles([root], query, 5)).map((match) => match.relative);
  expect(await search('main')).toEqual([
    'main.ts',
    'a\nb/main.css',
    'app/MainActivity.kt',
    'lib/domain.ts',
    'docs/remain.md',
  ]);
  expect((await search('mact'))[0]).toBe('app/MainActivity.kt');
  expect((await search('main/act'))[0]).toBe('app/main/Activity.kt');
  expect(await search('zzz')).toEqual([]);
  write('.gitignore', '.env.local\n');
  write('.env.local');
  for (const typed of ['.env.local', `${root}/.env.local`, './.env.local'])
    expect(await search(typed)).toEqual(['.env.local']);
  expect((await search('b/app/main/Activity.kt'))[0]).toBe('app/main/Activity.kt');

  const id = await files.watchStart(root);
  write('new/main.ts');
  rmSync(join(root, 'lib'), { recursive: true });
  const named = async () =>
    (await files.findFilesNamed([root], ['main.ts', 'domain.ts', 'Main.ts'], 5)).map((matches) =>
      matches.map((match) => match.relative),
    );
  await expect.poll(named).toEqual([['main.ts', 'new/main.ts'], [], []]);
  await files.watchStop(id);
});

test.skipIf(process.platform !== 'linux')('an ignore file that never ends does not take all memory', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'endless-'));
  symlinkSync('/dev/zero', join(folder, '.ignore'));
  const search = ripgrep(folder, ['--files'], undefined, 16 * 2 ** 20);
  search.stdout.resume();
  search.stderr.resume();
  expect(await once(search, 'close')).toEqual([null, 'SIGKILL']);
});
