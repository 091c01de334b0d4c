import { execFileSync } from 'node:child_process';

export interface Process {
  pid: number;
  command: string;
}

/** Every process that a program started, directly or not. */
export function descendantsOf(pid: number): Process[] {
  const all = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .flatMap((line) => {
      const [, id, parent, command] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
      return id ? [{ pid: Number(id), parent: Number(parent), command: command! }] : [];
    });
  const below = (parent: number): Process[] =>
    all.filter((process) => process.parent === parent).flatMap((process) => [process, ...below(process.pid)]);
  return below(pid);
}
