/**
 * Chats with coding agents that belong to no project, each in a folder of its own. One may stand in front of the panes;
 * the others go on meanwhile.
 */
import type { ChatEngine, ChatEvent } from '../../shared/chats.ts';
import type { ClaudeSession } from '../../shared/agent-sessions.ts';
import { type Agent, agentById, AGENTS } from '../../shared/agents.ts';
import type { Agents } from '../agents/agents.svelte.ts';
import type { Docks } from '../docks/docks.svelte.ts';
import type { Documents } from '../editor/documents.svelte.ts';
import { answered } from '../failure.ts';
import type { CloseQuestion, Notice } from '../frame/notice.svelte.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Panes } from '../panes/panes.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import type { OperationHistory } from '../state/operation-history.svelte.ts';
import { readJson, readText, removeText, writeText } from '../state/storage.ts';
import { hasAgent } from '../terminals/shell.svelte.ts';
import type { Terminals } from '../terminals/terminals.svelte.ts';
import { Chat } from './chat.svelte.ts';
import {
  AGENT_KEY,
  CHATS_KEY,
  inOrder,
  matchFolders,
  newRecord,
  parseChats,
  stepFrom,
  withinLimit,
} from './chat-records.ts';
import { ChatShells } from './chat-shells.svelte.ts';
import { type ChatStatus, chatsSummary } from './chat-status.ts';
import { DEFAULT_CHOICES, lastChoices, readChoices, writeChoices } from './choices.ts';

/** The chat that was in front last. */
const LAST_KEY = 'tarvik.chats.front';
/** The place of the conversation, for the keyboard. */
export const CHAT_PLACE = 'chat';
const USUAL_AGENT = 'claude';

/** One that was begun in a folder, with what it is called there and what was being written. */
type Conversation = { agent: ChatEngine; session: string; title: string; folder: string; draft: string };

/** A whole script does not fit into a question about all that runs. */
const JOB_LENGTH = 60;

export class Chats {
  /** In the order in which they were made. */
  all = $state.raw<readonly Chat[]>([]);
  readonly listed = $derived(inOrder(this.all));
  readonly status = $derived(chatsSummary(this.all.map((chat) => this.statusOf(chat))));
  readonly front = $derived.by(() => this.all.find(({ id }) => id === this.panes.activeChatId) ?? null);
  readonly shells: ChatShells;
  /** What is typed until a new chat is there. */
  coming = $state<{ typed: string } | null>(null);
  #loading: Promise<void> | null = null;
  #making: Promise<void> | null = null;

  constructor(
    private notice: Notice,
    private history: OperationHistory,
    private keyboard: Keyboard,
    sections: Sections,
    private panes: Panes,
    private docks: Docks,
    private documents: Documents,
    private agents: Agents,
    private terminals: Terminals,
  ) {
    this.shells = new ChatShells(notice, sections, terminals);
    terminals.surveyed.add(() => {
      for (const chat of this.shells.note(this.all)) this.#settled(chat);
    });
    agents.chatWanted.add((shell) => {
      const chat = this.all.find((chat) => this.shells.of(chat).some(({ id }) => id === shell));
      if (chat) this.open(chat);
    });
    agents.claims.elsewhere.add(() => this.all.flatMap(({ held }) => held ?? []));
    agents.conversationWanted.add((session) => {
      const chat = this.holding(session);
      if (chat) this.open(chat);
      return chat !== undefined;
    });
    const choices = readChoices();
    this.all = parseChats(readJson(CHATS_KEY)).map(
      (record) => new Chat(record, choices.get(record.id) ?? DEFAULT_CHOICES, this.#host),
    );
  }

  /** Where their folders are; empty as long as nobody can have one. */
  get root(): string {
    return this.terminals.chatsRoot;
  }

  /** The agents that answer, and what they run in the background. */
  get atWork(): string[] {
    return this.all.flatMap(({ agent, thread }) => [
      ...(thread.busy ? [agentById(agent)?.name ?? 'An agent'] : []),
      ...thread.jobs.map(({ name }) => (name.length > JOB_LENGTH ? `${name.slice(0, JOB_LENGTH)}…` : name)),
    ]);
  }

  /** The chat that a conversation goes on in. */
  holding(session: string): Chat | undefined {
    return this.all.find(({ held }) => held === session);
  }

  statusOf(chat: Chat): ChatStatus {
    return chat.isDrawn ? chat.status : this.shells.status(chat);
  }

  start(): void {
    tarvik.chatAgent.onEvents((id, events) => this.#hear(id, events));
    addEventListener('storage', ({ key }) => key === CHATS_KEY && this.#followOthers());
    void this.load();
  }

  readonly #keep = (): void => {
    writeChoices(this.all);
    writeText(CHATS_KEY, JSON.stringify(this.all.map(({ record }) => record)));
  };

  readonly #host = {
    keep: this.#keep,
    ask: (question: CloseQuestion) => this.notice.ask(question),
    nameOf: (id: string) => this.all.find((chat) => chat.id === id)?.label,
  };

  /** Another window has the same chats: what it wrote down must not be lost with the next word from here. */
  #followOthers(): void {
    const choices = readChoices();
    this.all = parseChats(readJson(CHATS_KEY)).map((record) => {
      const known = this.all.find(({ id }) => id === record.id);
      known?.follow(record);
      return known ?? new Chat(record, choices.get(record.id) ?? DEFAULT_CHOICES, this.#host);
    });
  }

  #set(all: readonly Chat[]): void {
    this.all = all;
    this.#keep();
  }

