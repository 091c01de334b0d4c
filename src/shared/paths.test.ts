import { expect, test } from 'vitest';
import { inside } from './paths.ts';

test.each([
  ['/a/b', '/a', true],
  ['/a', '/a/', true],
  ['/ab', '/a', false],
  ['/a', '/', true],
  ['/a\\b/c', '/a\\b', true],
  ['C:\\a\\b', 'C:\\a\\', true],
])('%s lies in %s: %s', (path, folder, held) => expect(inside(path, folder)).toBe(held));
