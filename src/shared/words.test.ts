import { expect, test } from 'vitest';
import { readableSize } from './words.ts';

test.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1280, '1.3 KB'],
  [10_239, '10.0 KB'],
  [10_240, '10 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.0 MB'],
  [5 * 1024 ** 4, '5120 GB'],
])('%i bytes read %s', (bytes, text) => expect(readableSize(bytes)).toBe(text));