  /** Finds which chats there are; what failed is tried again by whoever asks next. */
  load(): Promise<void> {
    return (this.#loading ??= this.#load().catch(() => void (this.#loading = null)));
  }

  async #load(): Promise<void> {
    const folders = await tarvik.chats.list().catch(() => null);
    const found = folders ? this.#match(folders) : [];
    // Last: the answer is followed by what goes on in these chats.
    this.terminals.setChatsRoot(await tarvik.chats.root());
    void this.shells.restore(this.all);
    void this.#recognise(found).then(() => {
      for (const chat of this.all) if (chat.hasUnsure) void chat.load();
      return this.#readTitles();
    });
    if (!folders) this.#loading = null;
  }

  /** Answers those of which only the folder was there. */
  #match(folders: string[]): Chat[] {
    const now = Date.now();
    const known = this.all;
    const all = matchFolders(known, folders, (id) => new Chat(newRecord(id, now), DEFAULT_CHOICES, this.#host));
    if (all.length !== known.length || all.some((chat, index) => chat !== known[index])) this.#set(all);
    return all.filter((chat) => !known.includes(chat));
  }

  /**
   * Each window keeps a list of its own; what was said in these chats their agents know. Codex, which has to be started
   * for it, is asked only about those of which nothing but the folder was there.
   */
  async #recognise(found: Chat[]): Promise<void> {
    const unbegun = this.all.filter(({ isDrawn, isBegun }) => isDrawn && !isBegun);
    const claude = await Promise.all(unbegun.map((chat) => this.#sessionsOf(chat)));
    unbegun.forEach((chat, at) => {
      const [newest, ...others] = claude[at]!;
      if (!newest) return;
      const { id: session, title, updated: used } = newest;
      chat.takeUp({ agent: 'claude', session, earlier: others.map(({ id }) => id).reverse(), title, used });
    });
    const asked = found.filter(({ isBegun }) => !isBegun).map(({ id }) => ({ id, session: '' }));
    const codex = asked.length > 0 ? await tarvik.chatAgent.codexThreads(asked).catch(() => []) : [];
    for (const { chatId, session, title } of codex) {
      const isKnown = this.all.some((chat) => chat.session === session);
      if (!isKnown) found.find(({ id }) => id === chatId)?.takeUp({ agent: 'codex', session, title });
    }
    // Somebody may look at one of them already.
    if (this.front?.isDrawn) void this.front.load();
  }

  #sessionsOf({ id }: Chat): Promise<ClaudeSession[]> {
    return tarvik.agents.claudeSessions(`${this.root.replace(/\/+$/, '')}/${id}`).catch(() => []);
  }

  #hear(id: string, events: ChatEvent[]): void {
    const chat = this.all.find((known) => known.id === id);
    if (!chat?.hear(events)) return;
    this.#settled(chat);
    void this.#readTitle(chat);
  }

  #settled(chat: Chat): void {
    chat.used = Date.now();
    this.#keep();
  }

  /** One after the other: there may be many, and nobody waits for them. */
  async #readTitles(): Promise<void> {
    for (const chat of this.listed) if (chat.session !== null) await this.#readTitle(chat);
  }

  async #readTitle(chat: Chat): Promise<void> {
    if (chat.name === null && chat.agent === 'claude') this.#noteTitle(chat, await this.#sessionsOf(chat));
  }

  /** Claude Code names a conversation once it knows what it is about, and does not say so. */
  #noteTitle(chat: Chat, sessions: ClaudeSession[]): void {
    const title = sessions.find(({ id }) => id === chat.session)?.title.trim();
    // Without an idea of its own it repeats the first message, which stands there already, and shorter.
    const isKnown = chat.title !== null && title?.startsWith(chat.title);
    if (title && !isKnown) chat.hear([{ kind: 'title', title }]);
  }

  // Going there

  /** The button on the stripe: to the chats, or the list away when they are there. */
  async toggle(): Promise<void> {
    if (this.panes.activeChatId !== null) return this.docks.toggle('worktrees');
    this.docks.reveal('worktrees');
    const last = readText(LAST_KEY);
    const chat = this.all.find(({ id }) => id === last) ?? this.listed[0];
    if (chat) this.open(chat);
    else await this.create();
  }

  open(chat: Chat): void {
    this.panes.showChat(chat.id);
    writeText(LAST_KEY, chat.id);
    this.documents.revealEditor();
    this.keyboard.give(CHAT_PLACE);
    if (chat.isDrawn) void (chat.carried === null ? this.#bring(chat) : chat.reload());
    else void this.shells.begin(chat, () => this.canStart(chat.agent));
  }

  async #bring(chat: Chat): Promise<void> {
    await chat.load();
    const sessions = chat.agent === 'claude' && chat.isBegun ? await this.#sessionsOf(chat) : [];
    const written = sessions.find(({ id }) => id === chat.session);
    if (written && chat.carried === null) chat.catchUp(written.updated);
    this.#noteTitle(chat, sessions);
  }

  /** The next or previous one of the list, around its ends. */
  step(step: 1 | -1): void {
    const next = stepFrom(this.listed, this.front, step);
    if (next && next !== this.front) this.open(next);
  }

  /** The agents that a chat can be begun with on this machine. */
  get startable(): Agent[] {
    return AGENTS.filter(({ id }) => this.agents.installedAgents?.includes(id));
  }

  /** As the last one, while that agent is there. */
  get nextAgent(): string {
    const last = AGENTS.find(({ id }) => id === readText(AGENT_KEY))?.id ?? USUAL_AGENT;
    const { startable } = this;
    return startable.some(({ id }) => id === last) ? last : (startable[0]?.id ?? last);
  }

  /** A new chat, or the one in which nobody has written yet. */
  create(agent?: string): Promise<void> {
    return (this.#making ??= this.#create(agent).finally(() => (this.#making = null)));
  }

  /** Whether an agent can be talked to in a chat here; if not, the window says why. */
  async canStart(agent: string): Promise<boolean> {
    await this.agents.refreshInstalledAgents(agent).catch(() => {});
    const isInstalled = this.agents.installedAgents?.includes(agent);
    if (isInstalled) await this.load();
    if (isInstalled && this.root !== '') return true;
    this.notice.refuse(
      isInstalled ? 'Tarvik could not make a folder for chats.' : `${agentById(agent)?.name} is not installed.`,
    );
    return false;
  }

  async #create(wanted?: string): Promise<void> {
    let agent = wanted ?? this.nextAgent;
    const unused = this.listed.find((chat) => chat.isDrawn && chat.isUnused && chat.agent === agent);
    if (unused) return this.open(unused);
    const asked = performance.now();
    this.coming = { typed: '' };
    // Where none is known of, one may have been installed since.
    if (wanted === undefined && this.startable.length === 0) {
      await this.agents.refreshInstalledAgents(agent).catch(() => {});
      agent = this.nextAgent;
    }
    const chat = await this.#make(agent);
    const { typed } = this.coming;
    this.coming = null;
    if (!chat) return;
    if (typed && chat.isDrawn) chat.draft = { text: typed, pictures: [] };
    if (!this.keyboard.hasGoneOn(asked)) this.open(chat);
  }

  async #make(agent: string): Promise<Chat | null> {
    if (!(await this.canStart(agent))) return null;
    const id = crypto.randomUUID();
    const made = await answered(() => tarvik.chats.create(id));
    if (!made.ok) {
      this.notice.refuse(made.error);
      return null;
    }
    const chat = new Chat(newRecord(id, Date.now(), agent), lastChoices(agent), this.#host);
    this.#set(withinLimit([...this.all, chat]));
    writeText(AGENT_KEY, agent);
    return chat;
  }

  /**
   * Goes on with a conversation that was begun elsewhere, in the chat that had it or in a new one.
   * @param leave ends whoever is in it, and is done when they have left
   */
  async takeOver({ agent, session, title, folder, draft }: Conversation, leave: () => Promise<void>): Promise<void> {
    const known = this.all.find((chat) => chat.session === session);
    const id = known?.id ?? crypto.randomUUID();
    this.coming = { typed: '' };
    const made = await answered(() => tarvik.chats.create(id));
    const written = draft + this.coming.typed;
    this.coming = null;
    if (!made.ok) {
      // Its agent may have left with it.
      if (written) tarvik.clipboard.writeText(written);
      return this.notice.refuse(made.error + (written ? ' What was being written is in the clipboard.' : ''));
    }
    const record = { ...newRecord(id, Date.now(), agent), session, title, worked: true };
    const chat = known ?? new Chat(record, DEFAULT_CHOICES, this.#host);
    if (!known) this.#set(withinLimit([...this.all, chat]));
    chat.comeBack(leave(), folder);
    const text = [chat.draft.text, written].filter((words) => words !== '').join('\n');
    chat.draft = { ...chat.draft, text };
    this.open(chat);
  }

  // The list

  pin(chat: Chat, pinned: boolean): void {
    chat.pinned = pinned;
    this.#keep();
  }

  /** An empty name gives back the one that its agent found. */
  rename(chat: Chat, name: string): void {
    chat.name = name.replace(/\s+/g, ' ').trim() || null;
    this.#keep();
    void this.#readTitle(chat);
  }

  askToDelete(chat: Chat): void {
    const agent = agentById(chat.agent)?.name ?? 'Its agent';
    const isRunning = chat.thread.live || chat.thread.busy || this.shells.of(chat).some(hasAgent);
    const running = isRunning ? [`${agent} is still running in it.`] : [];
    this.notice.ask({
      question: {
        message: 'Delete this chat?',
        // The list may have moved since.
        detail: [chat.label, ...running, 'Files in its folder move to the Trash.'].join('\n\n'),
        confirm: 'Delete Chat',
      },
      agents: [chat.agent],
      close: () => this.#delete(chat),
    });
  }

  async #delete(chat: Chat): Promise<void> {
    this.#stepAwayFrom(chat);
    await this.shells.end(chat);
    const removed = await answered(() => tarvik.chats.remove(chat.id, chat.isBegun));
    this.shells.ended(chat);
    if (!removed.ok) return this.notice.refuse(removed.error || 'The chat could not be deleted.');
    // Somebody may have gone back to it meanwhile.
    this.#stepAwayFrom(chat);
    chat.forget();
    this.#set(this.all.filter((other) => other !== chat));
    this.history.recordIrreversible('Delete chat', 'its folder is in the Trash', chat.label);
  }

  /** To the one below it, else the one above, else to the panes. */
  #stepAwayFrom(chat: Chat): void {
    if (readText(LAST_KEY) === chat.id) removeText(LAST_KEY);
    if (this.front !== chat) return;
    const at = this.listed.indexOf(chat);
    const next = this.listed[at + 1] ?? this.listed[at - 1];
    if (next) this.open(next);
    else {
      this.panes.leaveChat();
      this.keyboard.givePane();
    }
  }
}
