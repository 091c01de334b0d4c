import { expect, test } from 'vitest';
import {
  formatCost,
  formatShare,
  formatTokens,
  formatUntil,
  modelLabel,
  windowLabel,
  windowTitle,
} from './usage-words.ts';

const MINUTE = 60_000;

test('figures are as short as they can be read', () => {
  expect([0, 0.004, 0.005, 1.25, 9999.99, 12_345.6].map(formatCost)).toEqual([
    '$0.00',
    '<$0.01',
    '$0.01',
    '$1.25',
    '$9999.99',
    '$12,346',
  ]);
  expect([999, 1_000, 1_500, 12_400, 2_500_000, 3e9].map(formatTokens)).toEqual([
    '999',
    '1K',
    '1.5K',
    '12K',
    '2.5M',
    '3B',
  ]);
  expect([0, 59.5, 60, 61, 25 * 60, 48 * 60 + 5].map((minutes) => formatUntil(minutes * MINUTE, 0))).toEqual([
    'now',
    '1h',
    '1h',
    '1h 1m',
    '1d 1h',
    '2d',
  ]);
  expect([formatShare(0.425, 'used'), formatShare(1.2, 'used'), formatShare(-0.1, 'left')]).toEqual([
    '43%',
    '100%',
    '100% left',
  ]);
  expect(['claude-sonnet-4-6', 'claude-opus-5', 'claude-opus-4-6-20260101', 'gpt-5.5'].map(modelLabel)).toEqual([
    'Sonnet 4.6',
    'Opus 5',
    'claude-opus-4-6-20260101',
    'gpt-5.5',
  ]);
  expect([300, 10_080, 2_880, 45, null].map((minutes) => windowLabel(minutes, true))).toEqual([
    '5h',
    'wk',
    '2d',
    '45m',
    'limit',
  ]);
  expect(
    windowTitle({ usedPercent: 18, minutes: 300, resetsAt: 160 * MINUTE }, { plan: 'plus_team', at: 0 }, 5 * MINUTE),
  ).toBe('Resets in 2h 35m. Plus Team plan. Updated 5m ago.');
});
