import { runToEnd } from '../../core/tasks/guarded.ts';

export type ProgramResult = { code: number; stdout: string; stderr: string };
export type RunProgram = (program: string, args: string[], limitMs?: number) => Promise<ProgramResult>;

/** Runs a tool to its end, or to its limit. It never fails: a program that cannot start has ended badly. */
export const runProgram: RunProgram = async (program, args, limit = 15_000) => {
  const { code, stdout, stderr } = await runToEnd(program, args, { limit });
  return { code: code ?? 1, stdout: String(stdout), stderr };
};

/** Some tools say that they failed and end well. */
export const hasFailed = ({ code, stdout, stderr }: ProgramResult): boolean =>
  code !== 0 || /\*\* error|requires admin/i.test(stdout + stderr);

/** What a tool says of its failure. */
export const complaint = ({ stdout, stderr }: ProgramResult, otherwise: string): string =>
  stderr.trim() || stdout.trim() || otherwise;
