/**
 * The program proves itself: `npm run selftest`, with areas to test only those (`npm run selftest -- git search`)
 * and with `--window` to watch it. A phone is played; `--devices` takes those of this machine instead, and may start them.
 */
import { execFileSync } from 'node:child_process';
import { parseArgs } from 'node:util';
import { runnerImport } from 'vite';
import { runSelfTest } from './selftest/run.js';

const { values, positionals } = parseArgs({
  options: { window: { type: 'boolean' }, devices: { type: 'boolean' } },
  allowPositionals: true,
});
// The program skips all that is in no area it is given: a mistyped one would pass.
const { module } = await runnerImport('./src/selftest/focus.ts');
const areas = module.AREAS.map(([area]) => area);
const unknown = positionals.filter((word) => !areas.includes(word));
if (unknown.length > 0) {
  console.error(`The self-test has no area "${unknown.join('", "')}", but ${areas.join(', ')}.`);
  process.exit(1);
}
execFileSync(process.execPath, ['scripts/build.js'], { stdio: 'inherit' });
process.exitCode = await runSelfTest({
  focus: positionals.join(','),
  window: values.window,
  phone: !values.devices,
  env: values.devices ? { TARVIK_SMOKE_DEVICES: '1' } : {},
});
