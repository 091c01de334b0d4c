/** The subagents that work for a running Claude Code, from the files it keeps for each beside its transcript. */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { RunningSubagent } from '../../shared/agent-sessions.ts';
import { agentHomes, fieldsOf, parseFields, readFields, readRange, textIn } from './agent-files.ts';
import { claudeRecord, conversationsFolder } from './claude-records.ts';

/** One that writes nothing for so long has been given up without a word. */
const QUIET_MS = 10 * 60_000;
const START_SLACK_MS = 2_000;
const TAIL_BYTES = 64 * 1024;
const META = /^agent-([\w-]+)\.meta\.json$/;

type Meta = { type: string; description: string; finished: boolean; parent: string | null; name: string | null };
type Times = { started: number; written: number; size: number };

export async function subagentsOf(
  pid: number,
  now = Date.now(),
  home = agentHomes().claude,
): Promise<RunningSubagent[]> {
  const record = await claudeRecord(home, pid);
  const folder = record && (await subagentFolder(home, record.sessionId, record.cwd));
  if (!folder) return [];
  const metas = await readMetas(folder);
  const transcript = (id: string) => join(folder, `agent-${id}.jsonl`);
  const times = new Map<string, Promise<Times | null>>();
  const timesOf = (id: string) => {
    if (!times.has(id)) times.set(id, readTimes(transcript(id)));
    return times.get(id)!;
  };

  const runs = async (id: string, started: number, { written, size }: Times) =>
    now - written <= QUIET_MS &&
    // What began before this process did worked for an earlier one in the same conversation.
    (!record.startedAt || started >= record.startedAt - START_SLACK_MS) &&
    !hasDelivered((await readRange(transcript(id), Math.max(0, size - TAIL_BYTES), TAIL_BYTES)) ?? '');

  const found = await Promise.all(
    [...metas].map(async ([id, meta]) => {
      const written = meta.finished ? null : await timesOf(id);
      if (!written || !(await runs(id, written.started, written))) return [];
      const { type, description, name, parent } = meta;
      const ancestors = await Promise.all(
        ancestorsOf(id, metas).map(async (ancestor) => {
          const above = metas.get(ancestor)!;
          const at = await timesOf(ancestor);
          return {
            description: above.description || above.type,
            name: above.name,
            type: above.type,
            started: at?.started ?? null,
            ended: above.finished ? (at?.written ?? null) : null,
          };
        }),
      );
      return [{ id, type, description, started: written.started, name, parent, ancestors }];
    }),
  );
  return found.flat().sort((one, other) => one.started - other.started);
}

/** Beside the transcript, or wherever else the conversation was begun. */
async function subagentFolder(home: string, session: string, cwd: string): Promise<string | null> {
  const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() === true;
  const near = join(conversationsFolder(home, cwd), session, 'subagents');
  if (await isFolder(near)) return near;
  const projects = join(home, 'projects');
  for (const name of await readdir(projects).catch(() => [])) {
    const folder = join(projects, name, session, 'subagents');
    if (await isFolder(folder)) return folder;
  }
  return null;
}

async function readMetas(folder: string): Promise<Map<string, Meta>> {
  const names = await readdir(folder).catch(() => []);
  const metas = await Promise.all(
    names.map(async (name): Promise<[string, Meta][]> => {
      const id = META.exec(name)?.[1];
      const fields = id === undefined ? null : await readFields(join(folder, name));
      const [type, description] = [textIn(fields?.['agentType']), textIn(fields?.['description'])?.trim()];
      if (!fields || !(type || description)) return [];
      const meta = {
        type: type || 'agent',
        description: description ?? '',
        finished: fields['finished'] === true || fields['stoppedByUser'] === true,
        parent: textIn(fields['parentAgentId']) || null,
        name: textIn(fields['name'])?.trim() || null,
      };
      return [[id!, meta]];
    }),
  );
  return new Map(metas.flat());
}

async function readTimes(file: string): Promise<Times | null> {
  const found = await stat(file).catch(() => null);
  return found && { started: found.birthtimeMs || found.ctimeMs, written: found.mtimeMs, size: found.size };
}

/** Whether a transcript ends with the work handed back. */
function hasDelivered(tail: string): boolean {
  const last = tail.trimEnd().split('\n').at(-1) ?? '';
  if (last.includes('Report delivered to your caller')) return true;
  const line = parseFields(last);
  return line?.['type'] === 'assistant' && fieldsOf(line['message'])?.['stop_reason'] === 'end_turn';
}

/** Outermost first; a loop of parents ends the walk. */
function ancestorsOf(id: string, metas: ReadonlyMap<string, Meta>): string[] {
  const above = new Set([id]);
  for (let at = metas.get(id)?.parent; at && metas.has(at) && !above.has(at); at = metas.get(at)!.parent) above.add(at);
  return [...above].slice(1).reverse();
}
