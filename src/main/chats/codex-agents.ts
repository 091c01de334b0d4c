import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  type ChatCatalog,
  type ChatEvent,
  type ChatModel,
  type CodexThread,
  isSessionId,
  type McpServerInfo,
} from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isRecent } from '../../shared/recent.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import type { ChatHost } from './claude-chat.ts';
import { readModels, readServers, serversSetUp, waitingServer } from './codex-catalog.ts';
import { CodexChat } from './codex-chat.ts';
import { readThread, titleOf } from './codex-reader.ts';
import { CodexServer } from './codex-server.ts';
import { DrivenChats } from './driven-chats.ts';
import { inTime } from './in-time.ts';

const MOST_CHATS = 200;
const MODELS_LAST = 10 * 60_000;
/** How long (ms) one waits for the slowest server. */
const SLOWEST_MS = 2_000;

interface CodexHost extends ChatHost {
  /** Where the server works: it belongs to no folder. */
  home: string;
  /** Of Tarvik, for Codex to know whom it talks to. */
  version: string;
  /** How long (ms) Codex may take to answer. */
  limit?: number;
}

/** Codex in the chats: one server for all of them, started by the first that needs it. */
export class CodexAgents extends DrivenChats<CodexChat> {
  #server: Promise<CodexServer | null> = Promise.resolve(null);
  #models: ChatModel[] = [];
  #modelsAt = -Infinity;
  #servers: Omit<ChatCatalog, 'models'> = { servers: [], at: 0 };
  /** What is being asked, for all who want to know it meanwhile. */
  #askingModels: Promise<void> | null = null;
  #askingServers: Promise<void> | null = null;

  constructor(private host: CodexHost) {
    super();
  }

  protected make(id: string): CodexChat {
    const { folders, emit } = this.host;
    const other = (id: string) => this.which((chat, other) => other !== id && chat.isWorking);
    return new CodexChat(id, { folders, emit, other, server: () => this.#ready() });
  }

  override async stopAll(): Promise<void> {
    await Promise.all([super.stopAll(), this.#server.then((server) => server?.stop())]);
  }

  async #ready(): Promise<CodexServer | null> {
    this.#server = this.#server.then((server) => (server?.takesRequests ? server : this.#start(server)));
    const server = await this.#server;
    return (await server?.ready) ? server : null;
  }

  async #start(old: CodexServer | null): Promise<CodexServer | null> {
    await old?.ended;
    const { home, version, limit = 30_000 } = this.host;
    try {
      const program = await this.host.program();
      return program === null ? null : new CodexServer(program, home, version, limit);
    } catch {
      return null;
    }
  }

  async #ask(method: string, params: object): Promise<Fields> {
    const server = await this.#ready();
    return server ? (await server.request(method, params)).result : {};
  }

  async #read(session: string, includeTurns: boolean): Promise<Fields | null> {
    return fieldsOf((await this.#ask('thread/read', { threadId: session, includeTurns }))['thread']);
  }

  async #newest(folder: string): Promise<Fields | null> {
    const { data } = await this.#ask('thread/list', { cwd: [folder], limit: 1 });
    return Array.isArray(data) ? fieldsOf(data[0]) : null;
  }

  /** The conversation so far. */
  async history(chatId: string, session: unknown, isLast: boolean): Promise<ChatEvent[]> {
    const thread = isSessionId(session) ? await this.#read(session, true) : null;
    const events = thread ? readThread(thread) : [];
    return (isLast && this.chat(chatId)?.complete(events)) || events;
  }

  /** The conversations of these chats: of one whose conversation is not known, the newest in its folder. */
  async chatThreads(chats: unknown): Promise<CodexThread[]> {
    const asked = (Array.isArray(chats) ? chats : []).slice(0, MOST_CHATS).filter(isRecord);
    const found = await Promise.all(asked.map((chat) => inTime(this.#threadOf(chat), () => null)));
    return found.filter((thread) => thread !== null);
  }

  async #threadOf({ id, session }: Fields): Promise<CodexThread | null> {
    if (typeof id !== 'string') return null;
    const own = this.chat(id)?.thread;
    const known = isSessionId(session) ? session : own;
    // Codex may not have written down yet what has only just begun.
    if (known) return threadOf((await this.#read(known, false)) ?? { id: own }, id);
    const folder = await this.host.folders.create(id);
    return folder.ok ? threadOf(await this.#newest(folder.path), id) : null;
  }

  /** The conversation that began last in a folder. */
  async latest(folder: unknown): Promise<CodexThread | null> {
    if (typeof folder !== 'string' || !isAbsolute(folder)) return null;
    const isFolder = await stat(folder).then(
      (found) => found.isDirectory(),
      () => false,
    );
    return isFolder ? threadOf(await this.#newest(folder), null) : null;
  }

  /** The models and servers that Codex offers. */
  async catalog(): Promise<ChatCatalog> {
    this.#askingServers ??= this.#askForServers().finally(() => (this.#askingServers = null));
    const [models] = await Promise.all([this.models(), inTime(this.#askingServers, () => {})]);
    return { models, ...this.#servers };
  }

  async models(): Promise<ChatModel[]> {
    if (this.#models.length === 0 || !isRecent(this.#modelsAt, MODELS_LAST)) {
      this.#askingModels ??= this.#askForModels().finally(() => (this.#askingModels = null));
      await inTime(this.#askingModels, () => {});
    }
    return this.#models;
  }

  async #askForModels(): Promise<void> {
    const models = readModels(await this.#ask('model/list', {}));
    if (models.length === 0) return;
    this.#models = models;
    this.#modelsAt = Date.now();
  }

  /** Codex tells of all of them once the slowest has connected or given up. Those that it is set up with can be asked alone. */
  async #askForServers(): Promise<void> {
    const setUp = this.#ask('config/read', {}).then(serversSetUp);
    const ask = async (which: object) => readServers(await this.#ask('mcpServerStatus/list', which), await setUp);
    const note = (servers: McpServerInfo[] | null) => {
      if (servers) this.#servers = { servers, at: Date.now() };
      return servers !== null;
    };
    const all = ask({}).then(note);
    if (await Promise.race([all, sleep(SLOWEST_MS, false, { ref: false })])) return;
    const coming = [...(await setUp)].map(([name, isOn]) => waitingServer(name, isOn));
    const known = new Map(coming.map((server) => [server.name, server]));
    const alone = [...known.values()].map(async ({ name, status }) => {
      const told = status === 'pending' && (await ask({ serverName: name }));
      for (const server of told || []) known.set(name, server);
      note([...known.values()]);
    });
    await Promise.race([all, Promise.all(alone)]);
  }
}

function threadOf(thread: Fields | null, chatId: string | null): CodexThread | null {
  const session = textIn(thread?.['id']);
  return thread && session ? { chatId, session, title: titleOf(thread) } : null;
}
