import { terminal } from '../shared/channels/terminals.ts';
import type { Root } from './root.ts';

/** How long a stop may take that has no limit of its own. */
const STOP_LIMIT = 5_000;

/** Lets go of everything outside the program before it ends. */
export function attachQuit(root: Root): void {
  const { desktop, push } = root;
  desktop.on('closed', () => {
    stopWork(root);
    // On a Mac a program outlives its windows, but here its menu goes with them.
    void desktop.quit();
  });

  let quitting = false;
  desktop.on('quit', (request) => {
    // Whoever asks twice does not want to wait.
    if (quitting) return;
    quitting = true;
    request.hold();
    // Before the shells go: the page keeps them for the next start, and must not take this for their own end.
    push(terminal.onQuitting);
    stopWork(root);
    void letGo(root).then(() => desktop.quit());
  });
}

/** Ends what runs for the window. Harmless when repeated; one step that fails does not keep the next from its turn. */
function stopWork({ tasks, terminals }: Root): void {
  attempt('the tasks', () => tasks.runner.disposeAll());
  attempt('the terminals', () => terminals.disposeAll());
}

/** Stops what must not be under way when the program ends, all at once. Never rejects, and never waits for long. */
export async function letGo(root: Root): Promise<void> {
  await Promise.all([
    stop('the core', () => stopWaiting(root), 4_000),
    stop('the emulators', () => root.workspace.stopInsideEmulators(), 3_000),
  ]);
}

/** Ends every wait for the native core, in this order: one that lands later would find no program any more. */
async function stopWaiting({ folderWatch, tasks }: Root): Promise<void> {
  await stop('the folder watch', () => folderWatch.stop());
  await stop('the task stream', () => tasks.stream.stop());
}

async function stop(what: string, end: () => Promise<unknown>, limit = STOP_LIMIT): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<void>((resolve) => (timer = setTimeout(resolve, limit)));
  const ended = (async () => end())().catch((error) => complain(what, error));
  await Promise.race([ended, late]);
  clearTimeout(timer);
}

function attempt(what: string, step: () => unknown): void {
  try {
    step();
  } catch (error) {
    complain(what, error);
  }
}

const complain = (what: string, error: unknown) => console.error(`Tarvik could not stop ${what}:`, error);
