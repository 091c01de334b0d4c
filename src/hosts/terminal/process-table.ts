import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';

export type ProcessRow = {
  pid: number;
  parent: number;
  /** What a shell runs in one go is one group. */
  group: number;
  /** The group that has the keyboard of its terminal. */
  foreground: number;
  /** As by Ctrl+Z: until somebody wakes it, it hears of nothing but its end. */
  isStopped: boolean;
  /** The whole command line. */
  command: string;
};

/** Linux tells the children of a process; elsewhere only the whole table has them. */
const TELLS_CHILDREN = existsSync(`/proc/${process.pid}/task/${process.pid}/children`);

/**
 * The `roots` and the processes below them; none when they cannot be read. May answer with more than was asked for:
 * `processesUnder` finds those of one root.
 */
export async function processTree(roots: readonly number[]): Promise<ProcessRow[] | null> {
  if (TELLS_CHILDREN) return below(roots);
  return new Promise((resolve) => {
    const limits = { timeout: 2_000, maxBuffer: 8 * 1024 * 1024 };
    execFile('ps', ['-axo', 'pid=,ppid=,pgid=,tpgid=,stat=,command='], limits, (error, text) =>
      resolve(error ? null : parseTable(text)),
    );
  });
}

function below(roots: readonly number[]): ProcessRow[] {
  const rows: ProcessRow[] = [];
  const seen = new Set(roots);
  for (const pid of seen) {
    const row = processNow(pid);
    if (row) rows.push(row);
    for (const child of childrenOf(pid)) seen.add(child);
  }
  return rows;
}

/** The processes that were started in these shells, with the shell of each: also when that has ended. Linux tells. */
export function sessionsOf(shells: readonly number[]): Map<number, number> {
  const all = TELLS_CHILDREN ? readdirSync('/proc').filter((name) => /^\d+$/.test(name)) : [];
  const session = (pid: string) => {
    const stat = read(`/proc/${pid}/stat`);
    return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[3]);
  };
  const found = all.map((pid): [number, number] => [Number(pid), session(pid)]);
  return new Map(found.filter(([pid, shell]) => pid !== shell && shells.includes(shell)));
}

/** One process as it is at this moment; null where it has ended, or the system does not tell at once. */
export function processNow(pid: number): ProcessRow | null {
  const stat = read(`/proc/${pid}/stat`);
  if (!stat) return null;
  const [state, ...numbers] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  const [parent, group, , , foreground] = numbers.map(Number) as [number, number, number, number, number];
  const command = read(`/proc/${pid}/cmdline`).replace(/\0$/, '').replaceAll('\0', ' ');
  return { pid, parent, group, foreground, isStopped: state === 'T', command };
}

/** Each thread knows only the children that it started itself. */
function childrenOf(pid: number): number[] {
  try {
    const threads = readdirSync(`/proc/${pid}/task`);
    return threads.flatMap((thread) =>
      read(`/proc/${pid}/task/${thread}/children`).split(' ').filter(Boolean).map(Number),
    );
  } catch {
    return [];
  }
}

/** Whoever ended meanwhile has nothing to say any more. */
function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/** One that has ended stays on record until its parent has taken note. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  return !/^State:\s+Z/m.test(read(`/proc/${pid}/status`));
}

/** Where a process waits: `depth` bytes down in its own calls. */
export type Standing = { place: string; depth: number };

/** Null while it is at work, or where the system does not tell. */
export function standingOf(pid: number): Standing | null {
  const call = read(`/proc/${pid}/syscall`).trim().split(' ');
  const stat = read(`/proc/${pid}/stat`);
  const stack = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[25]);
  const top = Number(call.at(-2));
  // Another program in the same process has another stack.
  return top && stack ? { place: `${stack} ${call[0]}`, depth: stack - top } : null;
}

/** By the system's numbers: the calls that read a file, and those that wait for one of several. */
const READING = ({ x64: ['0'], arm64: ['63'] } as Record<string, string[]>)[process.arch] ?? [];
const SELECTING = ({ x64: ['23', '270'], arm64: ['72'] } as Record<string, string[]>)[process.arch] ?? [];

