/**
 * The outlines of box-drawing characters and block elements. They fill the terminal's whole row and reach a
 * little beyond it, so that lines of neighbouring cells and rows join, which those of text fonts do not.
 */
import { SIGNS } from './sign-glyphs.ts';
import { TERMINAL_FONT_SIZE, TERMINAL_LINE_HEIGHT } from './text.ts';

type Point = readonly [x: number, y: number];
/** Straight edges only; y points upward from the baseline. */
export type Contour = Point[];
/** The row's edges, pushed out by the overlap, and its centre line. */
export type RowGeometry = { bottom: number; top: number; middle: number };

/** The runs of characters that the font has, in their order. */
export const BOX_RANGES = [
  [0x23bf, 0x23bf],
  [0x23f4, 0x23fa],
  [0x2500, 0x259f],
  [0x276f, 0x276f],
] as const;
export const UNITS = 1000;
export const ASCENT = 1020;
export const DESCENT = 300;
export const ADVANCE = 600;
const OVERLAP = 25;
const LEFT = -OVERLAP;
const RIGHT = ADVANCE + OVERLAP;
const CENTRE = ADVANCE / 2;
const LIGHT = 90;
const HEAVY = 180;
const DOUBLE_GAP = 160;

export function rowGeometry(fontSize = TERMINAL_FONT_SIZE, lineHeight = TERMINAL_LINE_HEIGHT): RowGeometry {
  const character = Math.round(((ASCENT + DESCENT) / UNITS) * fontSize);
  // The terminal rounds its rows in device pixels; the tallest of them must still be filled.
  const rows = [1, 2, 3].map((ratio) => Math.floor(Math.ceil(character * ratio) * lineHeight) / ratio);
  const height = (Math.max(...rows) / fontSize) * UNITS;
  const middle = (ASCENT - DESCENT) / 2;
  return { bottom: middle - height / 2 - OVERLAP, top: middle + height / 2 + OVERLAP, middle };
}

const rect = (x0: number, y0: number, x1: number, y1: number): Contour => [
  [x0, y0],
  [x0, y1],
  [x1, y1],
  [x1, y0],
];

/** Lines from the centre: up, right, down and left, each absent, light or heavy, in the order of the characters. */
const ARMS = new Map(
  (
    [
      [0x2500, '0101 0202 1010 2020'],
      [0x250c, '0110 0210 0120 0220 0011 0012 0021 0022 1100 1200 2100 2200 1001 1002 2001 2002'],
      [0x251c, '1110 1210 2110 1120 2120 2210 1220 2220 1011 1012 2011 1021 2021 2012 1022 2022'],
      [0x252c, '0111 0112 0211 0212 0121 0122 0221 0222 1101 1102 1201 1202 2101 2102 2201 2202'],
      [0x253c, '1111 1112 1211 1212 2111 1121 2121 2112 2211 1122 1221 2212 1222 2122 2221 2222'],
      [0x2574, '0001 1000 0100 0010 0002 2000 0200 0020 0201 1020 0102 2010'],
    ] as const
  ).flatMap(([first, row]) => row.split(' ').map((arms, at) => [first + at, arms] as const)),
);

/**
 * Lines with a double part, as polylines. A point is its column (l, r edges; c centre; a, b the left and right of
 * two strokes) and its row (t, B edges; m middle; p, q the upper and lower of two strokes).
 */
const DOUBLE = [
  'lp rp; lq rq',
  'at aB; bt bB',
  'cB cp rp; cq rq',
  'aB am rm; bm bB',
  'rp ap aB; rq bq bB',
  'lp cp cB; lq cq',
  'bB bm lm; am aB',
  'lq aq aB; lp bp bB',
  'ct cq rq; cp rp',
  'rm am at; bm bt',
  'rp bp bt; rq aq at',
  'lq cq ct; lp cp',
  'lm bm bt; am at',
  'lp ap at; lq bq bt',
  'ct cB; cp rp; cq rq',
  'at aB; bt bB; bm rm',
  'at aB; rq bq bB; rp bp bt',
  'ct cB; lp cp; lq cq',
  'lm am; at aB; bt bB',
  'bt bB; lq aq aB; lp ap at',
  'lp rp; lq rq; cq cB',
  'lm rm; am aB; bm bB',
  'lp rp; lq aq aB; rq bq bB',
  'ct cp; lp rp; lq rq',
  'lm rm; am at; bm bt',
  'lq rq; lp ap at; rp bp bt',
  'ct cB; lp rp; lq rq',
  'lm rm; at aB; bt bB',
  'lq aq aB; rq bq bB; lp ap at; rp bp bt',
];
const FIRST_DOUBLE = 0x2550;

