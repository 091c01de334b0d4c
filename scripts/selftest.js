/**
 * The program proves itself: `npm run selftest`, with areas to test only those (`npm run selftest -- git search`)
 * and with `--window` to watch it. A phone is played; `--devices` takes those of this machine instead, and may start them.
 */
import { execFileSync } from 'node:child_process';
import { parseArgs } from 'node:util';
import { runSelfTest } from './selftest/run.js';

const { values, positionals } = parseArgs({
  options: { window: { type: 'boolean' }, devices: { type: 'boolean' } },
  allowPositionals: true,
});
execFileSync(process.execPath, ['scripts/build.js'], { stdio: 'inherit' });
process.exitCode = await runSelfTest({
  focus: positionals.join(','),
  window: values.window,
  phone: !values.devices,
  env: values.devices ? { TARVIK_SMOKE_DEVICES: '1' } : {},
});
