import type { Root } from './root.ts';

/** Lets go of everything outside the program before it ends. */
export function attachQuit({ desktop }: Root): void {
  desktop.on('closed', () => void desktop.quit());
}
