/** How long it takes to say what this machine lacks for a project with 200 modules, and whether that holds up the program. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { report, timed } from './figures.js';

const { core } = createRequire(import.meta.url)('../resources/native/index.cjs');
const root = mkdtempSync(join(tmpdir(), 'tarvik-setup-'));
process.on('exit', () => rmSync(root, { recursive: true, force: true }));
const modules = Array.from({ length: 200 }, (_, at) => `feature${at}`);
writeFileSync(join(root, 'settings.gradle.kts'), modules.map((name) => `include(":${name}")`).join('\n'));
for (const [at, name] of modules.entries()) {
  mkdirSync(join(root, name));
  const body = `    // ${'words '.repeat(500)}\n`;
  const script = `plugins { id("com.android.library") }\nandroid {\n${body}    compileSdk = ${30 + (at % 6)}\n}\n`;
  writeFileSync(join(root, name, 'build.gradle.kts'), script);
}
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
const took = await timed(() => Promise.all([core.androidSetup(root), core.appleSetup(root), core.flutterSetup(root)]));
report('set-up of a project with 200 modules', took, 'ms');
report('  longest hold of the main loop meanwhile', delay.max / 1e6, 'ms');
process.exit();
