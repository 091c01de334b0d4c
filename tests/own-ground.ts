/** A test run's own ground: nothing this machine's people have set decides how it ends, and nothing of it stays. */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { standAlone } from '../scripts/own-ground.js';

/** What git sees that is not committed; nothing where the sources came without git. */
const changed = () => new Set(spawnSync('git', ['status', '--porcelain'], { encoding: 'utf8' }).stdout?.split('\n'));

export default function prepare(): () => void {
  standAlone(process.env);
  const folder = mkdtempSync(join(tmpdir(), 'tarvik-tests-'));
  // The browsers' and the tools' temporary files land there too.
  process.env['TMPDIR'] = folder;
  const before = changed();
  return () => {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    const left = [...changed()].filter((line) => !before.has(line));
    if (left.length === 0) return;
    console.error(`The tests left something in the repository:\n${left.join('\n')}`);
    process.exitCode = 1;
  };
}
