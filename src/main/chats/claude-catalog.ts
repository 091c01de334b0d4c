import { setTimeout as sleep } from 'node:timers/promises';
import {
  type ChatCatalog,
  type ChatModel,
  isChatEffort,
  isChatId,
  isChatModel,
  MCP_STATUSES,
  type McpServerInfo,
} from '../../shared/chats.ts';
import { isRecent } from '../../shared/recent.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import type { JsonFile } from '../profile/json-file.ts';
import type { ClaudeChat } from './claude-chat.ts';
import { ClaudeProcess } from './claude-process.ts';
import { inTime } from './in-time.ts';
import { mcpError, parseMcpTools } from './mcp-servers.ts';
import { checkFolders } from './message-parts.ts';

const MODELS_KEPT = 10 * 60_000;
const SERVERS_KEPT = 30_000;
/** How long (ms) one waits for servers that are connecting: short of what the page waits for the others. */
const SETTLE_LIMIT = 4_500;
const SETTLE_STEP = 250;

export interface CatalogHost {
  program(): Promise<string | null>;
  chat(id: string): ClaudeChat;
  /** The folder of all chats, for what concerns none of them. */
  root(): Promise<string>;
  /** The chats in which somebody switched a server: Claude Code keeps that for their folder alone. */
  switched: Pick<JsonFile<string[]>, 'read' | 'update'>;
}

type Known<T> = { list: T[]; at: number };
type Servers = Known<McpServerInfo>;
/** A question that all share who ask meanwhile. `told` has the chats that know by now who is still connecting. */
type Probe = { first: Promise<unknown>; end: Promise<Servers>; told: Set<string> };

const isPending = ({ status }: McpServerInfo) => status === 'pending';

/**
 * What Claude Code offers: its models, and the servers that each chat has. The chat's agent is asked, and where none
 * runs one that is started for that and hears no message.
 */
export class ClaudeCatalog {
  #models: Known<ChatModel> = { list: [], at: 0 };
  #servers = new Map<string, Servers>();
  #probes = new Map<string, Probe>();
  #modelQuestion: Promise<void> | null = null;
  #outside: ClaudeProcess | null = null;

  constructor(private host: CatalogHost) {}

