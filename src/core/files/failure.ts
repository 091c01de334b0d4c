import { basename } from 'node:path';

export const OUTSIDE = 'That path is outside the open workspace.';
export const NO_PATH = 'That is not a path.';

const REASONS: Record<string, string> = {
  EACCES: 'you are not allowed to',
  EPERM: 'you are not allowed to',
  EROFS: 'it is on a read-only disk',
  ENOENT: 'it or its folder does not exist',
  ENOTDIR: 'its folder is a file',
  EISDIR: 'it is a folder',
  ENOTEMPTY: 'that folder is not empty',
  EEXIST: 'that name is taken',
  ENOSPC: 'the disk is full',
  EDQUOT: 'your share of the disk is full',
  ENAMETOOLONG: 'its name is too long',
  ELOOP: 'its links lead in a circle',
  EFBIG: 'it is too large',
  EMFILE: 'too many files are open',
  EINVAL: 'a folder cannot go into itself',
  EBUSY: 'it is in use',
};

/** One sentence on why the disk refused: "main.ts could not be saved: the disk is full." */
export function failure(path: string, undone: string, error: unknown): string {
  const { message, code = refusalOf(message) } = error as NodeJS.ErrnoException;
  return `${basename(path) || path} could not be ${undone}: ${REASONS[code ?? ''] ?? message}.`;
}

/** The disk's word in front of its message: all that is left of it when the error comes from another process. */
export const refusalOf = (message: string): string | undefined => /^E[A-Z]+(?=: )/.exec(message)?.[0];
