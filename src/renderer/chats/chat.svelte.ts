/** One chat with a coding agent: what is said in it, and how the agent is to go about it. */
import {
  type ChatEffort,
  type ChatEngine,
  type ChatEvent,
  type ChatMode,
  type ChatModel,
  type ChatSent,
  isChatEngine,
  isChatMode,
  MAX_CHAT_FOLDERS,
  type PermissionAnswer,
  WRITTEN_MS,
} from '../../shared/chats.ts';
import { agentById } from '../../shared/agents.ts';
import { joinTexts, type Place } from '../../shared/keeper.ts';
import { answered } from '../failure.ts';
import type { CloseQuestion } from '../frame/notice.svelte.ts';
import { stored } from '../state/keeper.ts';
import { isRecord, readJson, readText, removeText, writeText } from '../state/storage.ts';
import { AGENT_KEY, type ChatRecord } from './chat-records.ts';
import { ChatServers } from './chat-servers.svelte.ts';
import { threadStatus } from './chat-status.ts';
import { type ChatChoices, DEFAULT_CHOICES, rememberLast } from './choices.ts';
import { packPictures, type Picture, unpackPictures } from './pictures.ts';
import { baseName } from './steps.ts';
import {
  addNotice,
  addUserMessage,
  answerQuestion,
  applyEvents,
  type ChatThread,
  EMPTY_THREAD,
  markStopping,
  withHistory,
} from './thread.ts';

type ChatDraft = { text: string; pictures: readonly Picture[] };

/** A message that its agent may not have written down yet. */
type Sent = ChatDraft & { id: string };

/** What a chat leaves to the list of all. */
interface ChatHost {
  /** The list and its choices are to be written down. */
  keep(): void;
  ask(question: CloseQuestion): void;
  /** What another chat is called. */
  nameOf(id: string): string | undefined;
}

const TITLE_LENGTH = 80;
/** An agent that was asked to stop so long ago (ms) and goes on is ended when it is asked again. */
const DEAF_MS = 3_000;

const parseSent = (found: unknown): Sent[] =>
  (Array.isArray(found) ? found : []).flatMap((sent) => {
    const { id, text, pictures } = isRecord(sent) ? sent : {};
    return typeof id === 'string' && typeof text === 'string' ? [{ id, text, pictures: unpackPictures(pictures) }] : [];
  });

export class Chat {
  readonly id: string;
  readonly created: number;
  agent = $state('');
  name = $state<string | null>(null);
  /** What its agent, or its first message, calls it. */
  title = $state<string | null>(null);
  session: string | null;
  /** Conversations that its agent was in before: what was said there stands above. */
  earlier: readonly string[];
  worked: boolean;
  pinned = $state(false);
  used = $state(0);
  /** The worktree in which its conversation goes on meanwhile: nobody talks to it here. */
  carried = $state<string | null>(null);

  /** The one that Codex has answered with: where none is chosen, that of its own settings. */
  model = $state<string | null>(null);

  thread = $state.raw<ChatThread>(EMPTY_THREAD);
  choices = $state.raw<ChatChoices>(DEFAULT_CHOICES);
  /** What was said before is on its way. */
  isLoading = $state(false);
  /** There is more to it than its agent tells now. */
  isUntold = $state(false);
  readonly servers = new ChatServers(this);
  readonly status = $derived(threadStatus(this.thread));
  readonly label = $derived(this.name ?? this.title ?? 'Untitled');
  #draft = $state.raw<ChatDraft>({ text: '', pictures: [] });
  #history: Promise<void> | null = null;
  #stopAsked = -Infinity;
  /** When the page last had all of it. */
  #toldAt = -Infinity;
  /** The last message, as long as no agent has said that it is at it. */
  #untaken: Sent | null = null;
  #sent: readonly Sent[];
  /** The message that was sent last. */
  #last: string | undefined;
  /** Those that a page before this one has sent: only the history tells what became of them. */
  #unsure: ReadonlySet<string>;

  constructor(
    record: ChatRecord,
    choices: ChatChoices,
    private host: ChatHost,
  ) {
    this.id = record.id;
    this.agent = record.agent;
    this.created = record.created;
    this.name = record.name;
    this.title = record.title;
    this.session = record.session;
    this.earlier = record.earlier;
    this.worked = record.worked;
    this.pinned = record.pinned;
    this.used = record.used;
    this.carried = record.carried;
    this.model = record.model;
    this.choices = choices;
    this.#draft = { text: readText(this.#draftKey) ?? '', pictures: unpackPictures(readJson(this.#picturesKey)) };
    this.#sent = parseSent(readJson(this.#sentKey));
    this.#unsure = new Set(this.#sent.map(({ id }) => id));
  }

