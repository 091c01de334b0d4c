/** How long a look at the build processes takes among many others. */
import { spawn } from 'node:child_process';
import { createRequire } from 'node:module';
import { percentile, report, timed } from './figures.js';

const { core } = createRequire(import.meta.url)('../resources/native/index.cjs');
const others = Array.from({ length: 400 }, () => spawn('sleep', ['600'], { stdio: 'ignore' }));
process.on('exit', () => others.forEach((other) => other.kill()));
const times = [];
for (let look = 0; look < 50; look++) times.push(await timed(() => core.buildJvms()));
report('build processes among 400 others, 95th percentile', percentile(times, 0.95), 'ms');
process.exit();
