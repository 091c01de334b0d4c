/**
 * A shell reads a script while it runs it: where it stopped reading it goes on, whatever stands there by then. So a
 * script that a shell has open is replaced, and never written into.
 */
import { type BigIntStats, readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';

/** Elsewhere nobody tells what a shell reads. */
export const areShellsKnown = process.platform === 'linux';

/** Whether a shell has a file open now: asked right before it is written, and answered at once. */
export function isReadByShell(path: string, file: BigIntStats): boolean {
  if (!areShellsKnown) return false;
  return readdirSync('/proc').some((pid) => /^\d/.test(pid) && isShell(pid) && reads(pid, path, file));
}

const SHELL = /^-?(?:\w*sh(?![a-z])|busybox|toybox)/;

function isShell(pid: string): boolean {
  const program = programOf(pid);
  return program !== undefined && SHELL.test(basename(program));
}

/** Of what runs for another user only the words are known that it was started with. */
function programOf(pid: string): string | undefined {
  try {
    return readlinkSync(`/proc/${pid}/exe`);
  } catch {
    return wordsOf(pid)[0];
  }
}

function wordsOf(pid: string): string[] {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(0, -1);
  } catch {
    // It has just ended.
    return [];
  }
}

function reads(pid: string, path: string, file: BigIntStats): boolean {
  const isIt = (other: string) => {
    try {
      const found = statSync(other, { bigint: true });
      return found.ino === file.ino && found.dev === file.dev;
    } catch {
      // It has gone, or lies where only others get to.
      return false;
    }
  };
  try {
    return readdirSync(`/proc/${pid}/fd`).some((name) => isIt(`/proc/${pid}/fd/${name}`));
  } catch {
    const words = wordsOf(pid).slice(1);
    return words.some((word) => basename(word) === basename(path) || (isAbsolute(word) && isIt(word)));
  }
}
