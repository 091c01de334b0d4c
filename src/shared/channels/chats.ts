import type {
  ChatCatalog,
  ChatEngine,
  ChatEvent,
  ChatImage,
  ChatSendOptions,
  ChatSent,
  CodexThread,
  McpAction,
  McpOutcome,
  PermissionAnswer,
} from '../chats.ts';
import type { Outcome } from '../outcome.ts';
import { event, message, request } from './kinds.ts';

type ChatId = string;

export const chats = {
  root: request<() => string>('chats:root'),
  create: request<(id: ChatId) => Outcome<{ path: string }>>('chats:create'),
  list: request<() => ChatId[]>('chats:list'),
  /** @param isBegun something was said in it: its folder can then be got back, also an empty one */
  remove: request<(id: ChatId, isBegun: boolean) => Outcome>('chats:remove'),
  reveal: message<(id: ChatId) => void>('chats:reveal'),
};

export const chatAgent = {
  send: request<
    (
      chatId: ChatId,
      text: string,
      options: Partial<ChatSendOptions> & { engine?: ChatEngine },
      images: ChatImage[],
    ) => ChatSent
  >('chatAgent:send'),
  catalog:
    request<(chatId: ChatId, folders: string[], fresh: boolean, engine: ChatEngine) => ChatCatalog>(
      'chatAgent:catalog',
    ),
  mcp: request<(chatId: ChatId, folders: string[], server: string, action: McpAction) => McpOutcome>('chatAgent:mcp'),
  pickFolders: request<() => string[]>('chatAgent:pickFolders'),
  /** @param isLast the chat goes on with this conversation: what its agent has not written down yet is told, too */
  history:
    request<(chatId: ChatId, session: string, engine: ChatEngine, isLast: boolean) => ChatEvent[]>('chatAgent:history'),
  codexThreads: request<(chats: { id: ChatId; session: string }[]) => CodexThread[]>('chatAgent:codexThreads'),
  codexLatest: request<(folder: string) => CodexThread | null>('chatAgent:codexLatest'),
  interrupt: message<(chatId: ChatId) => void>('chatAgent:interrupt'),
  /** Ends one of those things that the agent runs in the background. */
  endJob: request<(chatId: ChatId, job: string, engine: ChatEngine) => Outcome>('chatAgent:endJob'),
  answer: message<(chatId: ChatId, request: string, answer: PermissionAnswer) => void>('chatAgent:answer'),
  setMode: message<(chatId: ChatId, mode: string) => void>('chatAgent:setMode'),
  setModel: message<(chatId: ChatId, model: string | null) => void>('chatAgent:setModel'),
  setEffort: message<(chatId: ChatId, effort: string | null) => void>('chatAgent:setEffort'),
  /**
   * Done when nobody is in the chat's conversation any more, and another agent may go on with it. It fails where one
   * stays: `atWork` is a chat that would lose its answer by the end of that, unless it is to end `anyway`.
   */
  stop: request<(chatId: ChatId, anyway?: boolean) => Outcome<{ atWork?: ChatId }>>('chatAgent:stop'),
  onEvents: event<(chatId: ChatId, events: ChatEvent[]) => void, [{ chatId: ChatId; events: ChatEvent[] }]>(
    'chatAgent:events',
    ({ chatId, events }) => [chatId, events],
  ),
};