/** From each first character on: light and heavy horizontal, then light and heavy vertical lines of so many dashes. */
const DASHES: readonly (readonly [first: number, dashes: 2 | 3 | 4])[] = [
  [0x2504, 3],
  [0x2508, 4],
  [0x254c, 2],
];
const DASH_SPANS = {
  2: [
    [0.1, 0.4],
    [0.6, 0.9],
  ],
  3: [
    [0.0667, 0.2667],
    [0.4, 0.6],
    [0.7333, 0.9333],
  ],
  4: [
    [0.05, 0.2],
    [0.3, 0.45],
    [0.55, 0.7],
    [0.8, 0.95],
  ],
} as const;

/** Rounded corners: where the two arms go, up or down and right or left. */
const ARCS = new Map<number, Point>([
  [0x256d, [1, -1]],
  [0x256e, [-1, -1]],
  [0x256f, [-1, 1]],
  [0x2570, [1, 1]],
]);

type Eighths = readonly [x: number, y: number, width: number, height: number];
const QUARTER = {
  upperLeft: [0, 0, 4, 4],
  upperRight: [4, 0, 4, 4],
  lowerLeft: [0, 4, 4, 4],
  lowerRight: [4, 4, 4, 4],
} as const;
const HALF = { upper: [0, 0, 8, 4], lower: [0, 4, 8, 4], left: [0, 0, 4, 8], right: [4, 0, 4, 8] } as const;
/** Filled parts of the cell in eighths, from its upper left corner. */
const BLOCKS = new Map<number, readonly Eighths[]>([
  [0x2580, [HALF.upper]],
  ...[1, 2, 3, 4, 5, 6, 7, 8].map((k) => [0x2580 + k, [[0, 8 - k, 8, k]]] as const),
  ...[1, 2, 3, 4, 5, 6, 7].map((j) => [0x2588 + j, [[0, 0, 8 - j, 8]]] as const),
  [0x2590, [HALF.right]],
  [0x2594, [[0, 0, 8, 1]]],
  [0x2595, [[7, 0, 1, 8]]],
  [0x2596, [QUARTER.lowerLeft]],
  [0x2597, [QUARTER.lowerRight]],
  [0x2598, [QUARTER.upperLeft]],
  [0x2599, [HALF.left, HALF.lower]],
  [0x259a, [QUARTER.upperLeft, QUARTER.lowerRight]],
  [0x259b, [HALF.left, QUARTER.upperRight]],
  [0x259c, [HALF.upper, HALF.right]],
  [0x259d, [QUARTER.upperRight]],
  [0x259e, [QUARTER.upperRight, QUARTER.lowerLeft]],
  [0x259f, [HALF.right, HALF.lower]],
]);

/** Which cells of a grid of 4 columns and 8 rows are filled. */
const SHADES = new Map<number, (column: number, row: number) => boolean>([
  [0x2591, (column, row) => column % 2 === 0 && row % 2 === 0],
  [0x2592, (column, row) => (column + row) % 2 === 0],
  [0x2593, (column, row) => column % 2 === 0 || row % 2 === 0],
]);

export function boxGlyph(code: number, row: RowGeometry = rowGeometry()): Contour[] {
  const sign = SIGNS.get(code);
  if (sign) return sign;
  const arms = ARMS.get(code);
  if (arms) return lines(arms, row);
  const double = DOUBLE[code - FIRST_DOUBLE];
  if (double) return doubleLines(double, row);
  const dashes = DASHES.find(([first]) => code >= first && code < first + 4);
  if (dashes) return dashedLine(dashes[1], code - dashes[0], row);
  const arc = ARCS.get(code);
  if (arc) return roundedCorner(arc, row);
  const blocks = BLOCKS.get(code);
  if (blocks) return blocks.map((block) => filled(block, row));
  const shade = SHADES.get(code);
  if (shade) return shaded(shade, row);
  return diagonals(code, row);
}

/** Each arm reaches past the centre by half the width of the lines that cross it, so that corners are full. */
function lines(arms: string, { bottom, top, middle }: RowGeometry): Contour[] {
  const [up, right, down, left] = [...arms].map((weight) => [0, LIGHT / 2, HEAVY / 2][Number(weight)]!) as [
    number,
    number,
    number,
    number,
  ];
  const vertical = Math.max(up, down);
  const horizontal = Math.max(right, left);
  const contours: Contour[] = [];
  if (up) contours.push(rect(CENTRE - up, middle - (horizontal || up), CENTRE + up, top));
  if (down) contours.push(rect(CENTRE - down, bottom, CENTRE + down, middle + (horizontal || down)));
  if (right) contours.push(rect(CENTRE - (vertical || right), middle - right, RIGHT, middle + right));
  if (left) contours.push(rect(LEFT, middle - left, CENTRE + (vertical || left), middle + left));
  return contours;
}

