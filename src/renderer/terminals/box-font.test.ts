import { expect, test } from 'vitest';
import { buildBoxFont, checksum } from './box-font.ts';
import { boxGlyph, clockwise, type Contour } from './box-glyphs.ts';

const box = (x0: number, y0: number, x1: number, y1: number) => [
  [x0, y0],
  [x0, y1],
  [x1, y1],
  [x1, y0],
];
const glyph = (code: number) => boxGlyph(code).map(clockwise);
const extent = (contours: Contour[]) => {
  const [xs, ys] = [0, 1].map((axis) => contours.flat().map((point) => point[axis]!));
  return [Math.min(...xs!), Math.min(...ys!), Math.max(...xs!), Math.max(...ys!)];
};

test.each<[string, number, number[][][]]>([
  ['a light line', 0x2500, [box(255, 315, 625, 405), box(-25, 315, 345, 405)]],
  ['a heavy line', 0x2501, [box(210, 270, 625, 450), box(-25, 270, 390, 450)]],
  [
    'a crossing',
    0x253c,
    [box(255, 315, 345, 1193), box(255, -473, 345, 405), box(255, 315, 625, 405), box(-25, 315, 345, 405)],
  ],
  ['a double line', 0x2550, [box(-25, 475, 625, 565), box(-25, 155, 625, 245)]],
  [
    'a double corner',
    0x2554,
    [box(95, 475, 625, 565), box(95, -473, 185, 565), box(415, 155, 625, 245), box(415, -473, 505, 245)],
  ],
  ['dashes', 0x2504, [box(40, 315, 160, 405), box(240, 315, 360, 405), box(440, 315, 560, 405)]],
  [
    'a diagonal',
    0x2571,
    [
      [
        [-42, -432],
        [558, 1183],
        [642, 1152],
        [42, -463],
      ],
    ],
  ],
  ['a full block', 0x2588, [box(-25, -473, 625, 1193)]],
])('%s lies where its neighbours meet it', (_, code, contours) => {
  expect(glyph(code)).toEqual(contours);
});

test('rounded corners stay in their cell and shades fill it evenly', () => {
  expect(extent(glyph(0x256d))).toEqual([255, -473, 625, 405]);
  expect(extent(glyph(0x2570))).toEqual([255, 315, 625, 1193]);
  expect([0x2591, 0x2592, 0x2593].map((code) => glyph(code).length)).toEqual([8, 16, 24]);
});

test('the font is whole: its length, its own checksum and that of each table', () => {
  const font = buildBoxFont();
  expect(font.length).toBe(15_172);
  expect(checksum(font)).toBe(0xb1b0afba);
  const view = new DataView(font.buffer);
  for (let record = 12; record < 12 + 16 * 10; record += 16) {
    const [sum, offset, length] = [4, 8, 12].map((at) => view.getUint32(record + at)) as [number, number, number];
    const table = font.slice(offset, offset + length);
    if (String.fromCharCode(...font.slice(record, record + 4)) === 'head') table.fill(0, 8, 12);
    expect(checksum(table)).toBe(sum);
  }
});
