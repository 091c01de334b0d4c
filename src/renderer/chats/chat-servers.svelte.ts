/** The MCP servers that the agent of one chat has, and what is being done to them. */
import type { McpAction, McpOutcome, McpServerInfo } from '../../shared/chats.ts';
import { isRecent } from '../../shared/recent.ts';
import type { AgentModels } from '../agents/agent-models.svelte.ts';
import type { Chat } from './chat.svelte.ts';

/** What was heard longer ago (ms) is asked again. */
const RECENT = 30_000;
const NO_REASON = 'That did not work.';

type ServerAct = { error: string | null; signingIn: boolean };

export class ChatServers {
  /** Null as long as nobody could tell. */
  list = $state.raw<readonly McpServerInfo[] | null>(null);
  isReading = $state(false);
  /** By server, what is being done to it. */
  acts = $state.raw<ReadonlyMap<string, McpAction>>(new Map());
  #readAt = 0;
  /** A list that was asked for before somebody changed a server is old when it comes. */
  #changes = 0;

  constructor(private chat: Chat) {}

  get #isOld(): boolean {
    return !isRecent(this.#readAt, RECENT);
  }

  /** Asks what the agent offers. @param fresh also when it has said that a moment ago */
  async read(models: AgentModels, fresh = false): Promise<void> {
    if (this.isReading || (!fresh && !this.#isOld)) return;
    this.isReading = true;
    try {
      await this.#ask(models, fresh);
      // What comes at once may be old, or without those that are still connecting.
      if (this.#isOld || this.list?.some(({ status }) => status === 'pending')) await this.#ask(models, false);
    } catch {
      // What is known stays.
    } finally {
      this.isReading = false;
    }
  }

  async #ask(models: AgentModels, fresh: boolean): Promise<void> {
    const { id, choices, engine } = this.chat;
    const changes = this.#changes;
    const catalog = await tarvik.chatAgent.catalog(id, [...choices.folders], fresh, engine);
    models.note(catalog.models);
    if (engine !== this.chat.engine) return this.#ask(models, fresh);
    if (catalog.at === 0 || changes !== this.#changes) return;
    this.list = catalog.servers;
    this.#readAt = catalog.at;
  }

  /** Another agent is to answer in the chat. */
  forget(): void {
    this.list = null;
    this.#readAt = 0;
  }

  async act(server: string, action: McpAction): Promise<ServerAct> {
    if (this.chat.engine !== 'claude')
      return { error: 'GPT chats use the servers set up for Codex.', signingIn: false };
    const before = this.list;
    this.#note(server, action);
    if (action === 'enable') this.#show(server, 'pending');
    if (action === 'disable') this.#show(server, 'disabled');
    const { id, choices } = this.chat;
    const outcome = await tarvik.chatAgent
      .mcp(id, [...choices.folders], server, action)
      .catch((): McpOutcome => ({ ok: false, error: NO_REASON }));
    this.#note(server, null);
    const known = before?.find(({ name }) => name === server);
    if (outcome.servers) this.#take(outcome.servers);
    else if (!outcome.ok && known) this.#show(server, known.status);
    const signingIn = outcome.ok && outcome.signingIn === true;
    // Whoever looks again wants to know what came of it.
    if (signingIn) this.#readAt = 0;
    return { error: outcome.ok ? null : outcome.error || NO_REASON, signingIn };
  }

  /** Those that somebody is changing stay as they are shown. */
  #take(servers: readonly McpServerInfo[]): void {
    const shown = (info: McpServerInfo) =>
      (this.acts.has(info.name) && this.list?.find((other) => other.name === info.name)) || info;
    this.list = servers.map(shown);
    this.#readAt = Date.now();
  }

  #show(server: string, status: McpServerInfo['status']): void {
    this.list = this.list?.map((info) => (info.name === server ? { ...info, status } : info)) ?? null;
  }

  #note(server: string, action: McpAction | null): void {
    this.#changes++;
    const acts = new Map(this.acts);
    if (action) acts.set(server, action);
    else acts.delete(server);
    this.acts = acts;
  }
}
