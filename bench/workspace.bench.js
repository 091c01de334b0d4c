/** How soon a large Gradle project is known, beside a bare reading of the same build scripts. */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { report, timed } from './figures.js';
import { openProgram } from './program.js';

const MODULES = 300;
const folder = mkdtempSync(join(tmpdir(), 'tarvik-gradle-'));
const write = (path, text) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text);
};
const names = Array.from({ length: MODULES }, (_, at) => `:feature:part${at}`);
write('settings.gradle.kts', [':app', ...names].map((name) => `include("${name}")`).join('\n'));
write('app/build.gradle.kts', 'plugins { id("com.android.application") }\nandroid { namespace = "dev.harbor" }\n');
for (const name of names) {
  const place = name.slice(1).replaceAll(':', '/');
  write(
    `${place}/build.gradle.kts`,
    `plugins { id("com.android.library") }\nandroid { }\n${'// a comment\n'.repeat(100)}`,
  );
  for (const file of ['A', 'B', 'C']) write(`${place}/src/main/kotlin/dev/${file}.kt`, 'class X\n');
}

const readAll = () =>
  timed(() => {
    for (const name of readdirSync(join(folder, 'feature'))) {
      readFileSync(join(folder, 'feature', name, 'build.gradle.kts'), 'utf8');
    }
  });

const { page, end } = await openProgram();
const plain = { tool: 'reading the scripts', value: await readAll() };
const [opened, known, count] = await page.evaluate(async (folder) => {
  const started = performance.now();
  await tarvik.openFolder(folder);
  const opened = performance.now();
  const variants = await tarvik.getVariants();
  return [opened - started, performance.now() - opened, variants.length];
}, folder);
report(`a project of ${MODULES} modules opens`, opened, 'ms', plain);
report(`its ${count} variants are known`, known, 'ms', plain);
rmSync(folder, { recursive: true });
await end();
