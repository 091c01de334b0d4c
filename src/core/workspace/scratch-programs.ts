/** For tests: what a machine has on which nobody builds apps yet. */
import { mkdtempSync, readdirSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** What developers install, and tests play or want to be missing. */
const TOOLS =
  /^(adb|emulator|android|avdmanager|sdkmanager|gradle|flutter|xcrun|xcodebuild|xcode-select|claude|codex)$/;

let folder = '';

/** A folder with the programs of this machine but for such tools: all that a PATH needs. */
export function machineWithoutTools(): string {
  if (folder) return folder;
  folder = mkdtempSync(join(tmpdir(), 'tarvik-programs-'));
  const found = new Map<string, string>();
  for (const place of ['/bin', '/usr/bin', '/usr/local/bin']) {
    for (const name of readdirSync(place)) if (!TOOLS.test(name)) found.set(name, join(place, name));
  }
  for (const [name, program] of found) symlinkSync(program, join(folder, name));
  return folder;
}
