import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { LimitsReader } from './limits.ts';

test('the newest conversation that tells limits is believed', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tarvik-limits-'));
  const folder = join(home, 'sessions/2026/06/15');
  mkdirSync(folder, { recursive: true });
  const line = (limits: object) =>
    `${JSON.stringify({ timestamp: '2026-06-15T10:00:00Z', payload: { type: 'token_count', rate_limits: limits } })}\n`;
  const write = (name: string, text: string, age: number) => {
    writeFileSync(join(folder, name), text);
    utimesSync(join(folder, name), 1_000 - age, 1_000 - age);
  };
  const weekly = { used_percent: 104, window_minutes: 10_080, resets_at: 1_700_000_000 };
  write('old.jsonl', line({ primary: { used_percent: 1 } }), 9);
  write(
    'full.jsonl',
    line({ primary: weekly, secondary: { used_percent: -3, window_minutes: 300, resets_at: 0 }, plan_type: 'plus' }),
    5,
  );
  write('new.jsonl', '{"payload":{"type":"token_count"}}\n', 1);
  expect(await new LimitsReader().read(new Date(2026, 5, 16), home)).toEqual({
    agent: 'codex',
    plan: 'plus',
    at: Date.parse('2026-06-15T10:00:00Z'),
    windows: [
      { usedPercent: 0, minutes: 300, resetsAt: null },
      { usedPercent: 100, minutes: 10_080, resetsAt: 1_700_000_000_000 },
    ],
  });
});
