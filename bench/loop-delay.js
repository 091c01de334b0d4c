/** Loaded into a program before its own script: tells how late its event loop was since it was last asked. */
import { writeFileSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';

const RESOLUTION = 1;
const delays = monitorEventLoopDelay({ resolution: RESOLUTION });
delays.enable();

process.on('SIGUSR2', () => {
  writeFileSync(
    `/tmp/tarvik-loop-${process.pid}.json`,
    JSON.stringify({ p99: delays.percentile(99) / 1e6 - RESOLUTION, max: delays.max / 1e6 - RESOLUTION }),
  );
  delays.reset();
});
