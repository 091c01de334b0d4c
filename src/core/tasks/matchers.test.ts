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
  ['e: [ksp] /app/Dao.kt:30: no such column: x', ['/app/Dao.kt', 30, 1, 'error', 'no such column: x', 'ksp']],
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
  [
    '\x1b[36mpackages/ui\x1b[39m \x1b[96mtypecheck\x1b[39m: \x1b[96mhmr/a.ts\x1b[0m:\x1b[93m1\x1b[0m:\x1b[93m7\x1b[0m - \x1b[91merror\x1b[0m\x1b[90m TS2322: \x1b[0mNo.',
    ['hmr/a.ts', 1, 7, 'error', 'No.', 'tsc TS2322'],
  ],
  ['50%\r60%\rsrc/a.c:4:2: note: here', ['src/a.c', 4, 2, 'info', 'here', 'gcc']],
  [
    'warning: unused\n  |\n --> src/lib.rs:1:4\n --> src/lib.rs:9:9',
    ['src/lib.rs', 1, 4, 'warning', 'unused', 'rustc'],
  ],
  ['./cmd/main.go:10:5: undefined: x', ['./cmd/main.go', 10, 5, 'error', 'undefined: x', 'go']],
  ['vet: ./a.go:3:2: unreachable code', ['./a.go', 3, 2, 'error', 'unreachable code', 'go']],
  ["lib/a.dart:4:3: Error: Expected ';'.", ['lib/a.dart', 4, 3, 'error', "Expected ';'.", 'dart']],
  [
    '   info • Unused import • lib/a.dart:1:8 • unused_import',
    ['lib/a.dart', 1, 8, 'info', 'Unused import', 'dart unused_import'],
  ],
  [
    '  error - bin/a.dart:3:3 - Undefined name. - undefined_identifier',
    ['bin/a.dart', 3, 3, 'error', 'Undefined name.', 'dart undefined_identifier'],
  ],
  [
    '[\x1b[1;31mERROR\x1b[m] /app/src/A.java:[10,5] cannot find symbol',
    ['/app/src/A.java', 10, 5, 'error', 'cannot find symbol', 'maven'],
  ],
])('one problem from %j', (line, problem) => {
  expect(read([`${line}\n`])).toEqual([problem]);
  const cut = Math.floor(line.length / 2);
  expect(read([line.slice(0, cut), line.slice(cut)])).toEqual([problem]);
});

test('a linter names a file once for all that it finds there', () => {
  const said = [
    '\x1b[4m/app/src/a.js\x1b[24m\n',
    "  \x1b[2m1:10\x1b[22m  \x1b[31merror\x1b[39m    'x' is not defined  \x1b[2mno-undef\x1b[22m\n   12:1  warning  Too long\n",
    '\n/app/src/b.js\n  2:3  error  Missing semicolon  semi\n\n  9:9  error  in no file  semi\n',
  ];
  const problems = [
    ['/app/src/a.js', 1, 10, 'error', "'x' is not defined", 'eslint no-undef'],
    ['/app/src/a.js', 12, 1, 'warning', 'Too long', 'eslint'],
    ['/app/src/b.js', 2, 3, 'error', 'Missing semicolon', 'eslint semi'],
  ];
  expect(read(said)).toEqual(problems);
});

test('a watcher that begins anew takes back what it said before', () => {
  const heard: string[] = [];
  const reader = new ProblemReader(
    ({ message }) => heard.push(message),
    undefined,
    () => heard.push('-'),
  );
  reader.read('\x1b[2J\x1b[3J\x1b[H[10:00:00] Starting compilation in watch mode...\n\na.ts(1,1): error TS1: old\n');
  reader.read('[10:00:01] File change detected. Starting incremental compilation...\n\na.ts(1,1): error TS1: new\n');
  expect(heard).toEqual(['-', 'old', '-', 'new']);
});

test('what only looks like a problem is none', () => {
  // A lone path announces what a linter found there, and no place of another compiler's.
  expect(read(['/app/src/a.py\n --> src/main.py:2:3\n/app/src/a.py'])).toEqual([]);
  expect(read(['error: x\n  1:2  error  y\n'])).toEqual([]);
  expect(read(['error: could not compile\n\n --> src/lib.rs:1:4\n'])).toEqual([]);
  expect(read([' --> src/lib.rs:1:4\nBUILD FAILED with an error\nerror: aborting\n'])).toEqual([]);
  expect(read(['src/a.c:4:2: error: x\n'], ['tarvik.gradle'])).toEqual([]);
  expect(read([`${'x'.repeat(9_000)}\na.c:1:1: error: ${'y'.repeat(9_000)}`])[0]![4]).toHaveLength(
    8_192 - 'a.c:1:1: error: '.length,
  );
});
