import { cpSync, existsSync, lstatSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

/**
 * A copy of a profile for as long as this process lives, without what the browser keeps: a run that only takes a
 * picture opens folders, shells and views as it likes, and the person finds theirs as they were.
 */
export function borrowProfile(profile: string): string {
  const copy = mkdtempSync(join(tmpdir(), 'tarvik-picture-'));
  process.on('exit', () => rmSync(copy, { recursive: true, force: true, maxRetries: 5 }));
  const filter = (path: string) => {
    const found = lstatSync(path);
    return (found.isDirectory() || found.isFile()) && !/^browser(-\d+)?$/.test(basename(path));
  };
  if (existsSync(profile)) cpSync(profile, copy, { recursive: true, filter });
  return copy;
}