/** How a process waits for a key, if it does: bash edits a line in another way than it asks something. */
export type AwaitedKey = 'read' | 'select' | 'none';

/** Null where the system does not tell. */
export function awaitedKey(pid: number): AwaitedKey | null {
  const [call = '', first = ''] = read(`/proc/${pid}/syscall`).trim().split(' ');
  if (!call || READING.length === 0) return null;
  if (READING.includes(call)) return isTerminal(pid, Number(first)) ? 'read' : 'none';
  // Of all files up to the first one there is only that.
  return SELECTING.includes(call) && Number(first) === 1 && isTerminal(pid, 0) ? 'select' : 'none';
}

/** What the system says behind the name of a folder that has been removed. */
const REMOVED = / \(deleted\)$/;

/** Where a process works, by the name that its folder has now, or had last; null where the system does not tell. */
export const folderOf = (pid: number): string | null => systemFolderOf(pid)?.replace(REMOVED, '') ?? null;

/** Whether the folder in which a process works has been removed. */
export const hasLostFolder = (pid: number): boolean => REMOVED.test(systemFolderOf(pid) ?? '');

/** Where processes work, by number, from a program that takes its time: not for what is looked at again and again. */
export async function slowFoldersOf(pids: readonly number[]): Promise<Map<number, string>> {
  // It writes letters beyond English as numbers where it knows of no others.
  const limits = { timeout: 5_000, env: { ...process.env, LC_ALL: 'en_US.UTF-8' } };
  const args = ['-a', '-d', 'cwd', '-Fpn', '-p', pids.join()];
  // It also fails when one of them has ended; what it says of the others holds.
  const text = await new Promise<string>((resolve) => execFile('lsof', args, limits, (_, text) => resolve(text)));
  return new Map([...text.matchAll(/^p(\d+)\n(?:f.*\n)?n(.*)$/gm)].map(([, pid, folder]) => [Number(pid), folder!]));
}

function systemFolderOf(pid: number): string | null {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    return null;
  }
}

/** Whether a process has its terminal's keyboard; taken for granted where the system does not tell. */
export function isInFront(pid: number): boolean {
  const row = processNow(pid);
  return row?.group === row?.foreground;
}

/** Whether a process reads a terminal; taken for granted where the system does not tell. */
export const readsTerminal = (pid: number): boolean => isTerminal(pid, 0) ?? true;

function isTerminal(pid: number, file: number): boolean | null {
  try {
    return /^\/dev\/(?:pts\/|tty)/.test(readlinkSync(`/proc/${pid}/fd/${file}`));
  } catch {
    return null;
  }
}

/** Whether it goes on when its terminal has gone, as what is begun with `nohup` does. */
export function ignoresHangUp(pid: number): boolean {
  const ignored = /^SigIgn:\s+\w*(\w)$/m.exec(read(`/proc/${pid}/status`))?.[1] ?? '0';
  return (parseInt(ignored, 16) & 1) === 1;
}

export function parseTable(text: string): ProcessRow[] {
  const rows: ProcessRow[] = [];
  for (const [, ...numbers] of text.matchAll(/^ *(\d+) +(\d+) +(\d+) +(-?\d+) +(\S+) +(.*)$/gm)) {
    const [pid, parent, group, foreground] = numbers.slice(0, 4).map(Number) as [number, number, number, number];
    rows.push({ pid, parent, group, foreground, isStopped: numbers[4]!.startsWith('T'), command: numbers[5]! });
  }
  return rows;
}

/** All processes below one, nearest first. */
export function processesUnder(rows: readonly ProcessRow[], root: number): ProcessRow[] {
  const children = new Map<number, ProcessRow[]>();
  for (const row of rows) {
    const siblings = children.get(row.parent);
    if (siblings) siblings.push(row);
    else children.set(row.parent, [row]);
  }
  const found: ProcessRow[] = [];
  const seen = new Set([root]);
  // The set keeps the order and ends the walk even when the table, read while processes come and go, has a loop.
  for (const pid of seen) {
    for (const child of children.get(pid) ?? []) {
      if (seen.has(child.pid)) continue;
      seen.add(child.pid);
      found.push(child);
    }
  }
  return found;
}
