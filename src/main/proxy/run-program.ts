import { spawn } from 'node:child_process';
import { Guard } from '../../core/tasks/guard.ts';

export type ProgramResult = { code: number; stdout: string; stderr: string };
export type RunProgram = (program: string, args: string[], limitMs?: number) => Promise<ProgramResult>;

/** A phone that does not answer keeps its adb waiting: what still runs when Tarvik ends, ends with it. */
export const guard = new Guard();
const LONGEST_OUTPUT = 16 * 1024 * 1024;

/** Runs a tool to its end, or to its limit. It never fails: a program that cannot start has ended badly. */
export const runProgram: RunProgram = (program, args, limitMs = 15_000) =>
  new Promise((resolve) => {
    const said = { stdout: '', stderr: '' };
    const child = spawn(program, args, { detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
    const { pid } = child;
    if (pid) guard.watch(pid);
    const settle = (code: number) => {
      clearTimeout(timer);
      if (pid) guard.release(pid);
      resolve({ code, ...said });
    };
    const timer = setTimeout(() => {
      try {
        process.kill(-pid!, 'SIGKILL');
      } catch {
        // It ended this very moment.
      }
      // What it left behind may hold the pipes for ever.
      child.stdout.destroy();
      child.stderr.destroy();
      settle(1);
    }, limitMs);
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].setEncoding('utf8').on('data', (text) => {
        if (said[stream].length < LONGEST_OUTPUT) said[stream] += text;
      });
    }
    child.once('error', () => settle(1)).once('close', (code) => settle(code ?? 1));
  });

/** Some tools say that they failed and end well. */
export const hasFailed = ({ code, stdout, stderr }: ProgramResult): boolean =>
  code !== 0 || /\*\* error|requires admin/i.test(stdout + stderr);

/** What a tool says of its failure. */
export const complaint = ({ stdout, stderr }: ProgramResult, otherwise: string): string =>
  stderr.trim() || stdout.trim() || otherwise;
