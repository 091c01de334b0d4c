import { runToEnd } from '../tasks/guarded.ts';

export interface ToolResult {
  ok: boolean;
  stdout: string;
  /** What it printed about a failure, or why it did not run; one line. */
  error: string;
}

interface ToolOptions {
  cwd?: string;
  /** Ends it before its limit. */
  signal?: AbortSignal;
}

export const STOPPED = 'Stopped.';

/** Runs a command-line tool to its end, or to its limit: then it is ended with all it started, and has failed. */
export async function runTool(
  command: string,
  args: string[],
  limit: number,
  options: ToolOptions = {},
): Promise<ToolResult> {
  const { code, stdout, stderr, failure } = await runToEnd(command, args, { limit, ...options });
  const ok = code === 0;
  if (failure === 'was stopped') return { ok, stdout: String(stdout), error: STOPPED };
  const reason = stderr.trim().split('\n').at(-1) || `${command} ${failure ?? 'failed'}.`;
  return { ok, stdout: String(stdout), error: ok ? '' : reason };
}
