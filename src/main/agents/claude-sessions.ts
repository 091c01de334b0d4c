/** Claude Code's conversations: those of a folder, to be resumed, and the one that a process is in. */
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ClaudeSession, ClaudeSessionRef } from '../../shared/agent-sessions.ts';
import { type ChatMode, isChatMode } from '../../shared/chats.ts';
import { agentHomes, type Fields, fieldsOf, parseFields, readRange, textIn } from './agent-files.ts';
import { claudeRecord, conversationsFolder, findTranscript, liveRecords } from './claude-records.ts';
import { givenSessions } from './given-sessions.ts';
import { folderNow } from './named-folders.ts';

const HEAD_BYTES = 48 * 1024;
const TAIL_BYTES = 64 * 1024;
const MAX_LISTED = 40;
const MAX_READ = 80;
const MAX_LENGTH = 200;
/** An agent that was told to end has left its conversation by then; and how often (ms) we look. */
const LEAVING_MS = 5_000;
const LOOK_MS = 100;

export async function claudeSessionOf(pid: number, home = agentHomes().claude): Promise<ClaudeSessionRef | null> {
  const record = await claudeRecord(home, pid);
  if (!record) return null;
  const { sessionId: id, startedAt } = record;
  const cwd = folderNow(pid, record.cwd);
  return { id, cwd, ...(startedAt && { startedAt }) };
}

/** The conversations of both agents that a program is in, or about to be, wherever that runs. */
export async function sessionsInUse(home = agentHomes().claude): Promise<string[]> {
  const [records, given] = await Promise.all([liveRecords(home), givenSessions()]);
  // Who tells may have gone on to another one since.
  const telling = new Set(records.map(({ pid }) => pid));
  const others = given.filter(({ pid }) => !telling.has(pid));
  return [...records.map(({ sessionId }) => sessionId), ...others.map(({ session }) => session)];
}

/** Whether no program is in a conversation. Of one that is just ending its last words are waited for. */
export async function isFree(session: string, patience = LEAVING_MS, home?: string): Promise<boolean> {
  const until = performance.now() + patience;
  while ((await sessionsInUse(home)).includes(session)) {
    if (performance.now() > until) return false;
    await sleep(LOOK_MS);
  }
  return true;
}

/** An agent writes its conversation down with the first message, in the folder that it was begun in. */
export const hasConversation = async (id: string, home?: string): Promise<boolean> =>
  (await findTranscript(id, home)) !== null;

/** Whether an agent asked before it acted, and so on, when it was last in a conversation; null where nobody knows. */
export async function modeOf(id: string, home?: string): Promise<ChatMode | null> {
  const transcript = await findTranscript(id, home);
  const tail = transcript && (await readRange(transcript.file, Math.max(0, transcript.size - TAIL_BYTES), TAIL_BYTES));
  const last = tail?.match(/"permissionMode":"\w+"/g)?.at(-1);
  const mode = last && fieldsOf(JSON.parse(`{${last}}`))?.['permissionMode'];
  return isChatMode(mode) ? mode : null;
}

/** The conversations that were begun in a folder, the newest first. */
export async function claudeSessions(cwd: string, home = agentHomes().claude): Promise<ClaudeSession[]> {
  const folder = conversationsFolder(home, cwd);
  const names = (await readdir(folder).catch(() => [])).filter((name) => name.endsWith('.jsonl'));
  const files = await Promise.all(
    names.map(async (name) => {
      const found = await stat(join(folder, name)).catch(() => null);
      return found?.size ? [{ name, size: found.size, updated: found.mtimeMs }] : [];
    }),
  );
  const newest = files
    .flat()
    .sort((one, other) => other.updated - one.updated)
    .slice(0, MAX_READ);
  // Most new chats have none: at the start all of them are asked about, and every process would be looked at for each.
  if (newest.length === 0) return [];
  const live = new Set(await sessionsInUse(home));
  const listed: ClaudeSession[] = [];
  // Most often the first half is enough.
  for (let at = 0; at < newest.length && listed.length < MAX_LISTED; at += MAX_LISTED) {
    const sessions = await Promise.all(
      newest.slice(at, at + MAX_LISTED).map(async ({ name, size, updated }) => {
        const ends = await readEnds(join(folder, name), size);
        if (!ends) return [];
        const { cwd: begunIn, title, lastPrompt, branch, entrypoint } = summariseTranscript(ends.head, ends.tail);
        if (!title || (begunIn !== null && resolve(begunIn) !== resolve(cwd))) return [];
        const id = name.slice(0, -'.jsonl'.length);
        const last = lastPrompt === title ? null : lastPrompt;
        return [{ id, title, lastPrompt: last, branch, updated, entrypoint, live: live.has(id) }];
      }),
    );
    listed.push(...sessions.flat());
  }
  return listed.slice(0, MAX_LISTED);
}

