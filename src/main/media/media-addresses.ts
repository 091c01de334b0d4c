import { resolve, sep } from 'node:path';

/**
 * Where pages find pictures, videos and sounds. Everyone else takes these addresses as they are, and only adds a
 * parameter "v" to get a changed file anew.
 */
export class MediaAddresses {
  constructor(private origin: () => string) {}

  /** The address of a file as it is on the disk. */
  of(path: string): string {
    const text = resolve(path).split(sep).map(encodeURIComponent).join('/');
    return this.origin() + (text.startsWith('/') ? text : `/${text}`);
  }

  /** The address of a file as it was at a revision; with an empty one as it is staged, in conflict with ":2" or ":3". */
  ofRevision(path: string, revision: string): string {
    return `${this.of(path)}?rev=${encodeURIComponent(revision)}`;
  }
}

/** The staged copy (an empty text) or one of two that clash, HEAD or a commit, or the commit before one of them. */
export function isRevision(text: string): boolean {
  return text === '' || /^(:[23]|(HEAD|[0-9a-f]{7,64})\^?)$/.test(text);
}

/** What an address names; null when its path cannot be read. */
export function parseMediaAddress(url: URL): { path: string; revision: string | null } | null {
  try {
    const path = decodeURIComponent(url.pathname).replace(/^\/(?=[a-z]:[\\/])/i, '');
    return { path, revision: url.searchParams.get('rev') };
  } catch {
    return null;
  }
}
