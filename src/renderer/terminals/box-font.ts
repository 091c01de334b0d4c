/** Makes a TrueType font of the box-drawing glyphs. It is always the same, so that it is made when Tarvik is built. */
import { ADVANCE, ASCENT, BOX_RANGES, boxGlyph, clockwise, DESCENT, rowGeometry, UNITS } from './box-glyphs.ts';
import type { Contour, RowGeometry } from './box-glyphs.ts';
import { BOX_FONT_FAMILY } from './text.ts';

/** Collects big-endian numbers. */
class Writer {
  #bytes: number[] = [];

  get length(): number {
    return this.#bytes.length;
  }

  u8(...values: number[]): this {
    for (const value of values) this.#bytes.push(value & 0xff);
    return this;
  }

  /** Signed values as their two's complement. */
  u16(...values: number[]): this {
    for (const value of values) this.u8(value >> 8, value);
    return this;
  }

  u32(...values: number[]): this {
    for (const value of values) this.u16(value >>> 16, value);
    return this;
  }

  tag(name: string): this {
    return this.u8(...[...name].map((letter) => letter.charCodeAt(0)));
  }

  align(): this {
    while (this.length % 4) this.u8(0);
    return this;
  }

  append(bytes: Uint8Array): this {
    for (const byte of bytes) this.#bytes.push(byte);
    return this;
  }

