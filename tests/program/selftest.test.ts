import { expect, test } from 'vitest';
import { runSelfTest } from '../../scripts/selftest/run.js';
import { isRunning } from '../../src/core/tasks/is-running.ts';
import { descendantsOf, type Process } from './processes.ts';

test('without a folder to work on only the page itself is tested', async () => {
  let printed = '';
  // A project to choose from, for else the welcome screen says almost nothing.
  const env = { TARVIK_SHOT_FOLDER: import.meta.dirname };
  const code = await runSelfTest({ focus: 'none', folder: false, env, write: (text) => (printed += text) });
  const [lines, report] = printed.split(/^(?=\{)/m);
  expect(lines!.replace(/.*\(skipped, not in focus\)\n/g, '')).toBe(
    'SMOKE: render\nSMOKE: focused on none; other stages were skipped\nSMOKE PASS\n',
  );
  expect(JSON.parse(report!)).toMatchObject({ mounted: true, uiFont: 'Inter' });
  expect(code).toBe(0);
});

test('a page whose process is killed ends the test, and nothing is left running', async () => {
  let printed = '';
  let program = 0;
  let started: Process[] = [];
  const code = await runSelfTest({
    started: ({ pid }) => (program = pid!),
    write: (text) => {
      printed += text;
      if (!text.includes('SMOKE: workspace')) return;
      started = descendantsOf(program);
      for (const { pid, command } of started) if (command.includes('--type=renderer')) process.kill(pid, 'SIGKILL');
    },
  });
  expect(printed).toBe('SMOKE: render\nSMOKE: workspace\nSMOKE FAIL: renderer gone (crashed)\n');
  expect(code).toBe(1);
  await expect.poll(() => started.filter(({ pid }) => isRunning(pid))).toEqual([]);
});

// Its waits are as long as a person's patience, whatever else keeps the machine busy: hence another try.
test('the program passes its own test', { retry: 2, timeout: 900_000 }, async () => {
  let printed = '';
  const code = await runSelfTest({ write: (text) => (printed += text) });
  // What it complains of, not the whole report.
  expect(/SMOKE FAIL.*?(?=\n\{|$)/s.exec(printed)?.[0]).toBeUndefined();
  expect(code).toBe(0);
});
