/** An agent that writes to a path may replace what is there, or follow a link to quite another place. */
import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import type { WrittenPlace } from '../../shared/chats.ts';

const MOST_LINKS = 40;

/** Those of these paths that do not speak for themselves. What is no absolute path is none of them. */
export const writtenPlaces = (paths: unknown[]): WrittenPlace[] =>
  paths
    .filter((path): path is string => typeof path === 'string' && isAbsolute(path))
    .map((path) => {
      const end = endOf(path);
      return { path, isTaken: isThere(path), leadsTo: end === resolve(path) ? null : end };
    })
    .filter(({ isTaken, leadsTo }) => isTaken || leadsTo !== null);

/** Where a file would come to lie, also one that does not exist yet. */
function endOf(path: string, links = 0): string {
  try {
    return realpathSync(path);
  } catch {
    const parent = dirname(path);
    if (parent === path || links > MOST_LINKS) return path;
    const target = linkAt(path);
    return target === null ? join(endOf(parent, links), basename(path)) : endOf(resolve(parent, target), links + 1);
  }
}

function linkAt(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}

function isThere(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}
