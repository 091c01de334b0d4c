/** What agents' models cost at their makers' published prices: US dollars for a million tokens. */

type Price = { input: number; output: number; cacheRead: number };
const price = (input: number, output: number, cacheRead: number): Price => ({ input, output, cacheRead });

const PRICES = new Map<string, Price>(
  Object.entries({
    'claude-fable-5-2': price(8, 40, 0.2),
    'claude-mythos-5-2': price(8, 40, 0.2),
    'claude-fable-5-1': price(10, 50, 0.25),
    'claude-mythos-5-1': price(10, 50, 0.25),
    'claude-fable-5': price(10, 50, 1),
    'claude-mythos-5': price(10, 50, 1),
    'claude-opus-5-5': price(4, 20, 0.2),
    'claude-opus-5': price(5, 25, 0.5),
    'claude-opus-4-8': price(5, 25, 0.5),
    'claude-opus-4-7': price(5, 25, 0.5),
    'claude-opus-4-6': price(5, 25, 0.5),
    'claude-sonnet-5-5': price(2, 10, 0.1),
    'claude-sonnet-5': price(2, 10, 0.2),
    'claude-sonnet-4-6': price(3, 15, 0.3),
    'claude-haiku-5-5': price(0.1, 0.5, 0.01),
    'claude-haiku-4-5': price(1, 5, 0.1),
  }),
);

/** From this many tokens of prompt on, these models cost more. */
const LONG_PROMPT = 100_000;
const LONG_PROMPT_PRICES = new Map([['claude-haiku-5-5', price(0.5, 2.5, 0.05)]]);

/** In fast mode these cost twice as much. */
const DEARER_WHEN_FAST = new Set([
  'claude-fable-5-2',
  'claude-mythos-5-2',
  'claude-opus-5-5',
  'claude-opus-5',
  'claude-opus-4-8',
]);

export type Tokens = {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  /** Those of the written ones that are kept for an hour, not for five minutes. */
  cacheWriteHour: number;
};

/** Without the tag and the date that may follow it. */
export const normaliseModel = (model: string): string =>
  model
    .trim()
    .replace(/\[[^[\]]*\]$/, '')
    .replace(/-\d{8}$/, '');

/** In US dollars; null for a model whose price nobody here knows. */
export function costOf(model: string, tokens: Tokens, isFast: boolean): number | null {
  const name = normaliseModel(model);
  const { input, output, cacheRead, cacheWrite, cacheWriteHour } = tokens;
  const isLong = input + cacheRead + cacheWrite > LONG_PROMPT;
  const prices = (isLong && LONG_PROMPT_PRICES.get(name)) || PRICES.get(name);
  if (!prices) return null;
  const written = (cacheWrite - cacheWriteHour) * 1.25 + cacheWriteHour * 2;
  const sum = (input + written) * prices.input + output * prices.output + cacheRead * prices.cacheRead;
  return (sum * (isFast && DEARER_WHEN_FAST.has(name) ? 2 : 1)) / 1_000_000;
}
