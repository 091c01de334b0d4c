import { expect, test } from 'vitest';
import { type GraphRow, laneColor, layoutGraph, stripWidth } from './graph-layout.ts';

/** "child:parent,parent", newest first. */
const commits = (text: string) =>
  text.split(' ').map((word) => {
    const [hash, parents] = word.split(':') as [string, string?];
    return { hash, parents: parents ? parents.split(',') : [] };
  });

const SIGNS = { through: '|', in: '>', out: '<' };

/** "column/colour width lines", each line as "from sign to/colour". */
const told = ({ column, color, width, lines }: GraphRow) =>
  [
    `${column}/${color} w${width}`,
    ...lines.map((line) => `${line.from}${SIGNS[line.kind]}${line.to}/${line.color}`),
  ].join(' ');

test.each<[string, string, string[]]>([
  ['a straight history', 'c:b b:a a', ['0/0 w1 0<0/0', '0/0 w1 0>0/0 0<0/0', '0/0 w1 0>0/0']],
  ['an unrelated one takes the column that a root left', 'b a', ['0/0 w1', '0/1 w1']],
  [
    'a merge opens a lane for its second parent',
    'm:a,b b:r a:r r',
    ['0/0 w2 0<0/0 0<1/1', '1/1 w2 0|0/0 1>1/1 1<1/1', '0/0 w2 0>0/0 1|1/1 0<0/0', '0/0 w2 0>0/0 1>0/1'],
  ],
  ['two tips meet at their ancestor', 'b:r a:r r', ['0/0 w1 0<0/0', '1/1 w2 0|0/0 1<1/1', '0/0 w2 0>0/0 1>0/1']],
  [
    'a merge joins the lane that waits for its parent already, in that colour',
    'x:p m:a,p a:r p:r r',
    [
      '0/0 w1 0<0/0',
      '1/1 w2 0|0/0 1<1/1 1<0/0',
      '1/1 w2 0|0/0 1>1/1 1<1/1',
      '0/0 w2 0>0/0 1|1/1 0<0/0',
      '0/0 w2 0>0/0 1>0/1',
    ],
  ],
  [
    'a gap in the middle is taken before the graph grows',
    'a:r b:s c:r s d:r r',
    [
      '0/0 w1 0<0/0',
      '1/1 w2 0|0/0 1<1/1',
      '2/2 w3 0|0/0 1|1/1 2<2/2',
      '1/1 w3 0|0/0 1>1/1 2|2/2',
      '1/3 w3 0|0/0 2|2/2 1<1/3',
      '0/0 w3 0>0/0 1>0/3 2>0/2',
    ],
  ],
])('%s', (_, history, rows) => {
  expect(layoutGraph(commits(history)).map(told)).toEqual(rows);
});

test('all strips are as wide as the widest row, up to a limit, and colours come round again', () => {
  const tips = (count: number) => Array.from({ length: count }, (_, at) => ({ hash: `${at}`, parents: ['root'] }));
  expect([[], tips(3), tips(20)].map((list) => stripWidth(layoutGraph(list)))).toEqual([12, 36, 192]);
  expect(laneColor(10)).toBe(laneColor(0));
});