function doubleLines(polylines: string, { bottom, top, middle }: RowGeometry): Contour[] {
  const xs: Record<string, number> = { l: LEFT, c: CENTRE, r: RIGHT, a: CENTRE - DOUBLE_GAP, b: CENTRE + DOUBLE_GAP };
  const ys: Record<string, number> = { t: top, m: middle, B: bottom, p: middle + DOUBLE_GAP, q: middle - DOUBLE_GAP };
  const half = LIGHT / 2;
  return polylines.split('; ').flatMap((polyline) => {
    const points = polyline.split(' ').map((point): Point => [xs[point[0]!]!, ys[point[1]!]!]);
    return points.slice(1).map(([x1, y1], at) => {
      const [x0, y0] = points[at]!;
      // Strokes end at the pushed-out edges, not half a width beyond them.
      const [left, right] = [Math.min(x0, x1), Math.max(x0, x1)];
      const [low, high] = [Math.min(y0, y1), Math.max(y0, y1)];
      return rect(
        left === LEFT ? left : left - half,
        low === bottom ? low : low - half,
        right === RIGHT ? right : right + half,
        high === top ? high : high + half,
      );
    });
  });
}

function dashedLine(dashes: 2 | 3 | 4, variant: number, row: RowGeometry): Contour[] {
  const half = (variant % 2 ? HEAVY : LIGHT) / 2;
  const { height, cellTop } = cell(row);
  return DASH_SPANS[dashes].map(([start, end]) =>
    variant < 2
      ? rect(start * ADVANCE, row.middle - half, end * ADVANCE, row.middle + half)
      : rect(CENTRE - half, cellTop - end * height, CENTRE + half, cellTop - start * height),
  );
}

function roundedCorner([across, along]: Point, { bottom, top, middle }: RowGeometry): Contour[] {
  const radius = CENTRE;
  const half = LIGHT / 2;
  const centre = [CENTRE + across * radius, middle + along * radius] as const;
  const start = across > 0 ? Math.PI : 0;
  const turn = (across * along * Math.PI) / 2;
  const steps = Array.from({ length: 17 }, (_, step) => start + (turn * step) / 16);
  const at =
    (distance: number) =>
    (angle: number): Point => [centre[0] + distance * Math.cos(angle), centre[1] + distance * Math.sin(angle)];
  const [x0, x1] = [CENTRE - half, CENTRE + half];
  const [y0, y1] = [middle - half, middle + half];
  return [
    along > 0 ? rect(x0, centre[1] - 2, x1, top) : rect(x0, bottom, x1, centre[1] + 2),
    [...steps.map(at(radius + half)), ...steps.toReversed().map(at(radius - half))],
    across > 0 ? rect(ADVANCE - 2, y0, RIGHT, y1) : rect(LEFT, y0, 2, y1),
  ];
}

function diagonals(code: number, row: RowGeometry): Contour[] {
  const { height, cellTop } = cell(row);
  const rising = slash([0, cellTop - height], [ADVANCE, cellTop]);
  const falling = slash([0, cellTop], [ADVANCE, cellTop - height]);
  return { 0x2571: [rising], 0x2572: [falling], 0x2573: [rising, falling] }[code] ?? [];
}

/** A light stroke between two points, with square ends. */
function slash(from: Point, to: Point): Contour {
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  const scale = LIGHT / 2 / Math.hypot(dx, dy);
  const [nx, ny] = [-dy * scale, dx * scale];
  return [
    [from[0] + nx, from[1] + ny],
    [to[0] + nx, to[1] + ny],
    [to[0] - nx, to[1] - ny],
    [from[0] - nx, from[1] - ny],
  ];
}

function filled([x, y, width, height]: Eighths, row: RowGeometry): Contour {
  const { height: rowHeight, cellTop } = cell(row);
  const column = (eighths: number) => (eighths * ADVANCE) / 8;
  const line = (eighths: number) => cellTop - (eighths * rowHeight) / 8;
  return rect(
    x === 0 ? LEFT : column(x),
    y + height === 8 ? row.bottom : line(y + height),
    x + width === 8 ? RIGHT : column(x + width),
    y === 0 ? row.top : line(y),
  );
}

function shaded(isFilled: (column: number, row: number) => boolean, geometry: RowGeometry): Contour[] {
  const { height, cellTop } = cell(geometry);
  const contours: Contour[] = [];
  for (let column = 0; column < 4; column++) {
    for (let row = 0; row < 8; row++) {
      if (!isFilled(column, row)) continue;
      const x = (column * ADVANCE) / 4;
      contours.push(rect(x, cellTop - ((row + 1) * height) / 8, x + ADVANCE / 4, cellTop - (row * height) / 8));
    }
  }
  return contours;
}

const cell = ({ bottom, top }: RowGeometry) => ({ height: top - bottom - 2 * OVERLAP, cellTop: top - OVERLAP });

/** In whole units and one direction, so that overlapping parts of a glyph fill as one. */
export function clockwise(contour: Contour): Contour {
  const points = contour.map(([x, y]): Point => [Math.floor(x + 0.5), Math.floor(y + 0.5)]);
  const area = points.reduce((sum, [x, y], at) => {
    const [nextX, nextY] = points[(at + 1) % points.length]!;
    return sum + x * nextY - nextX * y;
  }, 0);
  return area > 0 ? points.reverse() : points;
}
