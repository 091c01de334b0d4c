import type { MessageBox } from '../../shared/dialogs.ts';

/** The first button rolls the files back. */
export function rollbackQuestion(names: string[]): MessageBox {
  const one = names.length === 1;
  return {
    kind: 'warning',
    message: one ? 'Roll back this file?' : `Roll back ${names.length} files?`,
    detail: one
      ? 'It goes back to the way it was committed. Uncommitted changes to it are lost.'
      : 'They go back to the way they were committed. Uncommitted changes are lost.',
    quotes: names.map((name) => ({ name })),
    buttons: ['Rollback', 'Cancel'],
    standard: 0,
    cancel: 1,
  };
}

/** The first button throws them away. */
export function resetQuestion(names: string[]): MessageBox {
  const one = names.length === 1;
  return {
    kind: 'warning',
    message: `Reset and discard the changes to ${one ? 'this file' : `${names.length} files`}?`,
    detail: 'No commit holds them. Undo brings them back until this window is closed.',
    quotes: names.map((name) => ({ name })),
    buttons: ['Reset', 'Cancel'],
    standard: 0,
    cancel: 1,
  };
}
