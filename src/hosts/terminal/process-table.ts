import { execFile } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';

type ProcessRow = { pid: number; parent: number; command: string };

/** Linux tells the children of a process; elsewhere only the whole table has them. */
const TELLS_CHILDREN = existsSync(`/proc/${process.pid}/task/${process.pid}/children`);

/**
 * The processes below `roots`, each with its whole command line; none when they cannot be read. May answer with more
 * than was asked for: `processesUnder` finds those of one root.
 */
export async function processTree(roots: readonly number[]): Promise<ProcessRow[] | null> {
  if (TELLS_CHILDREN) return below(roots);
  return new Promise((resolve) => {
    const limits = { timeout: 2_000, maxBuffer: 8 * 1024 * 1024 };
    execFile('ps', ['-axo', 'pid=,ppid=,command='], limits, (error, text) => resolve(error ? null : parseTable(text)));
  });
}

function below(roots: readonly number[]): ProcessRow[] {
  const rows: ProcessRow[] = [];
  const seen = new Set(roots);
  for (const parent of seen) {
    for (const pid of childrenOf(parent)) {
      if (seen.has(pid)) continue;
      seen.add(pid);
      rows.push({ pid, parent, command: read(`/proc/${pid}/cmdline`).replace(/\0$/, '').replaceAll('\0', ' ') });
    }
  }
  return rows;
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

/**
 * What is in the foreground of a shell where the first program of a pipeline has ended and others go on. The system
 * names the foreground by that first one, and the terminal library then says that the shell is at its prompt.
 */
export function restOfPipeline(rows: readonly ProcessRow[], shell: number): string | undefined {
  if (!isPipelineGoingOn(shell)) return undefined;
  const { foreground } = groupsOf(shell);
  return processesUnder(rows, shell)
    .find(({ pid }) => groupsOf(pid).group === foreground)
    ?.command.split(' ')[0];
}

/** What the system says behind the name of a folder that has been removed. */
const REMOVED = / \(deleted\)$/;

/** Where a process works, by the name that its folder has now, or had last; null where the system does not tell. */
export const folderOf = (pid: number): string | null => systemFolderOf(pid)?.replace(REMOVED, '') ?? null;

/** Whether the folder in which a process works has been removed. */
export const hasLostFolder = (pid: number): boolean => REMOVED.test(systemFolderOf(pid) ?? '');

function systemFolderOf(pid: number): string | null {
  try {
    return readlinkSync(`/proc/${pid}/cwd`);
  } catch {
    return null;
  }
}

/** Whether the program by which the system names the foreground has ended, and others of its line go on. */
export function isPipelineGoingOn(shell: number): boolean {
  const { foreground } = groupsOf(shell);
  return Boolean(foreground) && !read(`/proc/${foreground}/cmdline`);
}

/** Whether a process has its terminal's keyboard; taken for granted where the system does not tell. */
export function isInFront(pid: number): boolean {
  const { group, foreground } = groupsOf(pid);
  return group === foreground;
}

function groupsOf(pid: number): { group?: number; foreground?: number } {
  const stat = read(`/proc/${pid}/stat`);
  const [, , group, , , foreground] = stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .map(Number);
  return { group, foreground };
}

export function parseTable(text: string): ProcessRow[] {
  const rows: ProcessRow[] = [];
  for (const [, pid, parent, command] of text.matchAll(/^\s*(\d+)[^\S\n]+(\d+)[^\S\n]+(.*)$/gm))
    rows.push({ pid: Number(pid), parent: Number(parent), command: command! });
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
