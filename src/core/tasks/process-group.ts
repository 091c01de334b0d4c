import { readdir, readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

const LOOK_AGAIN_MS = 50;

/** Whether the group got the signal; 0 only asks whether there is still one. */
export function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal);
  } catch {
    return false;
  }
}

/** Waits until nothing of the group runs any more, at most `limit` (ms). */
export async function groupEnd(group: number, limit: number): Promise<void> {
  const latest = performance.now() + limit;
  while (performance.now() < latest && (await groupRuns(group))) await sleep(LOOK_AGAIN_MS);
}

async function groupRuns(group: number): Promise<boolean> {
  if (!signalGroup(group, 0)) return false;
  // What has ended stays listed until its parent looks, and some never do.
  const pids = (await readdir('/proc').catch(() => null))?.filter((name) => /^\d+$/.test(name));
  if (!pids) return true;
  const stats = await Promise.all(pids.map((pid) => readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')));
  return stats.some((stat) => {
    const [state, , processGroup] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return Number(processGroup) === group && state !== 'Z';
  });
}
