import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';

/** "claude --resume" is no match: that agent tells by itself what it is in. */
const GIVEN = / resume ([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?= |$)/gim;

/** Codex keeps no record of who is in a conversation. Whoever was given one to go on with has it in its command line. */
export async function resumedCodexSessions(): Promise<string[]> {
  return [...(await commandLines()).matchAll(GIVEN)].map(([, session]) => session!);
}

async function commandLines(): Promise<string> {
  if (process.platform !== 'linux') {
    const limits = { timeout: 2_000, maxBuffer: 8 * 1024 * 1024 };
    return new Promise((resolve) => execFile('ps', ['-axo', 'command='], limits, (_, text) => resolve(text)));
  }
  const processes = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const lines = await Promise.all(processes.map((pid) => readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')));
  return lines.join('\n').replaceAll('\0', ' ');
}
