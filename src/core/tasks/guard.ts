import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';

/**
 * Reads "+ group" and "- group". When its input ends, whether Tarvik quit or crashed, it ends the groups still
 * listed: politely first, then for good.
 */
const SCRIPT = `
groups=' '
while read -r sign group; do
  case $sign in
    +) groups="$groups$group " ;;
    -) groups="\${groups%% $group *} \${groups#* $group }" ;;
  esac
done
signal() { left=; for group in $groups; do kill -s "$1" -- "-$group" 2>/dev/null && left=1; done; }
signal TERM
for _ in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30; do
  signal 0
  [ -n "$left" ] || exit 0
  sleep 0.1
done
signal KILL
`;

/** Process groups that must not outlive Tarvik, however it ends. */
export class Guard {
  #shell: ChildProcess | null = null;
  #groups = new Set<number>();

  watch(group: number): void {
    this.#groups.add(group);
    if (this.#shell) this.#tell('+', group);
    else this.#start();
  }

  release(group: number): void {
    if (this.#groups.delete(group)) this.#tell('-', group);
  }

  #start(): void {
    const shell = spawn('/bin/sh', ['-c', SCRIPT], { stdio: ['pipe', 'ignore', 'ignore'], detached: true, cwd: '/' });
    this.#shell = shell;
    const lost = () => {
      if (this.#shell === shell) this.#shell = null;
    };
    shell.on('error', lost).on('exit', lost);
    shell.stdin.on('error', lost);
    shell.unref();
    (shell.stdin as Socket).unref();
    for (const group of this.#groups) this.#tell('+', group);
  }

  #tell(sign: '+' | '-', group: number): void {
    this.#shell?.stdin?.write(`${sign} ${group}\n`);
  }
}

export const guard = new Guard();
