import { execFile } from 'node:child_process';

export type ProcessRow = { pid: number; parent: number; command: string };

/** Every process of the machine with its whole command line; none when the table cannot be read. */
export function processTree(): Promise<ProcessRow[] | null> {
  return new Promise((resolve) => {
    const limits = { timeout: 2_000, maxBuffer: 8 * 1024 * 1024 };
    execFile('ps', ['-axo', 'pid=,ppid=,command='], limits, (error, text) => resolve(error ? null : parseTable(text)));
  });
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
