import { readFile, stat } from 'node:fs/promises';

/** Nobody writes a longer build file, and what a program has written tells us nothing. */
const LONGEST = 1024 * 1024;

/**
 * A text file by which a project says what it is; null when there is none. Such files are read as soon as a folder is
 * opened, whoever it comes from: a link in it may lead to a device that never ends, or never answers.
 */
export async function readProjectFile(path: string): Promise<string | null> {
  const found = await stat(path).catch(() => null);
  if (!found?.isFile() || found.size > LONGEST) return null;
  // Some files of the system say that they are empty and never end either.
  return found.size === 0 ? '' : readFile(path, 'utf8').catch(() => null);
}
