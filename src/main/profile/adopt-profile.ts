import { existsSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Tarvik's first profiles lay under the name of its package. One that is still there is moved to its place, or stays
 * in use where it lies when the place is taken or cannot be had.
 * @param data the person's application data folder
 * @param current where the profile belongs
 */
export function adoptProfile(data: string, current: string): string {
  const scope = join(data, '@tarvik');
  const previous = join(scope, 'desktop');
  if (!existsSync(previous)) return current;
  if (existsSync(current)) return previous;
  try {
    renameSync(previous, current);
  } catch {
    return previous;
  }
  try {
    rmdirSync(scope);
  } catch {
    // Something else lives there too.
  }
  return current;
}
