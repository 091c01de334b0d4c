/** Counts what agents used in the last month. Each byte of their files is read once: later only what was added. */
import { closeSync, openSync, readdirSync, readSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { UsageSummary, UsageTotals } from '../../../shared/agent-usage.ts';
import type { AgentHomes } from '../agent-files.ts';
import { claudeUsage, codexUsage, type LineReader, sumOf, type UsageRecord } from './usage-records.ts';

const USAGE_DAYS = 30;
const DAY_MS = 24 * 60 * 60 * 1_000;
const CHUNK = 1024 * 1024;
const NEWLINE = 10;

const PERIODS = [
  { id: 'today', days: 1 },
  { id: 'week', days: 7 },
  { id: 'month', days: USAGE_DAYS },
] as const;

interface Conversation {
  inode: number;
  /** Just behind the last whole line that was read. */
  offset: number;
  lines: LineReader;
  records: Map<string, UsageRecord>;
}

export class UsageReader {
  #conversations = new Map<string, Conversation>();

  constructor(private homes: AgentHomes) {}

  read(now = Date.now()): UsageSummary {
    const files = [
      ...filesBelow(join(this.homes.claude, 'projects'), 3).map((file) => ({ file, makeLines: claudeUsage })),
      ...filesBelow(join(this.homes.codex, 'sessions'), 4).map((file) => ({ file, makeLines: codexUsage })),
    ];
    const known = this.#conversations;
    this.#conversations = new Map();
    for (const { file, makeLines } of files) {
      try {
        const { mtimeMs, size, ino } = statSync(file);
        if (mtimeMs < now - (USAGE_DAYS + 1) * DAY_MS) continue;
        let conversation = known.get(file);
        // Written anew: what it held counts no longer.
        if (!conversation || conversation.inode !== ino || size < conversation.offset) {
          conversation = { inode: ino, offset: 0, lines: makeLines(), records: new Map() };
        }
        this.#conversations.set(file, conversation);
        catchUp(conversation, file, size);
      } catch {
        // One that cannot be read does not keep the others from counting.
      }
    }
    return summarise(
      [...this.#conversations.values()].map(({ records }) => records),
      now,
    );
  }
}

/** The conversations in a folder and, so many levels deep, in those below it. */
function filesBelow(folder: string, levels: number): string[] {
  let entries;
  try {
    entries = readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return levels > 0 ? filesBelow(path, levels - 1) : [];
    return entry.isFile() && entry.name.endsWith('.jsonl') ? [path] : [];
  });
}

function catchUp(conversation: Conversation, file: string, size: number): void {
  if (size === conversation.offset) return;
  const handle = openSync(file, 'r');
  try {
    let at = conversation.offset;
    /** The line that has begun, in pieces: one with pictures is tens of megabytes long, and joined only once. */
    let begun: Buffer[] = [];
    while (at < size) {
      const chunk = Buffer.allocUnsafe(Math.min(CHUNK, size - at));
      const length = readSync(handle, chunk, 0, chunk.length, at);
      if (length === 0) break;
      let start = 0;
      for (let end; (end = chunk.indexOf(NEWLINE, start)) !== -1 && end < length; start = end + 1) {
        const rest = chunk.subarray(start, end);
        take(conversation, begun.length > 0 ? Buffer.concat([...begun, rest]) : rest);
        begun = [];
        conversation.offset = at + end + 1;
      }
      begun.push(chunk.subarray(start, length));
      at += length;
    }
  } finally {
    closeSync(handle);
  }
}

function take({ lines, records }: Conversation, line: Buffer): void {
  if (!lines.marks.some((mark) => line.includes(mark))) return;
  const record = lines.read(line.toString('utf8'));
  if (!record) return;
  const key = record.key || `#${records.size}`;
  records.set(key, fuller(records.get(key), record));
}

/** An answer of several parts is written in several lines, the first perhaps before all of it was counted. */
function fuller(known: UsageRecord | undefined, record: UsageRecord): UsageRecord {
  return known && sumOf(known.tokens) >= sumOf(record.tokens) ? known : record;
}

/** Conversations that were resumed or branched hold copies of earlier answers: each counts once. */
function summarise(conversations: Map<string, UsageRecord>[], now: number): UsageSummary {
  const answers = new Map<string, UsageRecord>();
  const all: UsageRecord[] = [];
  for (const records of conversations) {
    for (const record of records.values()) {
      if (record.key) answers.set(record.key, fuller(answers.get(record.key), record));
      else all.push(record);
    }
  }
  all.push(...answers.values());

  const today = new Date(now);
  const dayFrom = (days: number) => new Date(today.getFullYear(), today.getMonth(), today.getDate() + days).getTime();
  const periods = PERIODS.map(({ id, days }) => {
    const [from, to] = [dayFrom(1 - days), dayFrom(1)];
    const totals = nothing();
    const rows = new Map<string, { agent: string; model: string; totals: UsageTotals }>();
    for (const record of all) {
      if (record.at < from || record.at >= to) continue;
      const { agent, model } = record;
      const name = `${agent} ${model}`;
      if (!rows.has(name)) rows.set(name, { agent, model, totals: nothing() });
      add(totals, record);
      add(rows.get(name)!.totals, record);
    }
    const tokens = ({ totals: { input, output, cacheRead, cacheWrite } }: { totals: UsageTotals }) =>
      input + output + cacheRead + cacheWrite;
    const sorted = [...rows.values()].sort((a, b) => b.totals.cost - a.totals.cost || tokens(b) - tokens(a));
    return { id, totals, rows: sorted };
  });
  return { readAt: now, periods };
}

const nothing = (): UsageTotals => ({ input: 0, output: 0, cacheWrite: 0, cacheRead: 0, cost: 0, unpriced: false });

function add(totals: UsageTotals, { tokens, cost }: UsageRecord): void {
  totals.input += tokens.input;
  totals.output += tokens.output;
  totals.cacheWrite += tokens.cacheWrite;
  totals.cacheRead += tokens.cacheRead;
  totals.cost += cost ?? 0;
  totals.unpriced ||= cost === null;
}
