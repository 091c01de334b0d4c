import { expect, test } from 'vitest';
import { dumpPackage, layoutTree, uiautomatorTree } from './view-tree.ts';

const node = (attributes: string, inside = '') => `<node ${attributes}>${inside}</node>`;

test('views with nothing to say cost no line; the others say what they are, in the pixels of the device', () => {
  const button =
    '<node package="app" class="android.widget.Button" resource-id="app:id/go" text="Say &quot;hi&quot; &amp;lt;" clickable="true" enabled="false" bounds="[0,0][9,9]" />';
  const dump = `<?xml version='1.0'?><hierarchy rotation="0">${node('class="a.FrameLayout" bounds="[0,0][99,99]"', node('class="a.LinearLayout" bounds="[0,0][9,99]"', button + node('resource-id="android:id/title" checkable="true" content-desc="&#x41;&#66;&nbsp;"')))}</hierarchy>`;
  expect(uiautomatorTree(dump)).toBe(
    [
      'LinearLayout [0,0][9,99]',
      '  Button #go "Say \\"hi\\" &lt;" [clickable, disabled] [0,0][9,9]',
      '  View #android:id/title desc="AB&nbsp;" [unchecked]',
    ].join('\n'),
  );
  expect(dumpPackage(dump)).toBe('app');
  const long = uiautomatorTree(`<hierarchy>${node(`text="${'x'.repeat(250)}"`).repeat(450)}`)!.split('\n');
  expect(long).toHaveLength(401);
  expect([long[0], long[400]]).toEqual([`View "${'x'.repeat(200)}..."`, '(50 more lines cut)']);
  expect(uiautomatorTree('ERROR: could not get idle state.')).toBeNull();
});

test('a flat list of views', () => {
  const list = [
    {
      'resource-id': 'app:id/a',
      text: 'A',
      interactions: ['clickable', 'focusable'],
      'off-screen': true,
      bounds: '[1,2][3,4]',
    },
    { center: '[5,6]' },
    { interactions: ['focusable'] },
    'noise',
  ];
  expect(layoutTree(JSON.stringify(list))).toBe('#app:id/a "A" [clickable, off-screen] [1,2][3,4]\ncenter [5,6]');
  expect([layoutTree('{}'), layoutTree('[')]).toEqual([null, null]);
});
