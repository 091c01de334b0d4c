/** What Tarvik adds to a run whose tools answer at once, beside the same tools called one after another. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { percentile, report, timed } from './figures.js';
import { loadedAll, openProgram } from './program.js';

const RUNS = 7;
const folder = mkdtempSync(join(tmpdir(), 'tarvik-run-'));
const write = (path, text) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), text, { mode: 0o755 });
};
const calls = join(folder, 'calls');
write('calls', '');
write(
  'sdk/platform-tools/adb',
  `#!/bin/sh
echo "$*" >> '${calls}'
case "$*" in
  'devices -l') printf 'List of devices attached\\nR5 device product:x model:Phone device:x transport_id:1\\n' ;;
  *sys.boot_completed) echo 1 ;;
  *abilist) echo arm64-v8a ;;
  *pidof*) echo 100 ;;
  *resolve-activity*) echo dev.harbor/.Main ;;
  *'logcat -d'*) ;;
  *logcat*) exec sleep 600 ;;
esac
`,
);
write('app/settings.gradle', "include ':app'");
write('app/app/build.gradle', "plugins { id 'com.android.application' }\nandroid { namespace 'dev.harbor' }");
write('app/gradlew', '#!/bin/sh\necho built\n');
write('app/app/build/outputs/apk/debug/app.apk', '');
const elements = [{ type: 'SINGLE', filters: [], outputFile: 'app.apk' }];
write(
  'app/app/build/outputs/apk/debug/output-metadata.json',
  JSON.stringify({ applicationId: 'dev.harbor', variantName: 'debug', elements }),
);

process.env.ANDROID_HOME = join(folder, 'sdk');
const { page, end } = await openProgram({ folder: join(folder, 'app') });
const group = page.locator('.run-group');
const run = group.getByRole('button', { name: 'Run debug on Phone' });
await run.waitFor();
await loadedAll(page);

const headlines = [];
const launches = [];
for (let at = 0; at < RUNS; at += 1) {
  // What the run before led to is over.
  await sleep(1_500);
  writeFileSync(calls, '');
  const [headline, launched] = await run.evaluate(async (button) => {
    const rows = () => document.querySelector('.log .console .xterm-rows')?.textContent ?? '';
    const shown = async (text) => {
      while (!rows().includes(text) || rows().includes('[stopped]')) await new Promise(requestAnimationFrame);
      return performance.now() - started;
    };
    const started = performance.now();
    button.click();
    return [await shown('Run app'), await shown('process 100')];
  });
  headlines.push(headline);
  launches.push(launched);
  if (at < RUNS - 1) {
    await group.getByRole('button', { name: 'Stop' }).click();
    await page.waitForFunction(() => document.querySelector('.log .xterm-rows')?.textContent.includes('[stopped]'));
  }
}

const made = readFileSync(calls, 'utf8').trim().split('\n');
const plain = await timed(() => {
  const adb = join(folder, 'sdk/platform-tools/adb');
  for (const line of made) if (!line.includes('logcat --pid')) execFileSync(adb, line.split(' '));
  execFileSync(join(folder, 'app/gradlew'));
});
report('from the click to the headline in the log', percentile(headlines, 0.5), 'ms');
report('from the click to the log of the app', percentile(launches, 0.5), 'ms', {
  tool: 'the tools alone',
  value: plain,
});

writeFileSync(calls, '');
await sleep(9_000);
const asked = readFileSync(calls, 'utf8')
  .split('\n')
  .filter((line) => line.includes('pidof')).length;
report('questions to the device while the log is idle', asked / 9, 'a second');
await end();
rmSync(folder, { recursive: true, force: true });
