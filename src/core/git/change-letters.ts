import type { ChangeStatus } from '../../shared/git.ts';

/** The letters by which git tells what happened to a file. */
export const CHANGES: Record<string, ChangeStatus> = {
  A: 'added',
  C: 'copied',
  D: 'deleted',
  M: 'modified',
  R: 'renamed',
  T: 'modified',
};
