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
