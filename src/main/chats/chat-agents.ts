import { type ChatEvent, isSessionId } from '../../shared/chats.ts';
import { readRange } from '../agents/agent-files.ts';
import { findTranscript } from '../agents/claude-records.ts';
import { ClaudeChat, type ChatHost } from './claude-chat.ts';
import { ClaudeReader } from './claude-reader.ts';
import { DrivenChats } from './driven-chats.ts';

const HISTORY_BYTES = 6 * 1024 * 1024;
/** Further back than that nobody reads for the sake of pictures. */
const MOST_BYTES = 8 * HISTORY_BYTES;
/** About what a page gets to see of one line, however long that is. */
const LINE_BYTES = 32 * 1024;

/** Claude Code in the chats: a process for each chat in which something was said since the start. */
export class ChatAgents extends DrivenChats<ClaudeChat> {
  constructor(private host: ChatHost) {
    super();
  }

  protected make(id: string): ClaudeChat {
    return new ClaudeChat(id, this.host);
  }

  setMode(chatId: string, mode: unknown): void {
    this.chat(chatId)?.setMode(mode);
  }

  setModel(chatId: string, model: unknown): void {
    this.chat(chatId)?.setModel(model);
  }

  setEffort(chatId: string, effort: unknown): void {
    this.chat(chatId)?.setEffort(effort);
  }

  /** The conversation so far; of a very long one the end. */
  async history(chatId: string, session: unknown, isLast: boolean): Promise<ChatEvent[]> {
    const chat = isLast ? this.chat(chatId) : undefined;
    // A page that has only just opened may not know yet that its agent has begun another one.
    const sessions = new Set([session, chat?.session ?? session]);
    const read = [...sessions].map((session) => (isSessionId(session) ? readTranscript(session) : []));
    const events = (await Promise.all(read)).flat();
    return chat?.complete(events) ?? events;
  }
}

/** A few pictures weigh as much as all that was said: where they fill the end, more of it is read. */
async function readTranscript(session: string): Promise<ChatEvent[]> {
  const transcript = await findTranscript(session);
  if (!transcript) return [];
  const { file, size } = transcript;
  for (let length = HISTORY_BYTES; ; length *= 2) {
    const text = (await readRange(file, Math.max(0, size - length), Math.min(size, length))) ?? '';
    const isEnough = length >= Math.min(size, MOST_BYTES) || saidIn(text) > HISTORY_BYTES / 2;
    if (isEnough) return new ClaudeReader().readLines(text);
  }
}

const saidIn = (text: string): number =>
  text.split('\n').reduce((sum, { length }) => sum + Math.min(length, LINE_BYTES), 0);
