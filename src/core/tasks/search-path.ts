import { delimiter, isAbsolute } from 'node:path';

/**
 * The folders of a PATH that are the same wherever a program works. Many people have "./node_modules/.bin" in theirs:
 * in a folder that somebody else has made, its programs are that person's.
 */
export const absoluteFolders = (searchPath = ''): string[] => searchPath.split(delimiter).filter(isAbsolute);

/** An empty one would mean the folder in which one works. */
export const absolutePath = (searchPath?: string): string =>
  absoluteFolders(searchPath).join(delimiter) || ['/usr/bin', '/bin'].join(delimiter);
