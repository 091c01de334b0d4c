import { setTimeout as sleep } from 'node:timers/promises';
import { isChatId, isMcpAction, type McpAction, type McpServerInfo } from '../../shared/chats.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { type CatalogHost, type ClaudeCatalog, parseServers } from './claude-catalog.ts';
import type { ClaudeChat } from './claude-chat.ts';
import type { ClaudeAnswer, ClaudeProcess } from './claude-process.ts';
import { checkFolders } from './message-parts.ts';

/** How long (ms) the person has in the browser, and how often one looks whether that is done. */
const SIGN_IN_LIMIT = 5 * 60_000;
const SIGN_IN_STEP = 3_000;
/** How long (ms) a server may take to connect: a little more than Claude Code itself gives it. */
const CONNECT_LIMIT = 35_000;
const LONGEST_NAME = 200;
/** Twice as many as the page lists. */
const MAX_CHATS = 400;

const BUSY = 'Claude Code connects servers only between two answers. Try again when it stops.';
export const NO_PAGE = 'The sign-in page could not be opened.';

const REQUESTS: Record<McpAction, object> = {
  enable: { subtype: 'mcp_toggle', enabled: true },
  disable: { subtype: 'mcp_toggle', enabled: false },
  reconnect: { subtype: 'mcp_reconnect' },
  signIn: { subtype: 'mcp_authenticate' },
};

/** `url` is where the person signs in. */
type Acted = Outcome<{ servers: McpServerInfo[]; url: string | null }>;

/** Claude Code, started for all that is changed in one chat at the same time: another one would not know of it. */
interface Helper {
  claude: ClaudeProcess;
  ready: Promise<boolean>;
  users: number;
}

/** Who was asked: the chat's agent, else a helper; and where the catalogue keeps what it has. */
type Asked = Outcome<{ claude: ClaudeProcess; helper: Helper | null; key: string }>;
type Wish = { server: string; action: McpAction };

const isSwitch = (action: McpAction) => action === 'enable' || action === 'disable';

/** Changes the servers that Claude Code has in a chat. */
export class ClaudeServers {
  #helpers = new Map<ClaudeChat, Helper>();

  constructor(
    private host: Pick<CatalogHost, 'chat' | 'switched'>,
    private catalog: ClaudeCatalog,
  ) {}

  async act(chatId: unknown, folders: string[], server: unknown, action: unknown): Promise<Acted> {
    const isNamed = typeof server === 'string' && server.trim() !== '' && server.length <= LONGEST_NAME;
    if (!isChatId(chatId) || !isNamed || !isMcpAction(action)) return { ok: false, error: 'Nothing to do.' };
    const chat = this.host.chat(chatId);
    const wish = { server, action };
    const { asked, answer } = await chat.inTurn(async () => {
      const asked = await this.#begin(chat, chatId, folders, action);
      const answer = asked.ok ? this.#ask(asked, wish) : Promise.resolve(asked);
      // A message that is sent meanwhile waits: the chat's agent would not hear whoever wants to stop it, and a new one
      // would start with the servers as they were.
      if (isSwitch(action) || (asked.ok && !asked.helper)) await answer;
      return { asked, answer };
    });
    if (!asked.ok) return { ok: false, error: asked.error };
    try {
      return await this.#finish(chat, asked, await answer, wish);
    } finally {
      if (asked.helper) this.#leave(chat, asked.helper);
    }
  }

  /** To be called in turn. */
  async #begin(chat: ClaudeChat, chatId: string, folders: string[], action: McpAction): Promise<Asked> {
    if (chat.isWorking && action !== 'disable') return { ok: false, error: BUSY };
    const extra = await checkFolders(folders);
    if (isSwitch(action))
      await this.host.switched.update((ids) => (ids.includes(chatId) ? ids : [...ids, chatId].slice(-MAX_CHATS)));
    const key = await this.catalog.keyOf(chatId, extra);
    if (chat.process) return { ok: true, claude: chat.process, helper: null, key };
    let helper = this.#helpers.get(chat);
    if (!helper) {
      const claude = await chat.startHelper(extra);
      if (typeof claude === 'string') return { ok: false, error: claude };
      helper = { claude, ready: this.catalog.askModels(claude), users: 0 };
      this.#helpers.set(chat, helper);
      void claude.ended.then(() => this.#forget(chat, helper!));
    }
    helper.users++;
    return { ok: true, claude: helper.claude, helper, key };
  }

