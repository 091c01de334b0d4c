import '../state/testing.ts';
import { expect, test } from 'vitest';
import { highlight, placeItems } from './palette.ts';

test.each([
  ['12', 'Line 12'],
  [' 12 , 4 ', 'Line 12, column 4'],
  ['12:4', 'Line 12, column 4'],
  ['12:', undefined],
  ['l12', undefined],
  ['', undefined],
])('"%s" as a place is %s', (query, label) => {
  expect(placeItems(query, { lineCount: 40 }).map((item) => [item.label, item.detail])).toEqual(
    label ? [[label, 'of 40']] : [],
  );
});

test.each([
  ['SyncQueue.kt', 'queue', 'Sync[Queue].kt'],
  ['queue queue', 'queue', '[queue] queue'],
  ['SyncQueue.kt', 'sqk', '[S]ync[Q]ueue.[k]t'],
  ['SyncQueue.kt', 'sqx', 'SyncQueue.kt'],
  ['Straße 😀 plan', 'plan', 'Straße 😀 [plan]'],
  ['SyncQueue.kt', ' ', 'SyncQueue.kt'],
])('in %s, "%s" marks %s', (label, query, marked) => {
  const runs = highlight(label, query);
  expect(runs.map(({ text, marked }) => (marked ? `[${text}]` : text)).join('')).toBe(marked);
});
