/** How the files are read that coding agents keep for themselves: only their ends, for they grow to many megabytes. */
import { open, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';

export type AgentHomes = { claude: string; codex: string };

export function agentHomes(env: NodeJS.ProcessEnv = process.env, home = homedir()): AgentHomes {
  return {
    claude: env['CLAUDE_CONFIG_DIR'] || join(home, '.claude'),
    codex: env['CODEX_HOME'] || join(home, '.codex'),
  };
}

const TAIL_BYTES = 512 * 1024;
const LONG_TAIL_BYTES = 8 * 1024 * 1024;

/** At most so many bytes of a file as text; null when it cannot be read. */
export async function readRange(file: string, start: number, length: number): Promise<string | null> {
  const handle = await open(file).catch(() => null);
  if (!handle) return null;
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(length), 0, length, start);
    return buffer.toString('utf8', 0, bytesRead);
  } catch {
    return null;
  } finally {
    await handle.close();
  }
}

/** What `find` finds in the end of a file: first in a short end, then in a long one. The first line may be cut. */
export async function readEnd<Found>(file: string, find: (text: string) => Found | null): Promise<Found | null> {
  const size = await stat(file).then(
    (found) => found.size,
    () => null,
  );
  if (size === null) return null;
  for (const length of [TAIL_BYTES, LONG_TAIL_BYTES]) {
    const text = await readRange(file, Math.max(0, size - length), Math.min(size, length));
    const found = text === null ? null : find(text);
    if (found !== null || size <= length) return found;
  }
  return null;
}

export type Fields = Record<string, unknown>;

export const fieldsOf = (value: unknown): Fields | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : null;

/** The object that a text holds; null for anything else, and for a line that was cut. */
export function parseFields(text: string | null): Fields | null {
  if (!text?.startsWith('{')) return null;
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return null;
  }
}

export const readFields = async (file: string): Promise<Fields | null> =>
  parseFields(await readFile(file, 'utf8').catch(() => null));

export const textIn = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/** A finite number above 0, else 0. */
export const countIn = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;

export const sameFolder = (one: string, other: string): boolean =>
  one.replace(/[/\\]+$/, '') === other.replace(/[/\\]+$/, '');