  async #ask({ claude, helper, key }: Asked & { ok: true }, { server, action }: Wish): Promise<ClaudeAnswer> {
    if (helper) {
      if (!(await helper.ready)) return { ok: false, error: 'Claude Code did not answer.' };
      // One that hangs is switched off for that.
      if (action !== 'disable')
        await this.catalog.settle(claude, key, (servers) => statusOf(server, servers) !== 'pending');
    }
    return claude.ask({ ...REQUESTS[action], serverName: server }, CONNECT_LIMIT);
  }

  async #finish(
    chat: ClaudeChat,
    { claude, helper, key }: Asked & { ok: true },
    answer: ClaudeAnswer,
    { server, action }: Wish,
  ): Promise<Acted> {
    const url = action === 'signIn' && answer.ok ? webAddress(answer.response['authUrl']) : null;
    const servers = await this.catalog.settle(claude, key, (servers) => {
      const status = statusOf(server, servers);
      // It agrees to a switch before its status shows that. Whoever is to sign in does not wait.
      const isDone = status !== 'pending' && (!isSwitch(action) || (status === 'disabled') === (action === 'disable'));
      return !answer.ok || url !== null || isDone;
    });
    if (!answer.ok) return { ok: false, error: answer.error.trim().split('\n', 1)[0]!, servers };
    if (action === 'signIn' && url === null && statusOf(server, servers) === 'needs-auth')
      return { ok: false, error: NO_PAGE, servers };
    if (url !== null && helper && answer.response['callbackExpected'] === true) void this.#hold(chat, helper, server);
    if (action !== 'disable') return { ok: true, servers, url };
    const isOff = ({ name }: McpServerInfo) => name === server;
    const shown = servers.map((info) => (isOff(info) ? { ...info, status: 'disabled' as const, tools: [] } : info));
    this.catalog.note(key, shown);
    return { ok: true, servers: shown, url };
  }

  #leave(chat: ClaudeChat, helper: Helper): void {
    if (--helper.users > 0) return;
    this.#forget(chat, helper);
    void helper.claude.stop();
  }

  #forget(chat: ClaudeChat, helper: Helper): void {
    if (this.#helpers.get(chat) === helper) this.#helpers.delete(chat);
  }

  /** The browser comes back to the one who sent it there. */
  async #hold(chat: ClaudeChat, helper: Helper, server: string): Promise<void> {
    helper.users++;
    const until = performance.now() + SIGN_IN_LIMIT;
    let isSignedIn = false;
    while (!isSignedIn && performance.now() < until && this.#helpers.get(chat) === helper) {
      await sleep(SIGN_IN_STEP, null, { ref: false });
      const answer = await helper.claude.ask({ subtype: 'mcp_status' });
      const status = answer.ok ? statusOf(server, parseServers(answer.response)) : 'needs-auth';
      isSignedIn = status === undefined || status === 'connected';
    }
    this.#leave(chat, helper);
    if (!isSignedIn) return;
    this.catalog.forgetServers();
    // It was started meanwhile, and found the server closed.
    await chat.atRest(async () => {
      await chat.process?.ask({ ...REQUESTS.reconnect, serverName: server }, CONNECT_LIMIT);
    });
  }
}

/** What is written down of the chats in which somebody switched a server. */
export const chatsIn = (found: unknown): string[] => (Array.isArray(found) ? found.filter(isChatId) : []);

const statusOf = (server: string, servers: McpServerInfo[]) => servers.find(({ name }) => name === server)?.status;

/** What is no web address would be opened by some other program. */
const webAddress = (value: unknown): string | null =>
  typeof value === 'string' && /^https?:\/\//i.test(value) && URL.canParse(value) ? value : null;
