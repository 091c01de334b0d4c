import { expect, test } from 'vitest';
import { FROM_NOW, ShownLog } from './shown-log.ts';

const line = (time: string, text: string) => `01-02 03:04:${time}  7  7 E App: ${text}\n`;

test('a reader that goes on shows each line of a crash once, and those that had no time to come', () => {
  const log = new ShownLog('7');
  const first = log.goOn([]);
  const crash = ['a', 'a', 'b', 'c'].map((text) => line('05.100', text));
  const heading = '--------- beginning of main\n';
  expect(first.from).toEqual([]);
  // It ends in the middle of a line, and two threads come in the wrong order.
  const late = line('05.099', 'late');
  expect(first.pick(heading + line('05.098', 'x') + crash[0])).toBe(line('05.098', 'x') + crash[0]);
  expect(first.pick(crash[1]! + late + crash[2]!.slice(0, 9))).toBe(crash[1]! + late);
  const next = log.goOn([]);
  expect(next.from).toEqual(['-T', '01-02 03:04:05.100']);
  expect(next.pick(heading + crash[0] + crash[1] + late + crash[2] + crash[3])).toBe(crash[2]! + crash[3]);
  // What is only like it is another one.
  expect(next.pick(line('06.000', 'a'))).toBe(line('06.000', 'a'));
  expect(log.goOn([]).from).toEqual(['-T', '01-02 03:04:06.000']);
});

test('with nothing to begin with, all that comes is new; after a gap only what was shown is not', () => {
  const log = new ShownLog('7');
  expect([log.goOn(FROM_NOW).from, log.goOn(FROM_NOW).from]).toEqual([FROM_NOW, []]);
  log.goOn([]).pick(line('05.100', 'seen'));
  log.leaveGap();
  const { from, pick } = log.goOn(FROM_NOW);
  expect([from, pick(line('05.100', 'seen'))]).toEqual([FROM_NOW, '']);
  expect(log.goOn(FROM_NOW).from).toEqual(['-T', '01-02 03:04:05.100']);
});
