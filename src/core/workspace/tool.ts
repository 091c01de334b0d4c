import { spawn } from 'node:child_process';
import { guard } from '../tasks/guard.ts';

export interface ToolResult {
  ok: boolean;
  stdout: string;
  /** What it printed about a failure, or why it did not run; one line. */
  error: string;
}

const LONGEST_OUTPUT = 8 * 1024 * 1024;

export interface ToolOptions {
  cwd?: string;
  /** Ends it before its limit. */
  signal?: AbortSignal;
}

export const STOPPED = 'Stopped.';

/** Runs a command-line tool to its end, or to its limit: then it is ended with all it started, and has failed. */
export function runTool(
  command: string,
  args: string[],
  limit: number,
  { cwd, signal }: ToolOptions = {},
): Promise<ToolResult> {
  if (signal?.aborted) return Promise.resolve({ ok: false, stdout: '', error: STOPPED });
  return new Promise((resolve) => {
    let stdout = '';
    let stderr = '';
    const child = spawn(command, args, { cwd, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
    // One that hangs would outlive a Tarvik that ends before its limit.
    if (child.pid) guard.watch(child.pid);
    const settle = (ok: boolean, reason: string) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', stop);
      if (child.pid) guard.release(child.pid);
      const said = reason !== STOPPED && stderr.trim().split('\n').at(-1);
      resolve({ ok, stdout, error: ok ? '' : said || reason });
    };
    const end = (reason: string) => {
      try {
        process.kill(-child.pid!, 'SIGKILL');
      } catch {
        // It ended this very moment.
      }
      // What it left behind may hold the pipes for ever.
      child.stdout.destroy();
      child.stderr.destroy();
      settle(false, reason);
    };
    const stop = () => end(STOPPED);
    const timer = setTimeout(() => end(`${command} did not answer.`), limit);
    signal?.addEventListener('abort', stop);
    child.stdout.setEncoding('utf8').on('data', (chunk) => {
      if (stdout.length < LONGEST_OUTPUT) stdout += chunk;
    });
    child.stderr.setEncoding('utf8').on('data', (chunk) => {
      if (stderr.length < LONGEST_OUTPUT) stderr += chunk;
    });
    child.on('error', (error) => settle(false, `${command} could not be started: ${error.message}.`));
    child.on('close', (code) => settle(code === 0, `${command} failed.`));
  });
}
