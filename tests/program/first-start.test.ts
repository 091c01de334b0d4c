import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';

/** As on Ubuntu, where "chromium" is a name that a game mentions; one more package cannot be had at all. */
const APT_CACHE = `case "$*" in
  'madison chromium') ;;
  'show chromium') echo "N: Can't select versions from package 'chromium' as it is purely virtual" >&2 ;;
esac`;
const APT_GET = `echo "$*" >>"$LOG"
[[ "$*" == *install* ]] || { echo "\${REACHED:-Hit}:1 http://packages.test stable InRelease"; exit 0; }
declare -A brings=([npm]=npm [git]=git [procps]=ps [xclip]=xclip [wmctrl]=wmctrl [chromium-browser]=chromium-browser)
for word; do [[ $word != [a-z]* || $word == install || -n \${brings[$word]:-} ]] || exit 100; done
for word; do [ -z "\${brings[$word]:-}" ] || { echo >"$BIN/\${brings[$word]}"; chmod +x "$BIN/\${brings[$word]}"; }; done`;

test('what is missing is installed, whatever cannot be, and is asked for once', () => {
  const root = mkdtempSync(join(tmpdir(), 'first-start-'));
  const bin = join(root, 'bin');
  for (const folder of ['bin', 'scripts', 'node_modules']) mkdirSync(join(root, folder));
  copyFileSync(resolve(import.meta.dirname, '../../scripts/prepare.sh'), join(root, 'scripts/prepare.sh'));
  for (const file of ['package-lock.json', 'node_modules/.installed']) writeFileSync(join(root, file), '{}');
  const play = (name: string, script: string) => {
    writeFileSync(join(bin, name), `#!/bin/bash\n${script}\n`);
    chmodSync(join(bin, name), 0o755);
  };
  play('apt-get', APT_GET);
  play('apt-cache', APT_CACHE);
  play('sudo', 'exec "$@"');
  symlinkSync(process.execPath, join(bin, 'node'));
  for (const name of ['cat', 'chmod', 'cmp', 'cp', 'env', 'grep', 'id', 'mkdir', 'sleep', 'tee', 'touch', 'true']) {
    symlinkSync(['/bin', '/usr/bin'].map((folder) => join(folder, name)).find(existsSync)!, join(bin, name));
  }
  const log = join(root, 'log');
  const start = (more = {}) => {
    writeFileSync(log, '');
    const env = { PATH: bin, BIN: bin, LOG: log, DISPLAY: ':7', ...more };
    const script = `source ${join(root, 'scripts/prepare.sh')}; echo "on $DISPLAY"`;
    const { stdout, stderr } = spawnSync('/bin/bash', ['-c', script], { env, encoding: 'utf8' });
    return { said: stdout + stderr, asked: readFileSync(log, 'utf8') };
  };

  // Each of hundreds of packages would be tried in vain.
  const offline = start({ REACHED: 'Err' });
  expect([offline.said, offline.asked]).toEqual([
    expect.stringContaining('Err:1'),
    expect.not.stringContaining('install'),
  ]);

  const first = start();
  expect(first.said).toContain('Tarvik starts without xprop.');
  expect(first.said).toContain('on :7');
  expect(existsSync(join(bin, 'chromium-browser'))).toBe(true);
  expect(first.asked).toContain('install');
  expect(start().asked).toBe('');

  // Some systems have npm apart. Without packages to install nobody misses it.
  writeFileSync(join(root, 'package-lock.json'), '{ "newer": true }');
  const without = start({ REACHED: 'Err' });
  expect(without.said).toMatch(/Tarvik needs npm .* start again\.\n$/);
  const withNpm = start();
  expect(withNpm.asked).toContain('--no-install-recommends npm');
  expect(withNpm.said).toContain('on :7');
});