  get bytes(): Uint8Array<ArrayBuffer> {
    return new Uint8Array(this.#bytes);
  }
}

type Bounds = { xMin: number; yMin: number; xMax: number; yMax: number };

const VERSION_1 = 0x00010000;
const CHECKSUM_OF_ALL = 0xb1b0afba;

/** The TrueType checksum: the sum of the 32-bit words, the last one filled up with zeros. */
export function checksum(bytes: Uint8Array): number {
  let sum = 0;
  bytes.forEach((byte, at) => (sum = (sum + byte * 2 ** (8 * (3 - (at % 4)))) % 2 ** 32));
  return sum;
}

export function buildBoxFont(row: RowGeometry = rowGeometry()): Uint8Array<ArrayBuffer> {
  const codes = BOX_RANGES.flatMap(([first, last]) => Array.from({ length: last - first + 1 }, (_, at) => first + at));
  const drawn = codes.map((code) => boxGlyph(code, row).map(clockwise));
  // The first glyph stands for whatever the font lacks and is empty.
  const glyphs: Contour[][] = [[], ...drawn];
  const bounds = boundsOf(drawn.flat(2));
  const count = glyphs.length;

  const { glyf, loca } = outlines(glyphs);
  const tables: [string, Writer][] = [
    ['OS/2', os2(bounds)],
    ['cmap', cmap()],
    ['glyf', glyf],
    ['head', head(bounds)],
    [
      'hhea',
      new Writer()
        .u32(VERSION_1)
        .u16(ASCENT, -DESCENT, 0, ADVANCE, bounds.xMin, ADVANCE - bounds.xMax, bounds.xMax)
        .u16(1, 0, 0, 0, 0, 0, 0, 0, count),
    ],
    ['hmtx', glyphs.reduce((table, glyph) => table.u16(ADVANCE, boundsOf(glyph.flat()).xMin), new Writer())],
    ['loca', loca],
    [
      'maxp',
      new Writer()
        .u32(VERSION_1)
        .u16(count, Math.max(...glyphs.map((glyph) => glyph.flat().length)), Math.max(...glyphs.map((g) => g.length)))
        .u16(0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0),
    ],
    ['name', names()],
    ['post', new Writer().u32(0x00030000, 0).u16(-100, 50).u32(1, 0, 0, 0, 0)],
  ];

  const file = new Writer().u32(VERSION_1).u16(tables.length, 128, 3, 32);
  let offset = file.length + 16 * tables.length;
  let headAt = 0;
  for (const [tag, table] of tables) {
    if (tag === 'head') headAt = offset;
    file.tag(tag).u32(checksum(table.bytes), offset, table.length);
    offset += Math.ceil(table.length / 4) * 4;
  }
  for (const [, table] of tables) file.append(table.bytes).align();

  const bytes = file.bytes;
  new DataView(bytes.buffer).setUint32(headAt + 8, CHECKSUM_OF_ALL - checksum(bytes));
  return bytes;
}

function boundsOf(points: Contour): Bounds {
  if (!points.length) return { xMin: 0, yMin: 0, xMax: 0, yMax: 0 };
  const xs = points.map(([x]) => x);
  const ys = points.map(([, y]) => y);
  return { xMin: Math.min(...xs), yMin: Math.min(...ys), xMax: Math.max(...xs), yMax: Math.max(...ys) };
}

function outlines(glyphs: Contour[][]): { glyf: Writer; loca: Writer } {
  const glyf = new Writer();
  const loca = new Writer();
  for (const glyph of glyphs) {
    loca.u32(glyf.length);
    if (!glyph.length) continue;
    const points = glyph.flat();
    const { xMin, yMin, xMax, yMax } = boundsOf(points);
    glyf.u16(glyph.length, xMin, yMin, xMax, yMax);
    let end = -1;
    for (const contour of glyph) glyf.u16((end += contour.length));
    glyf.u16(0);
    for (const _ of points) glyf.u8(1);
    for (const axis of [0, 1] as const)
      points.forEach((point, at) => glyf.u16(point[axis] - (points[at - 1]?.[axis] ?? 0)));
    glyf.align();
  }
  loca.u32(glyf.length);
  return { glyf, loca };
}

function head({ xMin, yMin, xMax, yMax }: Bounds): Writer {
  return new Writer()
    .u32(VERSION_1, VERSION_1, 0, 0x5f0f3cf5)
    .u16(9, UNITS)
    .u32(0, 0, 0, 0)
    .u16(xMin, yMin, xMax, yMax, 0, 8, 2, 1, 0);
}

/** Each run of characters onto the next glyphs, from 1 on, and the closing one that every such table has. */
function cmap(): Writer {
  const runs = [...BOX_RANGES, [0xffff, 0xffff] as const];
  let glyph = 1;
  const steps = BOX_RANGES.map(([first, last]) => {
    const step = glyph - first;
    glyph += last - first + 1;
    return step;
  });
  const size = 2 * runs.length;
  const depth = Math.floor(Math.log2(runs.length));
  const search = 2 * 2 ** depth;
  return new Writer()
    .u16(0, 1, 3, 1)
    .u32(12)
    .u16(4, 16 + 4 * size, 0, size, search, depth, size - search)
    .u16(...runs.map(([, last]) => last), 0, ...runs.map(([first]) => first))
    .u16(...steps, 1, ...runs.map(() => 0));
}

function os2({ yMin, yMax }: Bounds): Writer {
  const [first, last] = [BOX_RANGES[0][0], BOX_RANGES.at(-1)![1]];
  return new Writer()
    .u16(4, ADVANCE, 400, 5, 0, 650, 700, 0, 140, 650, 700, 0, 480, 50, 250, 0)
    .u8(2, 0, 5, 9, 0, 0, 0, 0, 0, 0)
    .u32(0, 0x0000c000, 0, 0)
    .tag('NONE')
    .u16(64, first, last, ASCENT, -DESCENT, 0, Math.max(ASCENT, yMax), Math.max(DESCENT, -yMin))
    .u32(0, 0)
    .u16(0, 0, 0, first, 0);
}

function names(): Writer {
  const texts: [number, string][] = [
    [1, BOX_FONT_FAMILY],
    [2, 'Regular'],
    [3, `${BOX_FONT_FAMILY} Regular`],
    [4, BOX_FONT_FAMILY],
    [6, `${BOX_FONT_FAMILY.replace(' ', '')}-Regular`],
  ];
  const strings = new Writer();
  const table = new Writer().u16(0, texts.length, 6 + 12 * texts.length);
  for (const [id, text] of texts) {
    table.u16(3, 1, 0x0409, id, text.length * 2, strings.length);
    strings.u16(...[...text].map((letter) => letter.charCodeAt(0)));
  }
  return table.append(strings.bytes);
}
