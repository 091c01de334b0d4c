import { app } from '../state/app.ts';

/** Those of editors and terminals, which come back as they are. */
const KEPT = '.monaco-editor *, .xterm *, [data-ahead]';

/** A message or comment that is being written stands in its field alone. */
const isWriting = () =>
  app.git.hasDraft ||
  [...document.querySelectorAll('textarea')].some((field) => field.value.trim() !== '' && !field.matches(KEPT));

export function reloadWindow(): void {
  if (!isWriting()) return location.reload();
  app.notice.ask({
    question: {
      message: 'Reload the window?',
      detail: 'What is written in a message or comment and not sent yet would be lost. Files and shells stay.',
      confirm: 'Reload',
    },
    agents: [],
    close: () => location.reload(),
  });
}
