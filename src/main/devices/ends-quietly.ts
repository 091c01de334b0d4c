import { execFile } from 'node:child_process';

/** Runs a tool whose outcome changes nothing any more, and waits for it a moment at most. */
export function endsQuietly(command: string, args: string[]): Promise<void> {
  return new Promise((resolve) => {
    execFile(command, args, { timeout: 2_500, killSignal: 'SIGKILL' }, () => resolve());
  });
}
