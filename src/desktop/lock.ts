import { execFileSync } from 'node:child_process';
import { readFileSync, readlinkSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';

/** How long (ms) whoever holds a lock for a moment may take, unless it is known better, and how often one looks. */
const PATIENCE = 10_000;
const LOOK = 10;

let me: string | null = null;

/**
 * Takes a lock that no living program holds: answers how to let go of it, or null. It is a link that leads nowhere but
 * names its process: unlike a file it is never seen half written, nor left empty by a full disk.
 */
export function takeLock(lock: string): (() => void) | null {
  me ??= identify(process.pid)!;
  for (;;) {
    try {
      symlinkSync(me, lock);
      return () => rmSync(lock, { force: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
    const owner = ownerOf(lock);
    if (isLiving(owner)) return null;
    removeStale(lock, owner);
  }
}

/** Whether a living program holds it now. */
export const isHeld = (lock: string): boolean => isLiving(ownerOf(lock));

/** Whether the process that `identify` has named so still runs. */
export const isLiving = (owner: string | null): boolean => owner !== null && owner === identify(parseInt(owner));

/** Does a job that takes a moment while no other program does one under the same lock. */
export async function whileLocked<T>(lock: string, job: () => Promise<T>, patience = PATIENCE): Promise<T> {
  const until = performance.now() + patience;
  let release = takeLock(lock);
  for (; !release; release = takeLock(lock)) {
    if (performance.now() > until) throw new Error('Another program has not finished with it.');
    await sleep(LOOK);
  }
  try {
    return await job();
  } finally {
    release();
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
      // It tells the time of whoever asks: after a journey the same start would have another name.
      const env = { ...process.env, TZ: 'UTC', LC_ALL: 'C' };
      const started = execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)], {
        encoding: 'utf8',
        stdio: 'pipe',
        env,
      });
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

let here: string | null = null;

/**
 * Names this process for whoever finds the name on a disk that other machines and containers see, too: they have
 * processes of the same numbers.
 */
export function nameForAll(): string {
  me ??= identify(process.pid)!;
  return me + (here ??= whereabouts());
}

/** Whether a process named so has surely ended. Of one on another machine, or in another container, nobody here can tell. */
export function hasSurelyEnded(name: string): boolean {
  here ??= whereabouts();
  return /^\d+ /.test(name) && name.endsWith(here) && identify(parseInt(name)) !== name.slice(0, -here.length);
}

function whereabouts(): string {
  const answer = (ask: () => string) => {
    try {
      return ask().trim();
    } catch {
      return '';
    }
  };
  const ask = ['-rd1', '-c', 'IOPlatformExpertDevice'];
  const ofMac = () => /UUID" = "(.+)"/.exec(execFileSync('ioreg', ask, { encoding: 'utf8', stdio: 'pipe' }))![1]!;
  const machine = answer(process.platform === 'linux' ? () => readFileSync('/etc/machine-id', 'utf8') : ofMac);
  // Containers made from one image share the name of their machine, or have none.
  return ['', answer(() => readlinkSync('/proc/self/ns/pid')), machine, hostname()].join(' ');
}
