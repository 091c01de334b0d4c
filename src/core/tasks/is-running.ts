import { readFileSync } from 'node:fs';

/** For tests: whether a process still runs. One that ended stays listed until its parent, or the system, looks. */
export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0) && !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}
