import type { chatAgent, chats } from '../../shared/channels/chats.ts';
import { type ChatSendOptions, isChatEffort, isChatMode, isChatModel } from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Root } from '../root.ts';
import { isOn, textOf, textsOf } from './arguments.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function chatHandlers({ chatFolders, chatAgents }: Root): Handlers<typeof chats> {
  return {
    async root() {
      const root = await chatFolders.rootPath();
      // With this question a page begins to listen.
      chatAgents.tellAgain();
      return root;
    },
    create: (id) => chatFolders.create(id),
    list: () => chatFolders.list(),
    remove: (id) => chatAgents.whileStopped(id, () => chatFolders.remove(id)),
    reveal: (id) => void chatFolders.reveal(id),
  };
}

const talkToCodex = cannotYet('talk to Codex in a chat');

export function chatAgentHandlers({ chatAgents, claudeCatalog, claudeServers, desktop }: Root): Handlers<typeof chatAgent> {
  return {
    send(chatId, text, options: unknown, images) {
      const asked = isRecord(options) ? options : {};
      if (asked['engine'] === 'codex') return talkToCodex();
      return chatAgents.send(chatId, text, checkOptions(asked), images);
    },
    catalog: (chatId, folders, fresh) => claudeCatalog.catalog(chatId, textsOf(folders), isOn(fresh)),
    async mcp(chatId, folders, server, action) {
      const acted = await claudeServers.act(chatId, textsOf(folders), server, action);
      if (!acted.ok || acted.url === null) return acted;
      const { servers, url } = acted;
      if (await desktop.openLink(url)) return { ok: true, servers, signingIn: true };
      return { ok: false, error: 'The sign-in page could not be opened.', servers };
    },
    async pickFolders() {
      const { home: folder } = desktop.folders;
      const ask = { title: 'Add Folders', button: 'Add', pick: 'folder', several: true, folder } as const;
      return (await desktop.dialogs.files(ask)) ?? [];
    },
    history: async (chatId, session, engine) => (engine === 'codex' ? [] : chatAgents.history(chatId, session)),
    codexThreads: notYet([]),
    codexLatest: notYet(null),
    interrupt: (chatId) => chatAgents.interrupt(chatId),
    answer: (chatId, request, answer) => chatAgents.answer(chatId, request, answer),
    setMode: (chatId, mode) => chatAgents.setMode(chatId, mode),
    setModel: (chatId, model) => chatAgents.setModel(chatId, model),
    setEffort: (chatId, effort) => chatAgents.setEffort(chatId, effort),
    stop: (chatId) => chatAgents.stop(chatId),
  };
}

function checkOptions({ session, model, effort, mode, folders }: Record<string, unknown>): ChatSendOptions {
  return {
    session: textOf(session) ?? '',
    model: isChatModel(model) ? model : null,
    effort: isChatEffort(effort) ? effort : null,
    mode: isChatMode(mode) ? mode : 'default',
    folders: textsOf(folders),
  };
}
