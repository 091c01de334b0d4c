import { expect, test } from 'vitest';
import { makeGroup, makeSplit } from './layout-tree.ts';
import { measureSeam, placePanes, type Piece } from './pane-layout.ts';

/** The pieces of an area of 1005 x 605 pixels, as left, top, width and height. */
function draw(pieces: Piece[]) {
  const length = ({ share, px }: { share: number; px: number }, area: number) => Math.round(share * area + px);
  return pieces.map(({ key, box }) => [
    key,
    length(box.x, 1005),
    length(box.y, 605),
    length(box.width, 1005),
    length(box.height, 605),
  ]);
}

const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => makeGroup([], null, id)) as [any, any, any, any];

test('panes share what the gutters leave, at any depth', () => {
  const tree = makeSplit(
    'row',
    [a, makeSplit('column', [b, makeSplit('row', [c, d], [1, 1], 's3')], [1, 2], 's2')],
    [1, 1],
    's1',
  );
  expect(draw(placePanes(tree))).toEqual([
    ['a', 0, 0, 500, 605],
    ['s1:0', 500, 0, 5, 605],
    ['b', 505, 0, 500, 200],
    ['s2:0', 505, 200, 500, 5],
    ['c', 505, 205, 248, 400],
    ['s3:0', 753, 205, 5, 400],
    ['d', 758, 205, 248, 400],
  ]);
});

test('a seam moves between the least sizes of its two neighbours', () => {
  const seams = placePanes(makeSplit('row', [a, b, c], [2, 1, 1], 's')).filter((piece) => !piece.group);
  const [first, second] = seams.map((seam) => measureSeam(seam as any, 1010, 140));
  expect(first).toMatchObject({ size: 500, max: 610 });
  expect(second).toMatchObject({ size: 250, max: 360 });
  expect(first!.toShare(600)).toBeCloseTo(0.6);
  const unmeasured = measureSeam(seams[0] as any, 0, 140);
  expect([unmeasured.max, unmeasured.toShare(140)]).toEqual([140, 0.5]);
});
