import { expect, test } from 'vitest';
import { fitFrame } from './frame-sizes.ts';

const chosen = { leftWidth: 900, rightWidth: 600, deviceWidth: null, panelHeight: null };
const both = { left: true, right: true, devices: 0 };

test.each([
  ['two docks share what the panes leave', { width: 1000, height: 800 }, both, { left: 340, right: 340, device: 220 }],
  ['all make room for the panes', { width: 1000, height: 800 }, { ...both, devices: 1 }, { left: 230, right: 230 }],
  ['devices are as wide side by side as alone', { width: 2800, height: 800 }, { ...both, devices: 2 }, { device: 720 }],
  ['one dock may take it all', { width: 1000, height: 500 }, { ...both, right: false }, { left: 680, panel: 250 }],
  ['a narrow window keeps docks usable', { width: 400, height: 800 }, both, { left: 180, right: 180 }],
  ['a low panel is half the canvas', { width: 1000, height: 200 }, both, { panel: 100 }],
])('%s', (_, canvas, docked, expected) => {
  const fitted = Object.entries(fitFrame(canvas, docked, chosen)).map(([name, { size }]) => [name, size]);
  expect(Object.fromEntries(fitted)).toMatchObject(expected);
});

test('a seam stops where the panes need their room', () => {
  const { left, panel } = fitFrame({ width: 1000, height: 500 }, both, { ...chosen, leftWidth: 252, panelHeight: 900 });
  expect([left.size, left.max, panel.size, panel.max]).toEqual([252, 340, 360, 360]);
});
