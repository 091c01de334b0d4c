import { execFile } from 'node:child_process';

export type ProgramResult = { code: number; stdout: string; stderr: string };
export type RunProgram = (program: string, args: string[], limitMs?: number) => Promise<ProgramResult>;

/** Runs a tool to its end, or to its limit. It never fails: a program that cannot start has ended badly. */
export const runProgram: RunProgram = (program, args, limitMs = 15_000) =>
  new Promise((resolve) => {
    const options = { timeout: limitMs, killSignal: 'SIGKILL' as const, maxBuffer: 16 * 1024 * 1024 };
    execFile(program, args, options, (error, stdout, stderr) => {
      const code = error ? (typeof error.code === 'number' && error.code !== 0 ? error.code : 1) : 0;
      resolve({ code, stdout, stderr });
    });
  });

/** Some tools say that they failed and end well. */
export const hasFailed = ({ code, stdout, stderr }: ProgramResult): boolean =>
  code !== 0 || /\*\* error|requires admin/i.test(stdout + stderr);

/** What a tool says of its failure. */
export const complaint = ({ stdout, stderr }: ProgramResult, otherwise: string): string =>
  stderr.trim() || stdout.trim() || otherwise;
