import type { Root } from './root.ts';

/** Lets go of everything outside the program before it ends. */
export function attachQuit({ desktop, terminals }: Root): void {
  desktop.on('closed', () => void desktop.quit());
  desktop.on('quit', () => terminals.disposeAll());
}
