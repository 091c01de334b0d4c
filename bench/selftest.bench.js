/** How soon the program stands, tests itself and draws a picture. */
import { runSelfTest } from '../scripts/selftest/run.js';
import { report } from './figures.js';

const started = performance.now();
const marks = {};
await runSelfTest({
  write(text) {
    for (const [, stage] of text.matchAll(/^SMOKE: (\w+)$/gm)) marks[stage] ??= performance.now() - started;
  },
});
report('from nothing to the first stage of the self-test', marks.render, 'ms');
report('from nothing to the stage "workspace"', marks.workspace, 'ms');
report('the whole self-test', performance.now() - started, 'ms');
