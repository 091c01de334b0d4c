/**
 * Chats with agents that can only be talked to on a screen of their own. Each has a shell in its folder, and that stands
 * in no pane: the chat shows it.
 */
import { SvelteMap } from 'svelte/reactivity';
import { type Agent, agentById } from '../../shared/agents.ts';
import { isChatId } from '../../shared/chats.ts';
import { inside } from '../../shared/paths.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { readJson, writeText } from '../state/storage.ts';
import { firstPrompt } from '../terminals/first-prompt.ts';
import { startAgentAtPrompt, startAgentInShell, unsentIn } from '../terminals/sessions.ts';
import { hasAgent, type Shell } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { type ChatStatus, shellStatus } from './chat-status.ts';
import type { Chat } from './chat.svelte.ts';

/** The chats that have a shell, which the next launch starts again. */
const OPEN_KEY = 'tarvik.chats.open';
/** An agent that has not come by then never will. */
const COMING_MS = 15_000;

export class ChatShells {
  /** By chat whose agent is on its way: whether its shell has been told to run it. */
  readonly #starting = new SvelteMap<string, Promise<boolean>>();
  readonly #ending = new Set<string>();
  /** Chats whose agent was at work at the last look. */
  #working = new Set<string>();
  #isRestored = false;
  #stored = '';

  constructor(
    private notice: Notice,
    private sections: Sections,
    private terminals: Terminals,
  ) {}

  /** The one in which the agent runs comes first. */
  of({ id }: Pick<Chat, 'id'>): Shell[] {
    const { chatsRoot, shells } = this.terminals;
    if (chatsRoot === '') return [];
    const here = shells.filter(({ cwd }) => inside(cwd, `${chatsRoot}/${id}`));
    return [...here.filter(hasAgent), ...here.filter((shell) => !hasAgent(shell))];
  }

  status(chat: Chat): ChatStatus {
    return shellStatus(this.of(chat)[0], this.#starting.has(chat.id));
  }

  /** Runs the chat's agent, unless that is there or on its way. */
  async begin(chat: Chat, mayStart = async () => true): Promise<void> {
    const { id } = chat;
    const agent = agentById(chat.agent);
    if (!agent || this.#starting.has(id) || this.#ending.has(id) || this.of(chat)[0]?.agent) return;
    const started = mayStart().then((may) => may && this.#start(chat, agent));
    this.#starting.set(id, started);
    const forget = () => this.#starting.get(id) === started && this.#starting.delete(id);
    if (await started.catch(() => false)) setTimeout(forget, COMING_MS);
    else forget();
  }

  async #start(chat: Chat, agent: Agent): Promise<boolean> {
    const [known] = this.of(chat);
    // The command would take the place of what somebody has begun to type.
    if (known) return !unsentIn(known.id).text && startAgentAtPrompt(known.id, agent.command);
    const folder = await answered(() => tarvik.chats.create(chat.id));
    if (!folder.ok) {
      this.notice.refuse(folder.error);
      return false;
    }
    const shell = await this.terminals.newChatTerminal(folder.path, chat.label);
    if (shell === null) return false;
    this.#store();
    void firstPrompt(shell).then(() => startAgentInShell(shell, agent.command));
    return true;
  }

  /** Ends its shells, and is done when nothing writes into its folder any more. */
  async end(chat: Chat): Promise<void> {
    this.#ending.add(chat.id);
    await this.#starting.get(chat.id)?.catch(() => {});
    const ending = this.of(chat).map(({ id }) => id);
    if (ending.length > 0) await this.terminals.endTerminals(ending).catch(() => {});
  }

  /** Its folder is gone, or could not be removed: then it may be started again. */
  ended(chat: Chat): void {
    this.#starting.delete(chat.id);
    this.#ending.delete(chat.id);
    this.#store();
  }

  /** Starts the agents again that the last launch ended with, one after another and out of sight. */
  async restore(chats: readonly Chat[]): Promise<void> {
    if (this.#isRestored) return;
    const stored = readJson(OPEN_KEY);
    const open = new Set(Array.isArray(stored) ? stored.filter(isChatId) : []);
    for (const chat of chats.filter(({ id, isDrawn }) => open.has(id) && !isDrawn)) {
      if (!this.sections.quitting && this.of(chat).length === 0) await this.begin(chat);
    }
    this.#isRestored = true;
    this.#store();
  }

  /** After a look at what runs in the shells. Answers the chats whose agent has finished what it was at. */
  note(chats: readonly Chat[]): Chat[] {
    const running = chats.filter((chat) => this.of(chat)[0]?.agent);
    for (const { id } of running) this.#starting.delete(id);
    const working = new Set(running.filter((chat) => this.of(chat)[0]!.screen?.working).map(({ id }) => id));
    const settled = chats.filter(({ id }) => this.#working.has(id) && !working.has(id));
    this.#working = working;
    this.#store();
    return settled;
  }

  #store(): void {
    const { chatsRoot, shells } = this.terminals;
    // Until all are started again the list of the last launch holds; and shells that end with the program stay on it.
    if (!this.#isRestored || this.sections.quitting) return;
    const names = shells.flatMap(({ cwd }) =>
      inside(cwd, chatsRoot) ? cwd.slice(chatsRoot.length + 1).split('/', 1) : [],
    );
    const text = JSON.stringify([...new Set(names.filter(isChatId))].sort());
    if (text !== this.#stored && writeText(OPEN_KEY, text)) this.#stored = text;
  }
}
