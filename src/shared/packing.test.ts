import { expect, test } from 'vitest';
import { pack, Unpacker } from './packing.ts';

const arrive = (values: unknown[]) => {
  const unpacker = new Unpacker();
  const answers = pack(values).map((frame) => unpacker.take(frame));
  expect(answers.slice(0, -1).every((answer) => answer === null)).toBe(true);
  return answers.at(-1);
};

test('values arrive as they were sent', () => {
  const bytes = Uint8Array.of(1, 2, 3, 4);
  for (const values of [
    [],
    [undefined],
    [null, undefined, 0, '', false],
    ['files:read', '/a b', undefined],
    [{ pixels: bytes, list: [{ part: bytes.subarray(1, 3) }, undefined, null], absent: undefined }],
    [new Uint8Array(0), bytes],
    ['\ufefflong 😀\0'.repeat(5_000), { text: 'a'.repeat(20_000), half: `${'b'.repeat(20_000)}\ud800` }],
    [{ text: '\u2028 "quoted" 😀', deep: { deeper: { deepest: [[[]]] } } }],
  ]) {
    expect(arrive(values)).toEqual(values);
  }
  expect(arrive([1, undefined])).toHaveLength(2);
});

test('what is sent is left as it was', () => {
  const value = { list: [undefined, Uint8Array.of(9)] };
  pack([value]);
  expect(value).toStrictEqual({ list: [undefined, Uint8Array.of(9)] });
});
