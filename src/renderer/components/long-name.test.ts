import { expect, test } from 'vitest';
import { keptEnd } from './long-name.ts';

test('a long name keeps its end and the remark behind it, and a short one is not cut for its remark', () => {
  const names = ['a.txt (merge)', 'package.json (working tree)', 'SyncQueueTest.kt', 'SyncQueueTest.kt (merge)'];
  expect(names.map(keptEnd)).toEqual(['', '', 'eTest.kt', 'eTest.kt (merge)']);
});
