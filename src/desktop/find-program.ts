import { accessSync, constants } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** The first of these that this machine has, by name or by path. What lies in the folder we are in is none of them. */
export function findProgram(...programs: string[]): string | null {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute);
  const places = programs.flatMap((name) => (name.includes('/') ? name : folders.map((folder) => join(folder, name))));
  return places.find(isProgram) ?? null;
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
