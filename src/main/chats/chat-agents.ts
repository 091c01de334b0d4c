import { isDeepStrictEqual } from 'node:util';
import {
  type ChatEvent,
  type ChatImage,
  type ChatSendOptions,
  IMAGE_TYPES,
  isChatId,
  isSessionId,
  MAX_CHAT_IMAGE_BASE64,
  MAX_CHAT_IMAGES,
  type PermissionAnswer,
} from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { readRange } from '../agents/agent-files.ts';
import { findTranscript } from '../agents/claude-sessions.ts';
import { ClaudeChat, type ChatHost } from './claude-chat.ts';
import { ClaudeReader } from './claude-reader.ts';

const HISTORY_BYTES = 6 * 1024 * 1024;

/** Claude Code in the chats: a process for each chat in which something was said since the start. */
export class ChatAgents {
  #chats = new Map<string, ClaudeChat>();

  constructor(private host: ChatHost) {}

  async send(chatId: unknown, text: unknown, options: ChatSendOptions, images: unknown): Promise<Outcome> {
    const pictures = checkImages(images);
    if (typeof chatId !== 'string' || typeof text !== 'string' || (!text.trim() && pictures.length === 0))
      return { ok: false, error: 'Nothing to send.' };
    if (!isChatId(chatId)) return { ok: false, error: 'That is not a chat.' };
    return this.#chat(chatId).send(text, options, pictures);
  }

  interrupt(chatId: string): void {
    this.#chats.get(chatId)?.interrupt();
  }

  answer(chatId: string, request: string, answer: PermissionAnswer): void {
    this.#chats.get(chatId)?.answer(request, answer);
  }

  setMode(chatId: string, mode: unknown): void {
    this.#chats.get(chatId)?.setMode(mode);
  }

  setModel(chatId: string, model: unknown): void {
    this.#chats.get(chatId)?.setModel(model);
  }

  setEffort(chatId: string, effort: unknown): void {
    this.#chats.get(chatId)?.setEffort(effort);
  }

  /** Settles when the chat's agent has ended. */
  stop(chatId: string): Promise<void> {
    return this.whileStopped(chatId, async () => {});
  }

  /** Does something for which no agent may be in the chat's folder. */
  whileStopped<T>(chatId: string, job: () => Promise<T>): Promise<T> {
    return isChatId(chatId) ? this.#chat(chatId).whileStopped(job) : job();
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#chats.keys()].map((id) => this.stop(id)));
  }

  /** For a page that has just opened: every turn in progress. */
  tellAgain(): void {
    for (const chat of this.#chats.values()) chat.tellAgain();
  }

  /** The conversation so far; of a very long one the end. */
  async history(chatId: string, session: unknown): Promise<ChatEvent[]> {
    const events = isSessionId(session) ? await readTranscript(session) : [];
    const asked = this.#chats.get(chatId)?.asked;
    const last = events.findLast(({ kind }) => kind === 'user');
    // An agent that has only just started has not written it down yet.
    if (asked && (last ? !isDeepStrictEqual(last, asked) : events.length === 0)) events.push(asked);
    return events;
  }

  #chat(id: string): ClaudeChat {
    const chat = this.#chats.get(id) ?? new ClaudeChat(id, this.host);
    this.#chats.set(id, chat);
    return chat;
  }
}

async function readTranscript(session: string): Promise<ChatEvent[]> {
  const transcript = await findTranscript(session);
  if (!transcript) return [];
  const length = Math.min(transcript.size, HISTORY_BYTES);
  const text = await readRange(transcript.file, transcript.size - length, length);
  return new ClaudeReader().readLines(text ?? '');
}

/** Those pictures of a message that an agent takes. */
export function checkImages(images: unknown): ChatImage[] {
  const checked = (Array.isArray(images) ? images : []).flatMap((image) => {
    const { mediaType, data } = isRecord(image) ? image : {};
    const type = IMAGE_TYPES.find((known) => known === mediaType);
    if (!type || typeof data !== 'string' || data.length > MAX_CHAT_IMAGE_BASE64) return [];
    return /^[a-z0-9+/]+={0,2}$/i.test(data) ? [{ mediaType: type, data }] : [];
  });
  return checked.slice(0, MAX_CHAT_IMAGES);
}
