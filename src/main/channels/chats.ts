import type { chatAgent, chats } from '../../shared/channels/chats.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function chatHandlers(): Handlers<typeof chats> {
  return {
    root: notYet(''),
    create: cannotYet('start a chat'),
    list: notYet([]),
    remove: cannotYet('delete chats'),
    reveal: notYet(undefined),
  };
}

export function chatAgentHandlers(): Handlers<typeof chatAgent> {
  return {
    send: cannotYet('talk to an agent in a chat'),
    catalog: notYet({ models: [], servers: [], at: 0 }),
    mcp: cannotYet('change the servers of a chat'),
    pickFolders: notYet([]),
    history: notYet([]),
    codexThreads: notYet([]),
    codexLatest: notYet(null),
    interrupt: notYet(undefined),
    answer: notYet(undefined),
    setMode: notYet(undefined),
    setModel: notYet(undefined),
    setEffort: notYet(undefined),
    stop: notYet(undefined),
  };
}