async function readEnds(file: string, size: number): Promise<{ head: string; tail: string } | null> {
  const head = await readRange(file, 0, HEAD_BYTES);
  const tail = size <= HEAD_BYTES ? head : await readRange(file, Math.max(0, size - TAIL_BYTES), TAIL_BYTES);
  return head === null || tail === null ? null : { head, tail };
}

type Summary = Record<'cwd' | 'title' | 'lastPrompt' | 'branch' | 'entrypoint', string | null>;

export function summariseTranscript(head: string, tail: string): Summary {
  const begun: Partial<Summary> & { prompt?: string | null } = {};
  for (const line of linesIn(head.split('\n'))) {
    if (line['isSidechain'] === true) continue;
    begun.cwd ??= fieldText(line['cwd']);
    begun.branch ??= fieldText(line['gitBranch']);
    begun.entrypoint ??= fieldText(line['entrypoint']);
    begun.prompt ??= promptIn(line);
    if (begun.cwd && begun.branch && begun.entrypoint && begun.prompt) break;
  }

  const last = tail.split('\n').reverse();
  const newest = (key: string, isMeant: (line: Fields) => boolean, read = fieldText) => {
    // Few lines of many have it: the others are not worth their parsing.
    for (const line of linesIn(last.filter((line) => line.includes(`"${key}"`)))) {
      const found = isMeant(line) ? read(line[key]) : null;
      if (found !== null) return found;
    }
    return null;
  };
  const is = (type: string) => (line: Fields) => line['type'] === type;
  const branch = newest('gitBranch', (line) => line['isSidechain'] !== true) ?? begun.branch ?? null;
  const lastPrompt = newest('lastPrompt', is('last-prompt'), typedText);
  const title = newest('customTitle', is('custom-title')) ?? newest('aiTitle', is('ai-title'));
  return {
    cwd: begun.cwd ?? null,
    title: title ?? newest('summary', is('summary')) ?? begun.prompt ?? lastPrompt,
    lastPrompt,
    branch: branch === 'HEAD' ? null : branch,
    entrypoint: begun.entrypoint ?? null,
  };
}

function promptIn(line: Fields): string | null {
  if (line['type'] === 'user' && line['isMeta'] !== true) return typedText(fieldsOf(line['message'])?.['content']);
  return line['type'] === 'queue-operation' ? typedText(line['content']) : null;
}

/** The objects that lines hold, each parsed only when it is asked for. */
function* linesIn(lines: string[]): Generator<Fields> {
  for (const line of lines) {
    const fields = parseFields(line);
    if (fields) yield fields;
  }
}

function clip(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH - 1)}…` : line;
}

const fieldText = (value: unknown): string | null => (typeof value === 'string' && value.trim() ? clip(value) : null);

/** What a person typed; null for what the agent's own machinery puts into the conversation. */
function typedText(content: unknown): string | null {
  const parts = Array.isArray(content)
    ? content.flatMap((part) => (fieldsOf(part)?.['type'] === 'text' ? (textIn(part.text) ?? []) : []))
    : [textIn(content) ?? ''];
  const text = parts.join(' ').trim();
  return !text || /^<(?:command-|local-command|system-reminder|task-notification|bash-|user-memory)/.test(text)
    ? null
    : clip(text);
}
