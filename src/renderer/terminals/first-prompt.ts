import { noteBeginning } from './sessions.ts';

/** A shell says nothing when it begins to read, where it does not mark its prompt. */
const LOOK_MS = 250;
/** What may be such a prompt, and is no question if nobody answers it for so long. */
const UNSURE_MS = 2_000;

/**
 * Done when a new shell has a prompt, or has ended: what is typed before that stands there twice, or answers what its own
 * files ask.
 */
export async function firstPrompt(id: string): Promise<void> {
  let unsureSince = Infinity;
  for (;;) {
    const output = firstOutput(id, LOOK_MS);
    const rows = await tarvik.terminal.activity().catch(() => null);
    const row = rows?.find((row) => row.id === id);
    if (rows && (!row || row.awaits === 'line')) return;
    const awaits = row?.awaits ?? null;
    noteBeginning(id, awaits !== null);
    unsureSince = awaits === 'unsure' ? Math.min(unsureSince, performance.now()) : Infinity;
    if (performance.now() - unsureSince >= UNSURE_MS) return;
    await output;
  }
}

/** Done when a shell says something, or after so many milliseconds. */
function firstOutput(id: string, timeout: number): Promise<void> {
  const { terminal } = tarvik;
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer);
      for (const unsubscribe of subscriptions) unsubscribe();
      resolve();
    };
    const timer = setTimeout(finish, timeout);
    const hear = (session: string) => session === id && finish();
    // A shell that no view shows says only how much it printed.
    const subscriptions = [terminal.onData(hear), terminal.onQuiet(hear)];
  });
}
