import { accessSync, chmodSync, constants, mkdirSync, readFileSync, statfsSync, statSync } from 'node:fs';
import { CannotStart } from './cannot-start.ts';

/** With less room (bytes) a browser throws away what its pages stored. */
const ROOM = 8 * 2 ** 20;

/** Nobody else on this machine needs to look into the folder. */
export function prepareProfile(folder: string): void {
  writing(folder, () => mkdirSync(folder, { recursive: true, mode: 0o700 }));
  closeToOthers(folder);
  const { bavail, bfree, bsize } = statfsSync(folder);
  if ((process.getuid?.() === 0 ? bfree : bavail) * bsize < ROOM) {
    throw new CannotStart(`The disk is full: there is no room left in ${folder}.`);
  }
  writing(folder, () => accessSync(folder, constants.W_OK));
}

/** It may be there already. One with the sticky bit, as /tmp has it, is meant for all. */
function closeToOthers(folder: string): void {
  const { mode } = statSync(folder);
  if ((mode & 0o077) === 0 || (mode & 0o1000) !== 0) return;
  try {
    chmodSync(folder, mode & 0o700);
  } catch {
    // A disk without rights, or somebody else's folder.
  }
}

/** The system's reason stands between its code and its call: "EROFS: read-only file system, access '…'". */
function writing(folder: string, attempt: () => unknown): void {
  try {
    attempt();
  } catch (error) {
    const reason = /: (.*?), /.exec((error as Error).message)?.[1] ?? error;
    throw new CannotStart(`Nothing can be written in ${folder} (${reason}).`);
  }
}

/** The port that the file names, when it is one. */
export function portIn(file: string): number | null {
  try {
    const port = Number(readFileSync(file, 'utf8'));
    return Number.isInteger(port) && port >= 1024 && port < 65_536 ? port : null;
  } catch {
    return null;
  }
}
