import { expect, test } from 'vitest';
import { pastedPlace } from './pasted-place.ts';

test.each([
  ['main', 'main'],
  ['main.', 'main.'],
  ['jdbc build.gradle', 'jdbc build.gradle'],
  ['src/x.ts:10:24)', 'src/x.ts', 10, 24],
  ['src/x.ts:10:', 'src/x.ts', 10],
  ['x.ts(14,3)', 'x.ts', 14, 3],
  ['src/x.ts(14, 3): error TS2322: Type is not', 'src/x.ts', 14, 3],
  ['`src/x.ts`,', 'src/x.ts'],
  ['"src/x.ts".', 'src/x.ts'],
  ["'my notes.md'", 'my notes.md'],
  ['src/x.ts#L12', 'src/x.ts', 12],
  ['https://example.test/a/b/blob/main/src/x.ts#L12-L20', 'src/x.ts', 12],
  ['file:///code/my%20app/x.ts:3', '/code/my app/x.ts', 3],
  ['app/(home)/[id].tsx:10', 'app/(home)/[id].tsx', 10],
  ['[id].tsx', '[id].tsx'],
  ['    at async Queue.run (/code/src/x.ts:10:24)', '/code/src/x.ts', 10, 24],
  ['\tat org.harbor.Queue.run(Queue.java:42)', 'Queue.java', 42],
  ['  File "/code/x.py", line 12, in main', '/code/x.py', 12],
  [' --> src/main.rs:4:5', 'src/main.rs', 4, 5],
  ['12:00:05 worker failed in src/x.ts:7, again', 'src/x.ts', 7],
  ['src/x.ts:12:  const a = 1;', 'src/x.ts', 12],
  ['Makefile:12', 'Makefile', 12],
  ['http://localhost:3000/x', 'http://localhost:3000/x'],
])('%j is %s, line %s, column %s', (typed, path, line?: number, column?: number) => {
  expect(pastedPlace(typed)).toEqual({ path, ...(line && { line }), ...(column && { column }) });
});
