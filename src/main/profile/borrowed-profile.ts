import { cpSync, existsSync, lstatSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

/**
 * A copy of a profile for as long as this process lives, without what the browser keeps: a run that only takes a
 * picture opens folders, shells and views as it likes, and the person finds theirs as they were. It may be in another theme.
 */
export function borrowProfile(profile: string, theme?: string): string {
  const copy = mkdtempSync(join(tmpdir(), 'tarvik-picture-'));
  process.on('exit', () => rmSync(copy, { recursive: true, force: true, maxRetries: 5 }));
  const filter = (path: string) => {
    const found = lstatSync(path);
    return (found.isDirectory() || found.isFile()) && !/^browser(-\d+)?$/.test(basename(path));
  };
  if (existsSync(profile)) cpSync(profile, copy, { recursive: true, filter });
  if (theme) {
    const settings = join(copy, 'settings.json');
    const known = existsSync(settings) ? JSON.parse(readFileSync(settings, 'utf8')) : {};
    writeFileSync(settings, JSON.stringify({ ...known, 'tarvik.theme': theme }));
    writeFileSync(join(copy, 'theme.json'), JSON.stringify({ mode: theme }));
  }
  return copy;
}
