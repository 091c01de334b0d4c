/**
 * Signs that coding agents draw and that hardly any text font has: without these they are pictures of another size, or
 * empty boxes. They stand on the row like letters.
 */
import type { Contour } from './box-glyphs.ts';

const MIDDLE = 360;
const bar = (x0: number, y0: number, x1: number, y1: number): Contour => [
  [x0, y0],
  [x0, y1],
  [x1, y1],
  [x1, y0],
];
const disc: Contour = Array.from({ length: 24 }, (_, at) => {
  const angle = (at / 24) * 2 * Math.PI;
  return [300 + 220 * Math.cos(angle), MIDDLE + 220 * Math.sin(angle)];
});

/** By character. */
export const SIGNS: ReadonlyMap<number, Contour[]> = new Map([
  // ⎿ leads from a line to what came of it.
  [0x23bf, [bar(220, MIDDLE - 35, 290, 960), bar(220, MIDDLE - 35, 560, MIDDLE + 35)]],
  // ⏴ ⏵ ⏶ ⏷ ⏸ ⏹ ⏺
  [
    0x23f4,
    [
      [
        [490, MIDDLE - 250],
        [490, MIDDLE + 250],
        [90, MIDDLE],
      ],
    ],
  ],
  [
    0x23f5,
    [
      [
        [110, MIDDLE - 250],
        [110, MIDDLE + 250],
        [510, MIDDLE],
      ],
    ],
  ],
  [
    0x23f6,
    [
      [
        [50, MIDDLE - 200],
        [300, MIDDLE + 200],
        [550, MIDDLE - 200],
      ],
    ],
  ],
  [
    0x23f7,
    [
      [
        [50, MIDDLE + 200],
        [300, MIDDLE - 200],
        [550, MIDDLE + 200],
      ],
    ],
  ],
  [0x23f8, [bar(130, MIDDLE - 250, 245, MIDDLE + 250), bar(355, MIDDLE - 250, 470, MIDDLE + 250)]],
  [0x23f9, [bar(100, MIDDLE - 200, 500, MIDDLE + 200)]],
  [0x23fa, [disc]],
  // ❯ stands before what is typed.
  [
    0x276f,
    [
      [
        [150, MIDDLE + 260],
        [260, MIDDLE + 260],
        [450, MIDDLE],
        [260, MIDDLE - 260],
        [150, MIDDLE - 260],
        [340, MIDDLE],
      ],
    ],
  ],
]);
