/** The list of chats as it is kept between launches, in the order in which they were made. */
import { agentById } from '../../shared/agents.ts';
import { isChatId, isSessionId } from '../../shared/chats.ts';
import { isRecord } from '../state/storage.ts';

export interface ChatRecord {
  /** Also the name of its folder. */
  id: string;
  /** The one that the person gave it. */
  name: string | null;
  /** What its agent calls the conversation. */
  title: string | null;
  agent: string;
  created: number;
  session: string | null;
  /** The conversations that it had before that one, the oldest first. */
  earlier: readonly string[];
  /** The agent has worked in it. */
  worked: boolean;
  pinned: boolean;
  used: number;
  /** The worktree in which its conversation goes on. */
  carried: string | null;
  /** The model that answered last, as far as its agent says so. */
  model: string | null;
}

export const CHATS_KEY = 'tarvik.chats';
/** The agent of the chat that was begun last. */
export const AGENT_KEY = 'tarvik.chats.agent';
const MAX_CHATS = 200;

export const newRecord = (id: string, created: number, agent = 'claude'): ChatRecord => ({
  id,
  name: null,
  title: null,
  agent,
  created,
  session: null,
  earlier: [],
  worked: false,
  pinned: false,
  used: created,
  carried: null,
  model: null,
});

const wordsOf = (value: unknown): string | null => (typeof value === 'string' && value.trim()) || null;
const timeOf = (value: unknown): number => (Number.isFinite(value) ? Number(value) : 0);

export function parseChats(raw: unknown): ChatRecord[] {
  const chats = new Map<string, ChatRecord>();
  for (const chat of Array.isArray(raw) ? raw : []) {
    if (!isRecord(chat) || !isChatId(chat['id']) || chats.has(chat['id'])) continue;
    const created = timeOf(chat['created']);
    chats.set(chat['id'], {
      id: chat['id'],
      name: wordsOf(chat['name']),
      title: wordsOf(chat['title']),
      agent: agentById(String(chat['agent']))?.id ?? 'claude',
      created,
      session: isSessionId(chat['session']) ? chat['session'] : null,
      earlier: Array.isArray(chat['earlier']) ? chat['earlier'].filter(isSessionId) : [],
      worked: chat['worked'] === true,
      pinned: chat['pinned'] === true,
      used: Math.max(created, timeOf(chat['used'])),
      carried: wordsOf(chat['carried']),
      model: wordsOf(chat['model']),
    });
  }
  return [...chats.values()].slice(-MAX_CHATS);
}

/**
 * The folders on disk say which chats there are. Those without a row get one, as long as there is room: a row that
 * exists has a name and a conversation to lose.
 */
export function matchFolders<Row extends { id: string }>(
  rows: readonly Row[],
  folders: readonly string[],
  make: (id: string) => Row,
): Row[] {
  const ids = new Set(folders.filter(isChatId));
  const kept = rows.filter(({ id }) => ids.delete(id));
  const added = [...ids].sort().slice(0, Math.max(0, MAX_CHATS - kept.length));
  return [...kept, ...added.map(make)];
}

type Ordered = Pick<ChatRecord, 'pinned' | 'used' | 'created'>;

/** Pinned ones first, then what was used last. */
export const inOrder = <Row extends Ordered>(rows: readonly Row[]): Row[] =>
  rows.toReversed().sort((a, b) => Number(b.pinned) - Number(a.pinned) || b.used - a.used || b.created - a.created);

/** As many as are kept: what is pinned, or was used of late, is not what makes room. */
export function withinLimit<Row extends Ordered>(rows: readonly Row[]): readonly Row[] {
  if (rows.length <= MAX_CHATS) return rows;
  const kept = new Set(inOrder(rows).slice(0, MAX_CHATS));
  return rows.filter((row) => kept.has(row));
}

/** The rows that there are now, new ones first, each where it stood before. */
export const inPlace = <Row>(before: readonly Row[], now: readonly Row[]): Row[] => [
  ...now.filter((row) => !before.includes(row)),
  ...before.filter((row) => now.includes(row)),
];

/** The row so many places away, around the ends; the first one for whoever stands in none. */
export function stepFrom<Row>(rows: readonly Row[], current: Row | null, step: number): Row | null {
  const at = current === null ? -1 : rows.indexOf(current);
  return (at < 0 ? rows[0] : rows.at((at + step) % rows.length)) ?? null;
}
