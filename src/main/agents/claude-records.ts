/** Claude Code's records of its running processes, and the transcripts of their conversations. */
import { access, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { agentHomes, countIn, type Fields, readFields, sameFolder } from './agent-files.ts';
import { processStart } from './process-start.ts';

type ClaudeRecord = {
  pid: number;
  sessionId: string;
  cwd: string;
  /** When it was last written, as the agent says. */
  at: number;
  startedAt: number;
};

/** Clocks and file systems round. */
const SLACK_MS = 2_000;

export async function claudeRecord(home: string, pid: number): Promise<ClaudeRecord | null> {
  const file = join(home, 'sessions', `${pid}.json`);
  const record = recordIn(await readFields(file));
  return record && (await isOfItsAgent(file, record.pid)) ? record : null;
}

/** The records of all agents that still run. */
export async function liveRecords(home: string): Promise<ClaudeRecord[]> {
  const folder = join(home, 'sessions');
  const names = await readdir(folder).catch(() => []);
  const records = await Promise.all(
    names.map(async (name) => {
      if (!name.endsWith('.json')) return [];
      const record = recordIn(await readFields(join(folder, name)));
      return record && (await isOfItsAgent(join(folder, name), record.pid)) ? [record] : [];
    }),
  );
  return records.flat();
}

function recordIn(fields: Fields | null): ClaudeRecord | null {
  const { pid, sessionId, cwd, updatedAt, startedAt } = fields ?? {};
  if (typeof pid !== 'number' || typeof cwd !== 'string') return null;
  if (typeof sessionId !== 'string' || !/^[0-9a-f-]+$/i.test(sessionId)) return null;
  return { pid, sessionId, cwd, at: countIn(updatedAt ?? startedAt), startedAt: countIn(startedAt) };
}

/** An agent that was killed leaves its record, and its number goes to another program that begins later. */
async function isOfItsAgent(file: string, pid: number): Promise<boolean> {
  const [started, written] = await Promise.all([processStart(pid), stat(file).catch(() => null)]);
  return started !== null && written !== null && started <= written.mtimeMs + SLACK_MS;
}

/** The folder of the conversations that were begun in a folder. Two folders can share one. */
export const conversationsFolder = (home: string, cwd: string): string =>
  join(home, 'projects', cwd.replace(/[^a-z0-9]/gi, '-'));

/** Where a conversation is written down; of one that went on in another folder, where that was last. */
export async function findTranscript(
  id: string,
  home = agentHomes().claude,
): Promise<{ file: string; size: number } | null> {
  if (!/^[0-9a-f-]+$/i.test(id)) return null;
  const projects = join(home, 'projects');
  const folders = await readdir(projects).catch(() => []);
  const found = await Promise.all(
    folders.map(async (folder) => {
      const file = join(projects, folder, `${id}.jsonl`);
      const written = await stat(file).catch(() => null);
      return written?.isFile() && written.size > 0 ? [{ file, size: written.size, at: written.mtimeMs }] : [];
    }),
  );
  return found.flat().sort((one, other) => other.at - one.at)[0] ?? null;
}

/** The transcript of the agent with this process, or else of the newest one that runs in the folder. */
export async function claudeTranscript(home: string, pid: number | null, cwd: string): Promise<string | null> {
  let record = pid === null ? null : await claudeRecord(home, pid);
  if (!record) {
    const here = (await liveRecords(home)).filter((live) => sameFolder(live.cwd, cwd));
    record = here.sort((one, other) => other.at - one.at)[0] ?? null;
  }
  if (!record) return null;
  const near = join(conversationsFolder(home, record.cwd), `${record.sessionId}.jsonl`);
  const isNear = await access(near).then(
    () => true,
    () => false,
  );
  // One that was begun in a chat, or before its agent moved, is still written down there.
  return isNear ? near : ((await findTranscript(record.sessionId, home))?.file ?? null);
}
