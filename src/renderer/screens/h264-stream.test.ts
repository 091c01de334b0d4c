import { expect, test } from 'vitest';
import screen from '../../core/workspace/fake-tools/screen.h264?url&inline';
import { BitReader, BitWriter, escape, unescape } from './bits.ts';
import { findStartCode, H264Stream } from './h264-stream.ts';
import { parse, withoutReordering } from './sps.ts';

/** 60 pictures of four slices each; their parameters allow two to be held back. */
const SCREEN = Uint8Array.from(atob(screen.slice(screen.indexOf(',') + 1)), (sign) => sign.charCodeAt(0));

const slicesIn = (bytes: Uint8Array) => {
  let count = 0;
  for (let at = findStartCode(bytes, 0); at >= 0; at = findStartCode(bytes, at + 3)) {
    if ((bytes[at + 3]! & 31) <= 5) count++;
  }
  return count;
};
const spsOf = (bytes: Uint8Array) => {
  const from = findStartCode(bytes, 0) + 3;
  return bytes.subarray(from, findStartCode(bytes, from));
};

test('however a stream is cut, each picture comes whole, once, and waits for no other', () => {
  const given = parse(spsOf(SCREEN))!;
  expect(given).toMatchObject({ width: 368, height: 800, maxNumReorderFrames: 2 });
  for (const size of [1, 7, 1000, SCREEN.length]) {
    const stream = new H264Stream();
    const units = [];
    for (let at = 0; at < SCREEN.length; at += size) units.push(...stream.push(SCREEN.subarray(at, at + size)));
    expect(units).toHaveLength(59);
    units.push(...stream.flush());
    expect(units.map(({ bytes }) => slicesIn(bytes))).toEqual(Array(60).fill(4));
    expect(units.map(({ key }) => key)).toEqual([true, ...Array(59).fill(false)]);
    expect(stream.codec).toBe('avc1.64001f');
    expect(parse(spsOf(units[0]!.bytes))).toMatchObject({
      ...given,
      rbsp: expect.anything(),
      maxNumReorderFrames: 0,
      restriction: expect.anything(),
    });
    expect(stream.takeCut()).toBe(false);
  }
});

test('a picture that was closed too early is known by what follows', () => {
  const whole = new H264Stream().push(SCREEN)[0]!.bytes.length;
  const slices: number[] = [];
  for (let at = findStartCode(SCREEN, 0); slices.length < 7; at = findStartCode(SCREEN, at + 3)) slices.push(at);
  const cases: [string, number, boolean][] = [
    ['between two pictures', slices[6]!, false],
    ['between two slices', slices[4]!, true],
    ['within a slice', slices[4]! + 40, true],
  ];
  expect(whole).toBeGreaterThan(slices[4]!);
  for (const [where, at, isCut] of cases) {
    const stream = new H264Stream();
    stream.push(SCREEN.subarray(0, at));
    expect(stream.flush(), where).toHaveLength(1);
    const next = stream.push(SCREEN.subarray(at, at + 3000));
    expect(stream.takeCut(), where).toBe(isCut);
    expect(stream.takeCut(), where).toBe(false);
    // The rest of a whole picture is none that a decoder could begin with.
    expect(
      next.filter(({ key }) => key),
      where,
    ).toEqual([]);
  }
});

test('parameters are rewritten whatever they said before', () => {
  const sps = (write: (to: BitWriter) => void) => {
    const to = new BitWriter();
    for (const [value, count] of [
      [66, 8],
      [0, 8],
      [31, 8],
    ] as const)
      to.bits(value, count);
    // id, frame numbers, order type 2, reference frames, gaps, width, height, frames only, 8x8, cropping
    for (const value of [0, 0, 2, 3]) to.ue(value);
    to.bit(0);
    to.ue(67);
    to.ue(149);
    to.bits(0b110, 3);
    write(to);
    return Uint8Array.from([0x67, ...escape(to.finish())]);
  };
  const plain = sps((to) => to.bit(0));
  const timed = sps((to) => {
    to.bit(1);
    to.bits(0, 4);
    to.bit(1);
    to.bits(1, 32);
    to.bits(0, 32);
    to.bits(0b1000, 4);
    to.bit(0);
  });
  for (const unit of [plain, timed]) {
    expect(parse(unit)).toMatchObject({ width: 1088, height: 2400, maxNumReorderFrames: null });
    const rewritten = withoutReordering(unit);
    expect(parse(rewritten)).toMatchObject({
      width: 1088,
      height: 2400,
      maxNumReorderFrames: 0,
      restriction: [1, 2, 1, 16, 16],
    });
    expect(withoutReordering(rewritten)).toBe(rewritten);
    const kept = parse(unit)!.restrictionFlagAt ?? parse(unit)!.vuiFlagAt;
    const bits = (from: Uint8Array) => {
      const reader = new BitReader(unescape(from.subarray(1)));
      return Array.from({ length: kept }, () => reader.bit());
    };
    expect(bits(rewritten)).toEqual(bits(unit));
  }
  for (const broken of [plain.subarray(0, 6), Uint8Array.of(0x68, 1, 2, 3)])
    expect(withoutReordering(broken)).toBe(broken);
});
