import { expect, test } from 'vitest';
import { placeAtPointer, placeByAnchor } from './placement.ts';

const room = { width: 1000, height: 600 };

test.each([
  ['opens right and below', 100, 100, { width: 200, height: 300 }, { left: 100, top: 100 }],
  ['turns left at the right edge', 990, 100, { width: 200, height: 300 }, { left: 790, top: 100 }],
  ['turns up at the lower edge', 100, 500, { width: 200, height: 300 }, { left: 100, top: 200 }],
  ['stays inside when neither side has room', 100, 200, { width: 950, height: 590 }, { left: 4, top: 4 }],
])('a menu at the pointer %s', (_, x, y, menu, place) => {
  expect(placeAtPointer(x, y, menu, room)).toEqual(place);
});

test('a popup keeps to its control, changes sides for room and never leaves the window', () => {
  const high = { left: 900, right: 980, top: 10, bottom: 38 };
  expect(placeByAnchor(high, { width: 200, height: 100 }, room)).toMatchObject({ left: 792, top: 44 });
  expect(placeByAnchor(high, { width: 60, height: 100 }, room, 'end')).toMatchObject({ left: 920, top: 44 });
  const low = { left: 20, right: 100, top: 500, bottom: 528 };
  expect(placeByAnchor(low, { width: 200, height: 100 }, room)).toMatchObject({ left: 20, top: 394 });
  expect(placeByAnchor(low, { width: 200, height: 900 }, room)).toMatchObject({ top: 8, height: 486 });
});
