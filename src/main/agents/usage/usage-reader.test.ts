import { appendFileSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { UsageSummary } from '../../../shared/agent-usage.ts';
import { costOf } from './prices.ts';
import { UsageReader } from './usage-reader.ts';

const M = 1_000_000;
const NOON = new Date(2026, 5, 15, 12).getTime();
const DAY = 86_400_000;

test.each([
  ['claude-opus-4-6', { input: M, output: M }, false, 30],
  ['claude-opus-4-6', { input: M, output: M }, true, 30],
  ['claude-opus-4-8-20260101[1m]', { input: M, output: M }, true, 60],
  ['claude-opus-5', { cacheWrite: M, cacheWriteHour: 0.4 * M }, false, 7.75],
  ['claude-haiku-5-5', { input: 100_000 }, false, 0.01],
  ['claude-haiku-5-5', { input: 100_001 }, false, 0.05],
  ['gpt-5', { input: M }, false, null],
  ['constructor', { input: M }, false, null],
])('%s with %o, fast %s, costs %s', (model, tokens, fast, cost) => {
  const none = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, cacheWriteHour: 0 };
  const found = costOf(model, { ...none, ...tokens }, fast);
  if (cost === null) expect(found).toBeNull();
  else expect(found).toBeCloseTo(cost, 4);
});

function agents() {
  const home = mkdtempSync(join(tmpdir(), 'tarvik-usage-'));
  const reader = new UsageReader({ claude: join(home, 'claude'), codex: join(home, 'codex') });
  const write = (file: string, text: string) => {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    appendFileSync(join(home, file), text);
    utimesSync(join(home, file), NOON / 1_000, NOON / 1_000);
  };
  const read = (now = NOON) => shown(reader.read(now));
  return { home, write, read };
}

const shown = ({ periods }: UsageSummary) =>
  periods.map(({ totals }) => totals.input + totals.output + totals.cacheRead + totals.cacheWrite);

const answer = (id: string, output: number, at = NOON) =>
  `${JSON.stringify({
    type: 'assistant',
    timestamp: new Date(at).toISOString(),
    requestId: 'r',
    message: { id, model: 'claude-opus-5', usage: { input_tokens: 1, output_tokens: output } },
  })}\n`;

test('each answer counts once, whole, and on its own day', () => {
  const { home, write, read } = agents();
  const own = 'claude/projects/-shop/one.jsonl';
  const copy = 'claude/projects/-shop/one/subagents/two.jsonl';
  write(own, answer('a', 9) + answer('a', 99) + answer('b', 9, NOON - 8 * DAY) + answer('c', 9, NOON - DAY));
  write(copy, answer('a', 99));
  expect(read()).toEqual([100, 110, 120]);
  // What is being written counts once it is whole.
  const next = answer('d', 999);
  write(copy, next.slice(0, 50));
  expect(read()).toEqual([100, 110, 120]);
  write(copy, next.slice(50));
  expect(read()).toEqual([1_100, 1_110, 1_120]);
  rmSync(join(home, own));
  expect(read()).toEqual([1_100, 1_100, 1_100]);
  expect(read(NOON + DAY)).toEqual([0, 1_100, 1_100]);
  writeFileSync(join(home, copy), '');
  expect(read()).toEqual([0, 0, 0]);
});

test('Codex repeats itself, and says its model once', () => {
  const { write, read } = agents();
  const line = (type: string, payload: object) =>
    `${JSON.stringify({ type, timestamp: new Date(NOON).toISOString(), payload })}\n`;
  const count = (total: number) =>
    line('event_msg', {
      type: 'token_count',
      info: {
        total_token_usage: { total_tokens: total },
        last_token_usage: { input_tokens: 100, cached_input_tokens: 90, output_tokens: 5 },
      },
    });
  write('codex/sessions/2026/06/15/a.jsonl', line('turn_context', { model: 'gpt-6' }) + count(105) + count(105));
  expect(read()).toEqual([105, 105, 105]);
  write('codex/sessions/2026/06/15/a.jsonl', count(210));
  expect(read()).toEqual([210, 210, 210]);
});

test('a line with pictures is longer than any other, and is passed over', () => {
  const { write, read } = agents();
  write('claude/projects/-shop/one.jsonl', `{"type":"user","message":"${'x'.repeat(5 * M)}"}\n${answer('a', 9)}`);
  expect(read()).toEqual([10, 10, 10]);
});
