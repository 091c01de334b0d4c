import type { MessageBox } from '../../shared/dialogs.ts';

/** `summary` names the files in a few words. The first button rolls them back. */
export function rollbackQuestion(summary: string, count: number): MessageBox {
  const one = count === 1;
  return {
    kind: 'warning',
    message: one ? `Roll back ${summary}?` : `Roll back ${count} files?`,
    detail: one
      ? 'It goes back to the way it was committed. Uncommitted changes to it are lost.'
      : `${summary}\n\nThey go back to the way they were committed. Uncommitted changes are lost.`,
    buttons: ['Rollback', 'Cancel'],
    standard: 0,
    cancel: 1,
  };
}

/** The first button throws them away. */
export function resetQuestion(summary: string, count: number): MessageBox {
  const one = count === 1;
  return {
    kind: 'warning',
    message: one ? `Reset and discard the changes to ${summary}?` : `Reset and discard ${count} changed files?`,
    detail: `${one ? '' : `${summary}\n\n`}No commit holds ${one ? 'them' : 'these changes'}. Undo brings them back while this window is open.`,
    buttons: ['Reset', 'Cancel'],
    standard: 0,
    cancel: 1,
  };
}
