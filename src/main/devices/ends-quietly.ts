import { runToEnd } from '../../core/tasks/guarded.ts';

/** Runs a tool whose outcome changes nothing any more, and waits for it a moment at most. */
export async function endsQuietly(command: string, args: string[]): Promise<void> {
  await runToEnd(command, args, { limit: 2_500 });
}
