import { expect, test } from 'vitest';
import { buildChangeTree, sortChanges, type TreeEntry } from './change-tree.ts';

const draw = (entries: TreeEntry<string>[]): unknown[] =>
  entries.map((entry) =>
    entry.kind === 'file'
      ? entry.change
      : { [`${entry.label} (${entry.path})`]: draw(entry.children), all: entry.files },
  );

test.each([
  [['a/b/c/x.kt'], [{ 'a/b/c (a/b/c)': ['a/b/c/x.kt'], all: ['a/b/c/x.kt'] }]],
  [
    ['top', 'a/x.kt', 'a/b/y.kt', 'sub/', ''],
    [{ 'a (a)': [{ 'b (a/b)': ['a/b/y.kt'], all: ['a/b/y.kt'] }, 'a/x.kt'], all: ['a/x.kt', 'a/b/y.kt'] }, 'top'],
  ],
])('the tree of %j', (paths, tree) => expect(draw(buildChangeTree(paths, (path) => path))).toEqual(tree));

test('the flat order', () => {
  const sorted = sortChanges(['b/a', 'a/b/c', 'z', 'a/c'].map((path) => ({ path })));
  expect(sorted.map(({ path }) => path)).toEqual(['z', 'a/c', 'a/b/c', 'b/a']);
});
