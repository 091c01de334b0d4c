import type { chatAgent, chats } from '../../shared/channels/chats.ts';
import { type ChatSendOptions, isChatEffort, isChatId, isChatMode, isChatModel } from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import { NO_PAGE } from '../chats/claude-servers.ts';
import type { Root } from '../root.ts';
import { isOn, textOf, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function chatHandlers({ chatFolders, chatAgents, codexAgents }: Root): Handlers<typeof chats> {
  return {
    async root() {
      const root = await chatFolders.rootPath();
      // With this question a page begins to listen.
      chatAgents.tellAgain();
      codexAgents.tellAgain();
      return root;
    },
    create: (id) => chatFolders.create(id),
    list: () => chatFolders.list(),
    remove(id, isBegun) {
      const remove = () => chatFolders.remove(id, isOn(isBegun));
      return chatAgents.whileStopped(id, () => codexAgents.whileStopped(id, remove));
    },
    reveal: (id) => void chatFolders.reveal(id),
  };
}

export function chatAgentHandlers({
  chatFolders,
  chatAgents,
  claudeCatalog,
  claudeServers,
  codexAgents,
  desktop,
  mcpBridge,
}: Root): Handlers<typeof chatAgent> {
  /** Each takes no notice of a chat that it does not carry. */
  const all = [chatAgents, codexAgents];
  return {
    send(chatId, text, options: unknown, images) {
      const asked = isRecord(options) ? options : {};
      const agents = asked['engine'] === 'codex' ? codexAgents : chatAgents;
      return agents.send(chatId, text, checkOptions(asked), images);
    },
    async catalog(chatId, folders, fresh, engine) {
      // Of the agent that does not carry the chat only the models matter: it is not started for its servers.
      const isCodex = engine === 'codex';
      const [catalog, others] = await Promise.all([
        isCodex ? codexAgents.catalog() : claudeCatalog.catalog(chatId, textsOf(folders), isOn(fresh)),
        isCodex ? claudeCatalog.modelList() : codexAgents.models(),
      ]);
      const models = isCodex ? [...others, ...catalog.models] : [...catalog.models, ...others];
      return { ...catalog, models };
    },
    async mcp(chatId, folders, server, action) {
      const acted = await claudeServers.act(chatId, textsOf(folders), server, action);
      if (!acted.ok || acted.url === null) return acted;
      const { servers, url } = acted;
      if (await desktop.openLink(url)) return { ok: true, servers, signingIn: true };
      return { ok: false, error: NO_PAGE, servers };
    },
    async pickFolders() {
      const { home: folder } = desktop.folders;
      const ask = { title: 'Add Folders', button: 'Add', pick: 'folder', several: true, folder } as const;
      return (await desktop.dialogs.files(ask)) ?? [];
    },
    history: (chatId, session, engine, isLast) =>
      (engine === 'codex' ? codexAgents : chatAgents).history(chatId, session, isOn(isLast)),
    codexThreads: (asked) => codexAgents.chatThreads(asked),
    codexLatest: (folder) => codexAgents.latest(folder),
    interrupt(chatId) {
      for (const agents of all) agents.interrupt(chatId);
      // Its folder has its name.
      mcpBridge.withdraw(chatId);
    },
    endJob: async (chatId, job, engine) =>
      (engine === 'codex' ? codexAgents : chatAgents).endJob(chatId, textOf(job) ?? ''),
    answer: (chatId, request, answer) => all.forEach((agents) => agents.answer(chatId, request, answer)),
    setMode: (chatId, mode) => chatAgents.setMode(chatId, mode),
    setModel: (chatId, model) => chatAgents.setModel(chatId, model),
    setEffort: (chatId, effort) => chatAgents.setEffort(chatId, effort),
    // A message that is sent meanwhile comes after that: else the chat would be left to others under its new agent.
    stop: (id, anyway) =>
      chatAgents.whileStopped(id, () => codexAgents.whileStopped(id, () => chatFolders.handOver(id), isOn(anyway))),
  };
}

function checkOptions({ id, session, model, effort, mode, folders, anyway }: Record<string, unknown>): ChatSendOptions {
  return {
    ...(isChatId(id) && { id }),
    session: textOf(session) ?? '',
    model: isChatModel(model) ? model : null,
    effort: isChatEffort(effort) ? effort : null,
    mode: isChatMode(mode) ? mode : 'default',
    folders: textsOf(folders),
    anyway: isOn(anyway),
  };
}
