import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { agentInCommand } from '../../shared/agents.ts';

const GIVEN =
  /^ *(\d+) (.* (?:resume|--resume|--session-id) ([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?: .*)?)$/gim;

/**
 * The conversations that agents were given in their command lines, each with its process. Codex keeps no other record of
 * who is in one, and Claude Code none before it has started.
 */
export async function givenSessions(): Promise<{ pid: number; session: string }[]> {
  return [...(await commandLines()).matchAll(GIVEN)].flatMap(([, pid, command, session]) =>
    // What only starts an agent, as a terminal does, may stay long after that.
    agentInCommand(command!) ? { pid: Number(pid), session: session! } : [],
  );
}

async function commandLines(): Promise<string> {
  if (process.platform !== 'linux') {
    const limits = { timeout: 2_000, maxBuffer: 8 * 1024 * 1024 };
    return new Promise((resolve) => execFile('ps', ['-axo', 'pid=,command='], limits, (_, text) => resolve(text)));
  }
  const processes = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const lines = await Promise.all(
    processes.map(async (pid) => `${pid} ${await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')}`),
  );
  return lines.map((line) => line.replace(/[\0\n]/g, ' ')).join('\n');
}
