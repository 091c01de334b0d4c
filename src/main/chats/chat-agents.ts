import { type ChatEvent, isSessionId } from '../../shared/chats.ts';
import { readRange } from '../agents/agent-files.ts';
import { findTranscript } from '../agents/claude-sessions.ts';
import { ClaudeChat, type ChatHost } from './claude-chat.ts';
import { ClaudeReader } from './claude-reader.ts';
import { DrivenChats } from './driven-chats.ts';

const HISTORY_BYTES = 6 * 1024 * 1024;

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
  async history(chatId: string, session: unknown): Promise<ChatEvent[]> {
    const events = isSessionId(session) ? await readTranscript(session) : [];
    return this.chat(chatId)?.complete(events) ?? events;
  }
}

async function readTranscript(session: string): Promise<ChatEvent[]> {
  const transcript = await findTranscript(session);
  if (!transcript) return [];
  const length = Math.min(transcript.size, HISTORY_BYTES);
  const text = await readRange(transcript.file, transcript.size - length, length);
  return new ClaudeReader().readLines(text ?? '');
}
