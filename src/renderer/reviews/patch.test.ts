import { expect, test } from 'vitest';
import type { PullDetail, PullThread } from '../../shared/github.ts';
import {
  detachedThreads,
  follow,
  type Place,
  linesOn,
  nearOf,
  openThreadCount,
  parsePatchRows,
  threadsByRow,
} from './patch.ts';
import { parseReviewTabId, reviewTabId } from './review-id.ts';
import { shortFolder } from './review-words.ts';
import { commentCount, conversation } from './talk.ts';

test.each([
  ['@@ -1 +1 @@\n-a\n+b\n', ['hunk @@ -1 +1 @@', 'del a 1', 'add b 1']],
  [
    '@@ -10,3 +12,4 @@ class A\n a\n+b\n c',
    ['hunk @@ -10,3 +12,4 @@ class A', 'context a 10 12', 'add b 13', 'context c 11 14'],
  ],
  ['@@ -1,2 +1,2 @@\n\n?\n a', ['hunk @@ -1,2 +1,2 @@', 'context  1 1', 'context a 2 2']],
  ['@@ -1 +1 @@\n+a\n\\ No newline at end of file', ['hunk @@ -1 +1 @@', 'add a 1', 'note No newline at end of file']],
  ['+a', []],
  ['', []],
])('a patch as rows: %j', (patch, rows) => {
  const said = parsePatchRows(patch).map(({ kind, text, oldLine, newLine }) =>
    [kind, text, oldLine, newLine].filter((part) => part !== null).join(' '),
  );
  expect(said).toEqual(rows);
});

test.each([
  ['lines came above', 4, '+new\n+new\n+a {\n+}\n+b {\n+}\n+c {\n+}', 6],
  ['the line below changed', 4, '+new\n+a {\n+}\n+b {\n+}\n+d {\n+}', 5],
  ['its block went', 4, '+a {\n+}\n+c {\n+}', null],
  ['a line with words, all around it new', 3, '+x\n+y\n+z\n+b {\n+w', 4],
])('a comment stays with its own line among those that look alike: %s', (_, line, after, now) => {
  const linesOf = (patch: string) => linesOn('RIGHT', parsePatchRows(`@@ -0,0 +1 @@\n${patch}`));
  const before = linesOf('+a {\n+}\n+b {\n+}\n+c {\n+}');
  const place: Place = { path: 'a', side: 'RIGHT', line, code: before[line - 1]!, near: nearOf(before, line) };
  const found = follow(place, linesOf(after));
  expect(found.isGone ? null : found.line).toBe(now);
});

const at = (minute: number) => `2026-05-01T10:${String(minute).padStart(2, '0')}:00Z`;
const says = (id: string, minute: number) => ({ id, createdAt: at(minute), body: 'Hm' });
const thread = (id: string, line: number | null, minute: number, resolved = false) =>
  ({ id, path: 'a', line, side: 'RIGHT', resolved, comments: [says(`${id}c`, minute)] }) as PullThread;

test('threads stand at their lines, and the talk in the order in which it was said', () => {
  const threads = [
    thread('t1', 3, 5),
    thread('t2', null, 1),
    thread('t3', 3, 9, true),
    { ...thread('t4', 3, 9), path: 'b' },
  ];
  const ids = (list: PullThread[] = []) => list.map(({ id }) => id);
  expect([...threadsByRow(threads, 'a')].map(([key, list]) => [key, ids(list)])).toEqual([['RIGHT:3', ['t1', 't3']]]);
  expect(ids(detachedThreads(threads, 'a'))).toEqual(['t2']);
  expect(openThreadCount(threads, 'a')).toBe(2);

  const reviews = [
    { id: 'empty', state: 'commented', body: ' ', submittedAt: at(2) },
    { id: 'yes', state: 'approved', body: '', submittedAt: at(5) },
    { id: 'undated', state: 'dismissed', body: 'Hm', submittedAt: '' },
  ];
  const detail = { comments: [says('c1', 5)], reviews, threads } as unknown as PullDetail;
  const order = conversation(detail).map((entry) => Object.values(entry).find((value) => value.id)?.id);
  expect(order).toEqual(['undated', 't2', 'c1', 'yes', 't1', 't3', 't4']);
  expect(commentCount(detail)).toBe(6);
});

test('a tab is named after its pull request, and a long folder gives way at a slash', () => {
  const repo = { owner: 'octo', name: 'app' };
  expect(parseReviewTabId(reviewTabId(repo, 12))).toEqual({ repo, number: 12 });
  expect(['review:octo/app', 'review:octo#1', 'x review:octo/app#1'].map(parseReviewTabId)).toEqual([null, null, null]);
  const paths = ['app/src/main/berths/Berths.kt', 'docs/berths.md', 'a.md', 'app/AVeryLongNameOfSomeFile.kt'];
  expect(paths.map((path) => shortFolder(path, 20))).toEqual(['…/berths/', 'docs/', '', '…/']);
});
