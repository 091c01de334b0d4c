import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AwakeShells } from './awake-shells.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the machine is awake exactly while a watched agent works', async () => {
  const held: boolean[] = [];
  const answers: (boolean | Error | Promise<boolean>)[] = [];
  const asked: (readonly string[])[] = [];
  const shells = new AwakeShells(
    async (ids) => {
      asked.push(ids);
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    { hold: (on) => held.push(on) },
  );
  shells.set(['a', 'a', '', 'x'.repeat(100), 7, ...Array.from({ length: 600 }, (_, at) => `t${at}`)]);
  expect(shells.watched).toHaveLength(500);
  shells.set(['a']);
  answers.push(true, new Error('the host is gone'), true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([held.splice(0), asked.splice(0)]).toEqual([
    [true, false, true],
    [['a'], ['a'], ['a']],
  ]);

  // An answer that comes after the end changes nothing.
  let answer = (_: boolean) => {};
  answers.push(new Promise((resolve) => (answer = resolve)));
  await vi.advanceTimersByTimeAsync(40_000);
  expect(asked.splice(0)).toHaveLength(1);
  shells.set('nothing');
  answer(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([held, asked]).toEqual([[false], []]);
});