  /**
   * Answers with what is known while the rest is still coming; whoever asks again then hears how it ended.
   * @param fresh the end at once, also when that was asked a moment ago
   */
  async catalog(chatId: unknown, folders: string[], fresh: boolean): Promise<ChatCatalog> {
    if (!isChatId(chatId)) return { models: [], servers: [], at: 0 };
    const extra = await checkFolders(folders);
    const key = await this.keyOf(chatId, extra);
    const { list: servers, at } = await inTime(this.#read(chatId, extra, key, fresh), () => this.#known(key));
    return { models: this.#models.list, servers, at };
  }

  /** The models, for an agent that is started outside the chats. */
  async modelList(): Promise<ChatModel[]> {
    if (!isRecent(this.#models.at, MODELS_KEPT)) {
      this.#modelQuestion ??= this.#askOutside().finally(() => (this.#modelQuestion = null));
      await inTime(this.#modelQuestion, () => {});
    }
    return this.#models.list;
  }

  async stop(): Promise<void> {
    await this.#outside?.stop();
  }

  /** Chats that were given the same folders have the same servers, until somebody switches one of them in a chat. */
  async keyOf(chatId: string, folders: string[]): Promise<string> {
    const isSwitched = (await this.host.switched.read()).includes(chatId);
    return [isSwitched ? chatId : '', ...folders.toSorted()].join('\0');
  }

  /** Asks for the servers until they are as they should be, or as long as anybody waits for that. */
  async settle(
    claude: ClaudeProcess,
    key: string,
    isSettled: (servers: McpServerInfo[]) => boolean,
    limit = SETTLE_LIMIT,
  ): Promise<McpServerInfo[]> {
    const until = performance.now() + limit;
    for (;;) {
      const answer = await claude.ask({ subtype: 'mcp_status' });
      if (!answer.ok) return this.#known(key).list;
      const list = parseServers(answer.response);
      this.note(key, list);
      if (isSettled(list) || performance.now() >= until) return list;
      await sleep(SETTLE_STEP);
    }
  }

  note(key: string, list: McpServerInfo[]): void {
    this.#servers.set(key, { list, at: Date.now() });
  }

  /** Something has changed for all chats. */
  forgetServers(): void {
    this.#servers.clear();
  }

  /** The first question to a helper. False: it does not answer, and will not answer others. */
  async askModels(claude: ClaudeProcess): Promise<boolean> {
    const answer = await claude.ask({ subtype: 'initialize' });
    const list = answer.ok ? parseModels(answer.response) : [];
    if (list.length > 0) this.#models = { list, at: Date.now() };
    return answer.ok;
  }

  #known(key: string): Servers {
    return this.#servers.get(key) ?? { list: [], at: 0 };
  }

  async #read(chatId: string, folders: string[], key: string, fresh: boolean): Promise<Servers> {
    const knowsModels = isRecent(this.#models.at, MODELS_KEPT);
    const agent = knowsModels ? this.host.chat(chatId).process : null;
    const answer = await agent?.ask({ subtype: 'mcp_status' });
    if (answer?.ok) return { list: parseServers(answer.response), at: Date.now() };
    const known = this.#known(key);
    let probe = this.#probes.get(key);
    if (!probe && !fresh && knowsModels && isRecent(known.at, SERVERS_KEPT)) return known;
    probe ??= this.#probe(chatId, folders, key);
    if (!fresh && !probe.told.has(chatId)) {
      probe.told.add(chatId);
      if (known.at === 0) await Promise.race([probe.first, probe.end]);
      return this.#known(key);
    }
    return probe.end;
  }

  #probe(chatId: string, folders: string[], key: string): Probe {
    let hasList = () => {};
    const first = new Promise<void>((resolve) => (hasList = resolve));
    const end = this.#askHelper(chatId, folders, key, hasList)
      .catch(() => this.#known(key))
      .finally(() => this.#probes.delete(key));
    const probe = { first, end, told: new Set<string>() };
    this.#probes.set(key, probe);
    return probe;
  }

  async #askHelper(chatId: string, folders: string[], key: string, hasList: () => void): Promise<Servers> {
    const began = performance.now();
    const chat = this.host.chat(chatId);
    const claude = await chat.inTurn(() => chat.startHelper(folders));
    if (typeof claude === 'string') return this.#known(key);
    try {
      if (!(await this.askModels(claude))) return this.#known(key);
      const isSettled = (servers: McpServerInfo[]) => (hasList(), !servers.some(isPending));
      await this.settle(claude, key, isSettled, began + SETTLE_LIMIT - performance.now());
      return this.#known(key);
    } finally {
      void claude.stop();
    }
  }

  async #askOutside(): Promise<void> {
    const [program, root] = await Promise.all([this.host.program(), this.host.root()]);
    if (program === null) return;
    const claude = new ClaudeProcess(program, root, [], [], () => {});
    this.#outside = claude;
    await this.askModels(claude);
    void claude.stop();
  }
}

function parseModels({ models }: Fields): ChatModel[] {
  return (Array.isArray(models) ? models : []).flatMap((model): ChatModel[] => {
    const { value, displayName, description, supportsEffort, supportedEffortLevels: levels } = fieldsOf(model) ?? {};
    if (typeof value !== 'string' || (value !== 'default' && !isChatModel(value))) return [];
    return [
      {
        engine: 'claude',
        value: value === 'default' ? null : value,
        label: textIn(displayName) ?? value,
        description: textIn(description) ?? '',
        efforts: supportsEffort === true && Array.isArray(levels) ? levels.filter(isChatEffort) : [],
      },
    ];
  });
}

export function parseServers({ mcpServers }: Fields): McpServerInfo[] {
  return (Array.isArray(mcpServers) ? mcpServers : []).flatMap((server): McpServerInfo[] => {
    const { name, status, tools, scope, error } = fieldsOf(server) ?? {};
    if (typeof name !== 'string') return [];
    return [
      {
        name,
        status: MCP_STATUSES.find((known) => known === status) ?? 'failed',
        tools: parseMcpTools(Array.isArray(tools) ? tools : []),
        scope: textIn(scope),
        error: mcpError(error),
      },
    ];
  });
}
