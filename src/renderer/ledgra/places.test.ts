import { expect, test } from 'vitest';
import { findPlaces } from './places.ts';

test.each([
  ['e: file:///app/My%20File.kt:12:5 Unresolved reference', '/app/My File.kt', 12, 5],
  ['w: file:///app/100%/My File.kt:1:2 Unused', '/app/100%/My File.kt', 1, 2],
  ['e: /app/Main.kt: (3, 7): Expecting )', '/app/Main.kt', 3, 7],
  ['[ERROR] /app/A.java:[10,5] cannot find symbol', '/app/A.java', 10, 5],
  ['\tat dev.harbor.Main$Job.onCreate(Main.kt:10)', 'dev/harbor/Main.kt', 10, undefined],
  ['src/a.ts(3,5): error TS2322: No.', 'src/a.ts', 3, 5],
  ['    at load (/web/app/[slug]/page.tsx:3:1)', '/web/app/[slug]/page.tsx', 3, 1],
  [' --> src/main.rs:2:18', 'src/main.rs', 2, 18],
  ['packages/ui typecheck: hmr/a.ts:1:7 - error TS2322: No.', 'packages/ui/hmr/a.ts', 1, 7],
  ['[@acme/web] src/a.ts(3,5): error TS2322: No.', 'web/src/a.ts', 3, 5],
  ['src/größe.ts:3:1 No.', 'src/größe.ts', 3, 1],
  ['  File "tides/main.py", line 4, in main', 'tides/main.py', 4, undefined],
])('the place in %j', (text, path, line, column) => {
  const places = findPlaces(text);
  expect(places).toMatchObject([{ path, line, ...(column && { column }) }]);
  expect(text.startsWith(places[0]!.text, places[0]!.index)).toBe(true);
});

test.each([
  ['    at Server.<anonymous> (/home/me/my shop/server/index.js:11:30)', '/home/me/my shop/server/index.js:11:30'],
  ['/home/jürgen/Mein Büro/größe.ts(3,5): error TS2322: No.', '/home/jürgen/Mein Büro/größe.ts(3,5)'],
  ['/bin/tsc -p /home/me/my shop/a.ts:3', '/home/me/my shop/a.ts:3'],
])('a folder with a blank in its name: %j', (text, whole) => {
  const [place, shorter] = findPlaces(text);
  expect(place).toMatchObject({ text: whole, path: whole.replace(/[:(].*/, ''), index: text.indexOf(whole) });
  // The words before a path need not belong to it.
  expect(whole.endsWith(shorter!.text)).toBe(true);
});

test('a linter names the file over its findings', () => {
  const above = ['  1:2  warning  x', '/app/src/a.js', '', '/app/b.js'];
  const finding = "  6:5  error  'y' is not defined  no-undef";
  expect(findPlaces(finding, above)).toEqual([{ text: '6:5', path: '/app/src/a.js', index: 2, line: 6, column: 5 }]);
  expect(findPlaces(finding, above.slice(2))).toEqual([]);
});

test('what only looks like a place is none', () => {
  const said = 'Built app/app.apk in 3.2s at 14:39:23.149 for 127.0.0.1:4173 http://ui.dev:80/a.ts:3 [x:1] 3:4';
  expect(findPlaces(said)).toEqual([]);
});