  /** Another window has changed it. */
  follow({ agent, name, title, session, earlier, pinned, used, carried, model }: ChatRecord): void {
    this.agent = agent;
    this.name = name;
    this.title = title;
    if (this.session === null || earlier.includes(this.session)) Object.assign(this, { session, earlier });
    this.pinned = pinned;
    this.used = Math.max(used, this.used);
    this.carried = carried;
    this.model = model;
  }

  /** Somebody began it elsewhere, unless it was begun here meanwhile. */
  takeUp(as: Pick<ChatRecord, 'agent' | 'session' | 'title'> & Partial<ChatRecord>): void {
    if (this.isBegun) return;
    Object.assign(this, as);
    this.worked = true;
    this.host.keep();
  }

  get record(): ChatRecord {
    const { id, name, title, agent, created, session, earlier, worked, pinned, used, carried, model } = this;
    return { id, name, title, agent, created, session, earlier, worked, pinned, used, carried, model };
  }

  /** Its agent streams what it says. Any other has a screen of its own, which is shown as it is. */
  get isDrawn(): boolean {
    return isChatEngine(this.agent);
  }

  get engine(): ChatEngine {
    return isChatEngine(this.agent) ? this.agent : 'claude';
  }

  /** What was said stays with the agent that heard it. */
  get isBegun(): boolean {
    return this.session !== null || this.worked || this.thread.items.length > 0;
  }

  /** The conversation that goes on here, and so in no shell. */
  get held(): string | null {
    return this.isDrawn && this.carried === null ? this.session : null;
  }

  /** Nobody has written anything in it. */
  get isUnused(): boolean {
    const { text, pictures } = this.#draft;
    return !this.isBegun && text.trim() === '' && pictures.length === 0;
  }

  // What is being written

