import { accessSync, constants, mkdirSync, readFileSync, statfsSync } from 'node:fs';
import { CannotStart } from './cannot-start.ts';

/** With less room (bytes) a browser throws away what its pages stored. */
const ROOM = 8 * 2 ** 20;

/** Nobody else on this machine needs to look into the folder. */
export function prepareProfile(folder: string): void {
  writing(folder, () => mkdirSync(folder, { recursive: true, mode: 0o700 }));
  const { bavail, bfree, bsize } = statfsSync(folder);
  if ((process.getuid?.() === 0 ? bfree : bavail) * bsize < ROOM) {
    throw new CannotStart(`The disk is full: there is no room left in ${folder}.`);
  }
  writing(folder, () => accessSync(folder, constants.W_OK));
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
