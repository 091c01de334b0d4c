import { spawn } from 'node:child_process';
import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';

/** How long a program may take to end politely before its whole group is killed. */
export const GRACE_MS = 3_000;
/** How long one that was interrupted may take before that to put back what it had moved aside. */
export const RESTORE_MS = 5_000;

/**
 * What runs is told as "TERM group", or as "INT group" where it has to be interrupted first, and once that has been done
 * as "told group"; "free group" is left alone. When the input ends, whether Tarvik quit or crashed, it ends the groups
 * still listed: politely first, then for good.
 */
const SCRIPT = `
TERM=' ' INT=' ' told=' '
without() { case $1 in *" $2 "*) echo "\${1%% $2 *} \${1#* $2 }" ;; *) echo "$1" ;; esac; }
while read -r how group; do
  TERM=$(without "$TERM" $group) INT=$(without "$INT" $group) told=$(without "$told" $group)
  case $how in
    TERM) TERM="$TERM$group " ;;
    INT) INT="$INT$group " ;;
    told) told="$told$group " ;;
  esac
done
signal() { left=; for group in $2; do kill -s "$1" -- "-$group" 2>/dev/null && left=1; done; }
await() {
  tenths=$1
  while [ $tenths -gt 0 ]; do
    signal 0 "$2"
    [ -n "$left" ] || return
    sleep 0.1
    tenths=$((tenths - 1))
  done
}
end() {
  signal TERM "$1"
  await ${GRACE_MS / 100} "$1"
  signal KILL "$1"
}
end "$TERM" &
signal INT "$INT"
await ${RESTORE_MS / 100} "$INT$told"
end "$INT$told"
wait
`;

/** Process groups that must not outlive Tarvik, however it ends. */
export class Guard {
  #shell: ChildProcess | null = null;
  #groups = new Map<number, 'TERM' | 'INT' | 'told'>();

  /** @param how it has to be asked first, if it was not told already */
  watch(group: number, how: 'TERM' | 'INT' | 'told' = 'TERM'): void {
    this.#groups.set(group, how);
    if (this.#shell) this.#tell(how, group);
    else this.#start();
  }

  release(group: number): void {
    if (this.#groups.delete(group)) this.#tell('free', group);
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
    for (const [group, how] of this.#groups) this.#tell(how, group);
  }

  #tell(how: string, group: number): void {
    this.#shell?.stdin?.write(`${how} ${group}\n`);
  }
}

export const guard = new Guard();
