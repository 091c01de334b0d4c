import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';

const LOCK = 'owner';

/**
 * Takes the first of `folder`, `folder-2`, … that no living program holds. The lock is a link that leads nowhere but
 * names its process: unlike a file it is never seen half written, nor left empty by a full disk.
 */
export function claimFolder(folder: string): { folder: string; release(): void } {
  const me = identify(process.pid)!;
  for (let number = 1; ; number++) {
    const mine = number === 1 ? folder : `${folder}-${number}`;
    mkdirSync(mine, { recursive: true, mode: 0o700 });
    const lock = join(mine, LOCK);
    for (;;) {
      try {
        symlinkSync(me, lock);
        return { folder: mine, release: () => rmSync(lock, { force: true }) };
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      }
      const owner = ownerOf(lock);
      if (owner !== null && owner === identify(parseInt(owner))) break;
      removeStale(lock, owner);
    }
  }
}

/** What is no lock of this kind names nobody. */
function ownerOf(lock: string): string | null {
  try {
    return readlinkSync(lock);
  } catch {
    return null;
  }
}

/** Another program may have done the same a moment ago, and hold the folder by now. */
function removeStale(lock: string, stale: string | null): void {
  const aside = `${lock}.${process.pid}`;
  try {
    renameSync(lock, aside);
    if (ownerOf(aside) === stale) rmSync(aside, { force: true });
    else renameSync(aside, lock);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
}

/** Names a living process so that no other is ever mistaken for it: numbers are used again. Null when it has ended. */
export function identify(pid: number): string | null {
  try {
    if (process.platform !== 'linux') {
      const started = execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)], { encoding: 'utf8', stdio: 'pipe' });
      return `${pid} ${started.trim()}`;
    }
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The name before these fields may hold anything.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    const [state, started] = [fields[0], fields[19]];
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
    return state === 'Z' || state === 'X' ? null : `${pid} ${started} ${boot}`;
  } catch {
    return null;
  }
}