  get #draftKey(): Place {
    return `tarvik.chats.draft.${this.id}`;
  }

  get #picturesKey(): Place {
    return `tarvik.chats.pictures.${this.id}`;
  }

  get draft(): ChatDraft {
    return this.#draft;
  }

  /** It outlives the program. Pictures are heavy, and are not written with each letter. */
  set draft(draft: ChatDraft) {
    const { text, pictures } = draft;
    if (text === '') removeText(this.#draftKey);
    else if (text !== this.#draft.text) writeText(this.#draftKey, text);
    if (pictures.length === 0) removeText(this.#picturesKey);
    else if (pictures !== this.#draft.pictures) writeText(this.#picturesKey, JSON.stringify(packPictures(pictures)));
    this.#draft = draft;
  }

  // What was sent stays somebody's until its agent has written it down

  get #sentKey(): Place {
    return `tarvik.chats.sent.${this.id}`;
  }

  #keepSent(sent: readonly Sent[]): void {
    this.#sent = sent;
    if (sent.length === 0) removeText(this.#sentKey);
    else {
      const packed = sent.map((message) => ({ ...message, pictures: packPictures(message.pictures) }));
      writeText(this.#sentKey, JSON.stringify(packed));
    }
  }

  #isWritten(id: string | undefined): void {
    if (this.#sent.some((sent) => sent.id === id)) this.#keepSent(this.#sent.filter((sent) => sent.id !== id));
  }

  /** Back into the field, before what stands there. It may still stand there from before it was sent. */
  #takeBack({ id, text, pictures }: Sent): void {
    const { draft } = this;
    const others = draft.pictures.filter((picture) => !pictures.some(({ id }) => id === picture.id));
    this.draft = { text: joinTexts(this.#draftKey, text, draft.text), pictures: [...pictures, ...others] };
    this.#isWritten(id);
  }

  /** What was stopped may never be written down, and of several messages in one turn its end tells only of the last. */
  #askLater(): void {
    const ask = async () => {
      if (this.#sent.length === 0) return;
      const events = await this.#told().catch((): ChatEvent[] => []);
      for (const event of events) if (event.kind === 'user' && !event.coming) this.#isWritten(event.id);
    };
    setTimeout(() => void ask(), WRITTEN_MS + 1_000);
  }

  get hasUnsure(): boolean {
    return this.#unsure.size > 0;
  }

  /** @param events all that was said, and what is still on its way to the agent */
  #settleUnsure(events: readonly ChatEvent[]): void {
    if (this.#isSilent(events)) return;
    const told = new Map(events.flatMap((event) => (event.kind === 'user' && event.id ? [[event.id, event]] : [])));
    const unsure = this.#sent.filter(({ id }) => this.#unsure.has(id));
    this.#unsure = new Set(unsure.flatMap(({ id }) => (told.get(id)?.coming ? id : [])));
    for (const sent of unsure.toReversed()) {
      if (!told.has(sent.id)) this.#takeBack(sent);
      else if (!this.#unsure.has(sent.id)) this.#isWritten(sent.id);
    }
  }

  /** Nothing of it is to come back. */
  forget(): void {
    this.draft = { text: '', pictures: [] };
    this.#keepSent([]);
  }

  // The conversation

  /** Answers whether a turn has ended. */
  hear(events: readonly ChatEvent[]): boolean {
    const before = this.thread;
    const title = events.findLast((event) => event.kind === 'title');
    if (title) this.#call(title.title);
    this.thread = applyEvents(before, events);
    this.#toldAt = Date.now();
    for (const event of events) {
      if (event.kind === 'session') this.#follow(event, before.live);
      if (event.kind === 'done' && !event.stopped) this.#isWritten(this.#last);
      if (event.kind === 'done' && this.#sent.length > 0) this.#askLater();
      const isOver = event.kind === 'done' || (event.kind === 'exit' && event.error !== null);
      if (isOver && this.hasUnsure)
        void this.#told().then(
          (events) => this.#settleUnsure(events),
          () => {},
        );
      // Until it says anything, it has written nothing down.
      if (event.kind === 'exit' && event.error !== null) this.#giveBack();
      else if (event.kind !== 'title' && event.kind !== 'delay') this.#untaken = null;
    }
    return before.busy && !this.thread.busy;
  }

  /** Its agent says how it goes about it. Claude Code may change that by itself; Codex is told with each message. */
  #follow({ session, mode, model }: ChatEvent & { kind: 'session' }, wasLive: boolean): void {
    const isNew = this.session !== null && session !== this.session;
    this.#goesOnAs(session);
    // It began while no page was there to hear what was said in it.
    if (isNew && !wasLive && this.#history) void this.reload();
    if (this.engine === 'codex') this.model = model;
    else if (isChatMode(mode) && mode !== this.choices.mode) this.#choose({ mode });
  }

  #call(title: string): void {
    if (title.trim() === '' || title === this.title) return;
    this.title = title.trim();
    this.host.keep();
  }

  /** Brings what was said before, once. */
  load(): Promise<void> {
    if (this.session === null && !(this.worked && this.engine === 'codex')) {
      this.#settleUnsure([]);
      return Promise.resolve();
    }
    return (this.#history ??= this.#read());
  }

  /** The same again: what was said elsewhere belongs to it. */
  reload(): Promise<void> {
    if (!this.#history) return this.load();
    // One after the other: what the one before brings is told anew too.
    return (this.#history = this.#history.then(() =>
      this.thread.busy ? undefined : this.#read(this.thread.items.length),
    ));
  }

  /** Whoever writes into it while no agent is here goes on with it in another window, or in a terminal. */
  catchUp(writtenAt: number): void {
    // A clock that was set back since cannot tell.
    const isNews = writtenAt > this.#toldAt || this.#toldAt > Date.now();
    if (!this.thread.live && isNews) void this.reload();
  }

  /** It goes on here again. @param folders where its agent has been, and can work from now on too */
  comeHome(folders: string[]): void {
    this.#addFolders(folders);
    this.carryTo(null);
  }

  /** The same once its agent has left the shell: its last words are read, and only then is anything sent. */
  comeBack(left: Promise<unknown>, folder: string): void {
    this.comeHome([folder]);
    this.isLoading = true;
    this.#history = (this.#history ?? Promise.resolve()).then(async () => {
      const known = this.thread.items.length;
      // Where nobody can tell, nothing is sent either as long as somebody is in it.
      await left.catch(() => {});
      await this.#read(known);
    });
  }

  /** @param known how much of what stands there the history tells anew */
  async #read(known = 0): Promise<void> {
    this.isLoading = true;
    this.#toldAt = Date.now();
    try {
      if (this.session === null) await this.#findSession();
      const events = await this.#told();
      // What stands there is better than nothing.
      const items = this.thread.items.slice(events.length > 0 ? known : 0);
      this.thread = withHistory({ ...this.thread, items }, events);
      this.isUntold = this.#isSilent(events);
      this.#settleUnsure(events);
    } catch {
      this.isUntold = true;
    } finally {
      this.isLoading = false;
      // It is asked for again when the chat is shown next, and before anything is sent.
      if (this.isUntold && known === 0) this.#history = null;
    }
  }

  /** Codex tells nothing of its conversations while it cannot be started. */
  #isSilent(events: readonly ChatEvent[]): boolean {
    return events.length === 0 && this.session !== null && this.engine === 'codex';
  }

  /** The last conversation comes last: what its agent says after this answer is newer than that. */
  async #told(): Promise<ChatEvent[]> {
    const read = (session: string, isLast: boolean) => tarvik.chatAgent.history(this.id, session, this.engine, isLast);
    const earlier = await Promise.all(this.earlier.map((session) => read(session, false)));
    const last = await read(this.session ?? '', true);
    const end = last.at(-1);
    // To Codex a turn that goes on in a shell looks as if it had been stopped.
    const isAway = this.carried !== null && end?.kind === 'done';
    return [...earlier.flat(), ...(isAway ? [...last.slice(0, -1), { ...end, stopped: false }] : last)];
  }

  /** Codex tells with its first answer which conversation it is. A page that has gone by then never hears of it. */
  async #findSession(): Promise<void> {
    const [thread] = await tarvik.chatAgent.codexThreads([{ id: this.id, session: '' }]);
    if (thread) this.#goesOnAs(thread.session);
  }

  #goesOnAs(session: string): void {
    if (session === this.session) return;
    if (this.session !== null) this.earlier = [...this.earlier, this.session];
    this.session = session;
    this.host.keep();
  }

  /** Whether there is a conversation that can go on elsewhere: there is none before its agent has taken a message. */
  async canGoOn(): Promise<boolean> {
    // It is written down with the first answer.
    if (this.thread.busy) return true;
    // The page may not have heard yet which one it is.
    if (this.session === null) await this.load();
    if (!this.isDrawn || this.session === null) return false;
    return this.engine === 'codex' || tarvik.agents.hasConversation(this.session).catch(() => true);
  }

  /** The worktree in which the conversation goes on from now on; null: here. */
  carryTo(worktree: string | null): void {
    this.carried = worktree;
    this.host.keep();
  }

  /** The message stands in the conversation at once. Where it cannot be sent, the reason follows it. */
  async send(text: string, pictures: readonly Picture[]): Promise<void> {
    const words = text.trim();
    if (this.carried !== null || (words === '' && pictures.length === 0)) return;
    const id = crypto.randomUUID();
    this.#last = id;
    // In this order: however all ends, it is in one of the two.
    this.#keepSent([...this.#sent, { id, text, pictures }]);
    this.draft = { text: '', pictures: [] };
    const urls = pictures.map(({ url }) => url);
    this.thread = addUserMessage(this.thread, words, urls);
    await stored();
    // Else the history might tell of this message too.
    await this.load();
    if (this.session === null) {
      this.#history = Promise.resolve();
      if (this.engine === 'claude') this.session = crypto.randomUUID();
      this.title ??= words.split('\n', 1)[0]!.slice(0, TITLE_LENGTH) || null;
    }
    this.worked = true;
    this.used = Date.now();
    this.host.keep();
    const { engine, session } = this;
    const { model, effort, mode, folders } = this.choices;
    const options = { id, engine, session: session ?? '', model, effort, mode, folders: [...folders] };
    const images = pictures.map(({ mediaType, data }) => ({ mediaType, data }));
    this.#untaken = { id, text, pictures };
    // From now on the history may tell of this message too: read again, it would stand there twice.
    const lacksHistory = this.#history === null;
    this.#history ??= Promise.resolve();
    const send = (anyway = false) =>
      answered(() => tarvik.chatAgent.send(this.id, words, { ...options, anyway }, images));
    let outcome = await send();
    if (outcome.ends) {
      // Without a yes they stay.
      if (await this.#mayTakeAway(outcome.ends)) outcome = await send(true);
      else this.#addFolders(outcome.ends.folders);
    }
    if (outcome.ok) {
      // One before it may have been refused meanwhile.
      this.#history ??= Promise.resolve();
      return this.#goesOnAs(outcome.session ?? this.session!);
    }
    const thread = addNotice(this.thread, outcome.error || 'The message was not sent.', 'danger');
    this.thread = { ...thread, busy: false, thinking: false, stopping: false };
    if (outcome.isHanded) return;
    this.#giveBack();
    if (lacksHistory) this.#history = null;
  }

  /** A folder that its agent was started with leaves it only with a new start. */
  #mayTakeAway({ jobs, folders }: NonNullable<ChatSent['ends']>): Promise<boolean> {
    const names = folders.map((folder) => `“${baseName(folder)}”`).join(', ');
    const ended = 'Claude Code has to start anew for that, which ends what it runs in the background:';
    return this.#mayEnd(`Take away ${names}?`, [ended, ...jobs], 'Start Anew');
  }

  #mayEnd(message: string, details: readonly string[], confirm: string): Promise<boolean> {
    return new Promise((answer) => {
      const no = () => answer(false);
      const question = { message, detail: details.join('\n\n'), confirm };
      this.host.ask({ question, agents: [this.agent], close: () => answer(true), keep: no, replaced: no });
    });
  }

  /** A message is to be sent again once the reason is gone. */
  #giveBack(): void {
    if (this.#untaken) this.#takeBack(this.#untaken);
    this.#untaken = null;
  }

  stop(): void {
    const isDeaf = this.thread.stopping && performance.now() - this.#stopAsked > DEAF_MS;
    if (!this.thread.stopping) this.#stopAsked = performance.now();
    this.thread = markStopping(this.thread);
    if (isDeaf) void this.#end();
    else tarvik.chatAgent.interrupt(this.id);
  }

  /**
   * Whatever its agent says, or does not say any more: nobody is at it after that. Somebody who only wants an answer to
   * end does not mean all that ends with the agent.
   */
  async #end(): Promise<void> {
    const jobs = this.thread.jobs.map(({ name }) => name);
    const ends = 'It does not stop by itself. With it ends what it runs in the background:';
    const name = agentById(this.agent)?.name;
    if (jobs.length > 0 && !(await this.#mayEnd(`End ${name} in this chat?`, [ends, ...jobs], 'End It'))) return;
    if (!this.thread.busy) return;
    const stop = (anyway: boolean) => answered(() => tarvik.chatAgent.stop(this.id, anyway));
    let ended = await stop(false);
    if (!ended.ok && ended.atWork && this.thread.busy) {
      const others = `It does not stop by itself, and is also at work in “${this.host.nameOf(ended.atWork)}”.`;
      if (!(await this.#mayEnd('End Codex in all chats?', [others], 'End It')) || !this.thread.busy) return;
      ended = await stop(true);
    }
    if (!this.thread.busy) return;
    if (ended.ok) this.hear([{ kind: 'exit', error: null }]);
    else this.thread = addNotice(this.thread, ended.error, 'danger');
  }

  /** One thing that its agent runs in the background. */
  async endJob(job: string): Promise<void> {
    const ended = await answered(() => tarvik.chatAgent.endJob(this.id, job, this.engine));
    if (!ended.ok) this.thread = addNotice(this.thread, ended.error, 'danger');
  }

  answer(request: string, answer: PermissionAnswer): void {
    tarvik.chatAgent.answer(this.id, request, answer);
    this.thread = answerQuestion(this.thread, request);
    // The agent knows by the answer. For new chats nothing was chosen.
    if (answer.allow && answer.acceptEdits) this.#choose({ mode: 'acceptEdits' });
  }

  // The choices

  #choose(change: Partial<ChatChoices>): void {
    this.choices = { ...this.choices, ...change };
    this.host.keep();
  }

  setMode(mode: ChatMode): void {
    this.#choose({ mode });
    rememberLast(this.engine, this.choices);
    tarvik.chatAgent.setMode(this.id, mode);
    // Somebody who means to hold it back must know that this does not.
    if (this.engine === 'codex' && this.thread.busy)
      this.thread = addNotice(
        this.thread,
        'Codex goes on as before, and follows that from your next message on.',
        'quiet',
      );
  }

  /** Until something was said it may be one of the other agent. */
  setModel({ engine, value: model, efforts }: ChatModel): void {
    if (engine !== this.engine) {
      if (this.isBegun) return;
      this.agent = engine;
      writeText(AGENT_KEY, engine);
      this.servers.forget();
    }
    // An agent does not start with an effort that its model does not know.
    const effort = this.choices.effort && efforts.includes(this.choices.effort) ? this.choices.effort : null;
    this.#choose({ model, effort });
    rememberLast(this.engine, this.choices);
    tarvik.chatAgent.setModel(this.id, model);
  }

  setEffort(effort: ChatEffort): void {
    this.#choose({ effort });
    rememberLast(this.engine, this.choices);
    tarvik.chatAgent.setEffort(this.id, effort);
  }

  /** The agent gets them with the next message. */
  async addFolders(): Promise<void> {
    this.#addFolders(await tarvik.chatAgent.pickFolders());
  }

  #addFolders(more: readonly string[]): void {
    const folders = [...new Set([...this.choices.folders, ...more])].slice(0, MAX_CHAT_FOLDERS);
    if (folders.length !== this.choices.folders.length) this.#choose({ folders });
  }

  removeFolder(folder: string): void {
    this.#choose({ folders: this.choices.folders.filter((other) => other !== folder) });
  }
}
