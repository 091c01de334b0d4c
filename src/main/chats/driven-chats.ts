import {
  type ChatImage,
  type ChatSendOptions,
  type ChatSent,
  isChatId,
  type PermissionAnswer,
} from '../../shared/chats.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { checkImages } from './message-parts.ts';

export const IN_TERMINAL = 'That conversation is still open in another terminal.';

/** `atWork` is another chat that would lose by it. */
export type Ended = Outcome<{ atWork?: string }>;

/** One chat as its agent's driver keeps it. */
export interface DrivenChat {
  send(text: string, options: ChatSendOptions, images: ChatImage[]): Promise<ChatSent>;
  interrupt(): void;
  /** Ends one thing that the agent runs in the background. */
  endJob(job: string): Promise<Outcome>;
  /** Answers what the agent waits to hear, once. */
  answer(request: string, answer: PermissionAnswer): void;
  /**
   * Ends the agent's work in it, and does something before any may begin again. It fails where that does not end.
   * @param anyway it ends, even if others lose by that
   */
  whileStopped(job: () => Promise<Outcome>, anyway: boolean): Promise<Ended>;
  tellAgain(): void;
}

/** The chats that one kind of agent carries. */
export abstract class DrivenChats<Chat extends DrivenChat> {
  #chats = new Map<string, Chat>();

  protected abstract make(id: string): Chat;

  async send(chatId: unknown, text: unknown, options: ChatSendOptions, images: unknown): Promise<ChatSent> {
    const pictures = checkImages(images);
    if (typeof chatId !== 'string' || typeof text !== 'string' || (!text.trim() && pictures.length === 0))
      return { ok: false, error: 'Nothing to send.' };
    if (!isChatId(chatId)) return { ok: false, error: 'That is not a chat.' };
    return this.anyChat(chatId).send(text, { ...options, id: options.id ?? crypto.randomUUID() }, pictures);
  }

  interrupt(chatId: string): void {
    this.chat(chatId)?.interrupt();
  }

  async endJob(chatId: string, job: string): Promise<Outcome> {
    return this.chat(chatId)?.endJob(job) ?? { ok: true };
  }

  answer(chatId: string, request: string, answer: PermissionAnswer): void {
    this.chat(chatId)?.answer(request, answer);
  }

  /** Settles when nothing of the agent is at work in the chat. */
  stop(chatId: string, anyway = false): Promise<Ended> {
    return this.whileStopped(chatId, async () => ({ ok: true }), anyway);
  }

  /** Does something for which no agent may be in the chat's folder. */
  whileStopped(chatId: string, job: () => Promise<Outcome>, anyway = false): Promise<Ended> {
    return isChatId(chatId) ? this.anyChat(chatId).whileStopped(job, anyway) : job();
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#chats.keys()].map((id) => this.stop(id)));
  }

  /** For a page that has just opened: every turn in progress. */
  tellAgain(): void {
    for (const chat of this.#chats.values()) chat.tellAgain();
  }

  /** The first of which something is true. */
  protected which(is: (chat: Chat, id: string) => boolean): string | undefined {
    return [...this.#chats].find(([id, chat]) => is(chat, id))?.[0];
  }

  protected chat(id: string): Chat | undefined {
    return this.#chats.get(id);
  }

  /** Also one that nothing was said in yet. */
  anyChat(id: string): Chat {
    const chat = this.#chats.get(id) ?? this.make(id);
    this.#chats.set(id, chat);
    return chat;
  }
}
