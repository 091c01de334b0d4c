import { terminal } from '../shared/channels/terminals.ts';
import type { Root } from './root.ts';

/** Lets go of everything outside the program before it ends. */
export function attachQuit({ desktop, push, endings }: Root): void {
  // On a Mac a program outlives its windows, but here its menu goes with them.
  desktop.on('closed', () => void desktop.quit());

  let quitting = false;
  desktop.on('quit', (request) => {
    // Whoever asks twice does not want to wait.
    if (quitting) return;
    quitting = true;
    request.hold();
    // Before the shells go: the page keeps them for the next start, and must not take this for their own end.
    push(terminal.onQuitting);
    void endings.endAll().then(() => desktop.quit());
  });
}
