import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';

/** Nanoseconds of processor time that a process and all it started have used. */
export function processorTime(pid) {
  const rows = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' }).trim().split('\n');
  const all = rows.map((row) => row.trim().split(/\s+/).map(Number));
  const used = (process) => {
    const threads = existsSync(`/proc/${process}/task`) ? readdirSync(`/proc/${process}/task`) : [];
    return threads.map((thread) => {
      const file = `/proc/${process}/task/${thread}/schedstat`;
      return existsSync(file) ? Number(readFileSync(file, 'utf8').split(' ')[0]) : 0;
    });
  };
  const below = (parent) => all.filter((row) => row[1] === parent).flatMap((row) => [row[0], ...below(row[0])]);
  return [pid, ...below(pid)].flatMap(used).reduce((sum, time) => sum + time, 0);
}
