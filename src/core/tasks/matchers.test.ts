import { expect, test } from 'vitest';
import { ProblemReader } from './matchers.ts';
import type { Finding } from './matchers.ts';

const read = (chunks: string[], names?: string[]) => {
  const found: Finding[] = [];
  const reader = new ProblemReader((finding) => found.push(finding), names);
  for (const chunk of chunks) reader.read(chunk);
  reader.end();
  return found.map((each) => [each.file, each.line, each.column, each.severity, each.message, each.source]);
};

test.each([
  [
    'e: file:///app/My%20File.kt:12:5 Unresolved reference: x',
    ['/app/My File.kt', 12, 5, 'error', 'Unresolved reference: x', 'kotlin'],
  ],
  ['w: file:///app/100%.kt:1:2 Unused', ['/app/100%.kt', 1, 2, 'warning', 'Unused', 'kotlin']],
  ['e: /app/Main.kt: (3, 7): Expecting )', ['/app/Main.kt', 3, 7, 'error', 'Expecting )', 'kotlin']],
  ['/app/Main.java:9: warning: [removal] x', ['/app/Main.java', 9, 1, 'warning', '[removal] x', 'java']],
  [
    'ERROR:/app/res/a.xml:7: AAPT: error: resource color/x not found.',
    ['/app/res/a.xml', 7, 1, 'error', 'resource color/x not found.', 'android'],
  ],
  ['ERROR: /app/res/a.xml:7:5-20: AAPT: error: no', ['/app/res/a.xml', 7, 5, 'error', 'no', 'android']],
  ['src/a.ts(3,5): error TS2322: No.', ['src/a.ts', 3, 5, 'error', 'No.', 'tsc TS2322']],
  [
    '\x1b[96msrc/a.ts\x1b[0m:\x1b[93m3\x1b[0m:\x1b[93m5\x1b[0m - \x1b[91merror\x1b[0m\x1b[90m TS2322: \x1b[0mNo.',
    ['src/a.ts', 3, 5, 'error', 'No.', 'tsc TS2322'],
  ],
  [
    'src/a.c:4:2: fatal error: b.h: No such file or directory\r',
    ['src/a.c', 4, 2, 'error', 'b.h: No such file or directory', 'gcc'],
  ],
  ['50%\r60%\rsrc/a.c:4:2: note: here', ['src/a.c', 4, 2, 'info', 'here', 'gcc']],
  [
    'warning: unused\n  |\n --> src/lib.rs:1:4\n --> src/lib.rs:9:9',
    ['src/lib.rs', 1, 4, 'warning', 'unused', 'rustc'],
  ],
])('one problem from %j', (line, problem) => {
  expect(read([`${line}\n`])).toEqual([problem]);
  const cut = Math.floor(line.length / 2);
  expect(read([line.slice(0, cut), line.slice(cut)])).toEqual([problem]);
});

test('what only looks like a problem is none', () => {
  expect(read(['error: could not compile\n\n --> src/lib.rs:1:4\n'])).toEqual([]);
  expect(read([' --> src/lib.rs:1:4\nBUILD FAILED with an error\nerror: aborting\n'])).toEqual([]);
  expect(read(['src/a.c:4:2: error: x\n'], ['tarvik.gradle'])).toEqual([]);
  expect(read([`${'x'.repeat(9_000)}\na.c:1:1: error: ${'y'.repeat(9_000)}`])[0]![4]).toHaveLength(
    8_192 - 'a.c:1:1: error: '.length,
  );
});
