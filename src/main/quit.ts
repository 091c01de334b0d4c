import type { QuitRequest } from '../desktop/desktop.ts';
import type { Root } from './root.ts';

/** The longest that the core may take to let go. */
const CORE_LIMIT = 4_000;

/** Lets go of everything outside the program before it ends. */
export function attachQuit({ desktop, tasks, terminals }: Root): void {
  desktop.on('closed', () => {
    tasks.runner.disposeAll();
    void desktop.quit();
  });

  let stopped: Promise<void> | null = null;
  let ready = false;
  desktop.on('quit', (request: QuitRequest) => {
    if (ready) return;
    request.hold();
    terminals.disposeAll();
    stopped ??= Promise.race([tasks.stream.stop().catch(console.error), after(CORE_LIMIT)]).then(() => {
      ready = true;
      return desktop.quit();
    });
  });
}

const after = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
