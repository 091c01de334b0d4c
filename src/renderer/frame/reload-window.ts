import { app } from '../state/app.ts';

/** Texts that are there again afterwards: those of editors and terminals, and the message of a commit. */
const KEPT = '.monaco-editor *, .xterm *, [data-ahead], [aria-label="Commit message"]';

/** A comment that is being written stands in its field alone. */
const isWriting = () =>
  [...document.querySelectorAll('textarea')].some((field) => field.value.trim() !== '' && !field.matches(KEPT));

export function reloadWindow(): void {
  if (!isWriting()) return location.reload();
  app.notice.ask({
    question: {
      message: 'Reload the window?',
      detail: 'A comment that is not added yet would be lost. Files, messages and shells stay.',
      confirm: 'Reload',
    },
    agents: [],
    close: () => location.reload(),
  });
}
