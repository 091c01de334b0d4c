import type { QuitRequest } from '../desktop/desktop.ts';
import type { Root } from './root.ts';

/** The longest that the core and the emulators may take to let go. */
const STOP_LIMIT = 4_000;

/** Lets go of everything outside the program before it ends. */
export function attachQuit(root: Root): void {
  const { desktop, tasks, terminals } = root;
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
    stopped ??= letGo(root).then(() => {
      ready = true;
      return desktop.quit();
    });
  });
}

/** Stops what must not be under way when the program ends. Never rejects, and never waits for long. */
export async function letGo(root: Root): Promise<void> {
  await Promise.race([Promise.all([stopWaiting(root), root.workspace.stopInsideEmulators()]), after(STOP_LIMIT)]);
}

/** Ends every wait for the native core, in this order: one that lands later would find no program any more. */
async function stopWaiting({ folderWatch, tasks }: Root): Promise<void> {
  await folderWatch.stop().catch(console.error);
  await tasks.stream.stop().catch(console.error);
}

const after = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
