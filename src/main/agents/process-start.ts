import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { uptime } from 'node:os';

/** The unit of Linux's process table, whatever the machine's clock runs at. */
const TICKS_PER_SECOND = 100;

/** When a process began, in milliseconds as `Date.now()` gives them; null when there is none of that number. */
export async function processStart(pid: number): Promise<number | null> {
  if (process.platform !== 'linux') return startFromTable(pid);
  const line = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => null);
  if (line === null) return null;
  // A program's name, in parentheses, may hold anything.
  const started = Number(line.slice(line.lastIndexOf(')') + 2).split(' ')[19]);
  return Date.now() - (uptime() - started / TICKS_PER_SECOND) * 1000;
}

function startFromTable(pid: number): Promise<number | null> {
  return new Promise((resolve) => {
    execFile('ps', ['-o', 'etime=', '-p', String(pid)], { timeout: 2_000 }, (error, text) => {
      const [, days = 0, hours = 0, minutes, seconds] = /^\s*(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+)/.exec(text) ?? [];
      if (error || minutes === undefined) return resolve(null);
      const age = ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
      resolve(Date.now() - age * 1000);
    });
  });
}
