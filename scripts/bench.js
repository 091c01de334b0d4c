/** Builds what is stale and runs the benchmarks: those named, or every file of bench/. */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { standAlone } from './own-ground.js';

const run = (...args) => spawnSync(process.execPath, args, { stdio: 'inherit' }).status ?? 1;

standAlone(process.env);
const all = readdirSync('bench').filter((file) => file.endsWith('.bench.js'));
const names = process.argv.slice(2);
const chosen = names.length > 0 ? names.map((name) => `${name}.bench.js`) : all;
const unknown = chosen.filter((file) => !existsSync(`bench/${file}`));
if (unknown.length > 0) {
  console.error(`There is no ${unknown.join(', ')}. Known: ${all.map((file) => file.split('.')[0]).join(', ')}`);
  process.exit(1);
}
process.exitCode = run('scripts/build.js');
for (const file of process.exitCode ? [] : chosen) process.exitCode = run(`bench/${file}`) || process.exitCode;
