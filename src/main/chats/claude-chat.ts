import type { ChatEvent, ChatImage, ChatJob, ChatSendOptions, ChatSent, PermissionAnswer } from '../../shared/chats.ts';
import { isChatEffort, isChatMode, isChatModel, isSessionId } from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import type { Fields } from '../agents/agent-files.ts';
import { findTranscript } from '../agents/claude-records.ts';
import { isFree } from '../agents/claude-sessions.ts';
import { ChatFeed } from './chat-feed.ts';
import { type ChatFolders, IN_OTHER_WINDOW } from './chat-folders.ts';
import { ClaudeProcess } from './claude-process.ts';
import { ClaudeReader } from './claude-reader.ts';
import { type DrivenChat, IN_TERMINAL } from './driven-chats.ts';
import { checkFolders } from './message-parts.ts';
import type { Message } from './running-turn.ts';
import { skillFiles } from './skill-files.ts';

const STOPPED = { ok: false, error: 'Claude Code was stopped before it had the message.' } as const;
const ENDS_JOBS = 'That would end what Claude Code runs in the background.';
const IN_PIECES = ['--include-partial-messages', '--permission-prompt-tool', 'stdio'];

export interface ChatHost {
  /** Where the agent's program lies; null when it is not installed. */
  program(): Promise<string | null>;
  /** Where the chats' agents work. */
  folders: ChatFolders;
  emit(chatId: string, events: ChatEvent[]): void;
}

interface Agent {
  process: ClaudeProcess;
  /** Those beside the chat's own that it may work in by now. */
  folders: string[];
  /** What it runs in the background. */
  jobs: ChatJob[];
  /** What it asks leave for, whole: the page sees long texts cut. */
  questions: Map<string, Fields>;
  /** How it goes about its work, as it said last. */
  told: ChatEvent | null;
  /** Another one takes its place: nobody hears of its end. */
  replaced: boolean;
}

/** One chat with Claude Code. Its agent starts with the first message and stays for the next ones. */
export class ClaudeChat implements DrivenChat {
  #agent: Agent | null = null;
  #session = '';
  /** The page that sent the last message has gone. */
  #isPageNew = false;
  /** Started only to be asked something. */
  #helpers = new Set<ClaudeProcess>();
  #feed: ChatFeed;
  /** Messages, and what changes the agent's servers: each begins when the one before is done. */
  #line = new Turns();
  /** How often it was stopped. What stood in the line by then is not begun. */
  #stops = 0;
  #giveUps: (() => void)[] = [];
  #sending = 0;
  /** Who waits until no message is being answered. */
  #resting: (() => void)[] = [];
  /** Changed while an agent was about to start, which was told the old choice. */
  #changes: object[] = [];

  constructor(
    private id: string,
    private host: ChatHost,
  ) {
    this.#feed = new ChatFeed((events) => host.emit(id, events));
  }

  async send(text: string, options: ChatSendOptions, images: ChatImage[]): Promise<ChatSent> {
    const message = this.#feed.turn.take(text, options, images);
    this.#isPageNew = false;
    const sent = await this.#sendInTurn(text, options, images, message);
    if (sent.ok) return sent;
    this.#feed.turn.giveBack(message);
    // The page that sent it has the reason from the answer.
    if (this.#isPageNew) this.#feed.tell({ kind: 'done', error: sent.error, stopped: false });
    return sent;
  }

  #sendInTurn(text: string, options: ChatSendOptions, images: ChatImage[], message: Message): Promise<ChatSent> {
    const stops = this.#stops;
    const isStopped = () => this.#stops !== stops;
    this.#sending++;
    const sent = this.#line.next(async () =>
      isStopped() ? STOPPED : this.#send(text, options, images, message, isStopped),
    );
    const settle = () => {
      if (--this.#sending > 0) return;
      this.#changes = [];
      this.#giveUps = [];
    };
    void sent.then(settle, settle);
    // Whoever stops it does not wait for its place in the line.
    return Promise.race([sent, new Promise<ChatSent>((give) => this.#giveUps.push(() => give(STOPPED)))]);
  }

  async #send(
    text: string,
    options: ChatSendOptions,
    images: ChatImage[],
    message: Message,
    isStopped: () => boolean,
  ): Promise<ChatSent> {
    const folders = await checkFolders(options.folders);
    const refused = this.#agent && (await this.#changeFolders(this.#agent, folders, options));
    if (refused) return refused;
    const agent = this.#agent ?? (await this.#start(options, folders));
    if (typeof agent === 'string') return { ok: false, error: agent };
    if (isStopped()) return STOPPED;
    for (const change of this.#changes.splice(0)) void this.#tell(agent, change);
    const content = [
      ...images.map(({ mediaType, data }) => ({
        type: 'image',
        source: { type: 'base64', media_type: mediaType, data },
      })),
      ...(text.trim() ? [{ type: 'text', text }] : []),
    ];
    const line = { type: 'user', uuid: options.id, message: { role: 'user', content } };
    if (!agent.process.write(line)) return { ok: false, error: "The chat's agent is not taking messages." };
    this.#feed.turn.begin(message);
    return { ok: true };
  }

  /** It takes more while it runs, but those that it was started with leave it only with a new start. */
  async #changeFolders(agent: Agent, folders: string[], options: ChatSendOptions): Promise<ChatSent | null> {
    const { process } = agent;
    const jobs = agent.jobs.map(({ name }) => name);
    // One that is gone from the disk was not taken away.
    const lost = process.folders.slice(1).filter((folder) => !options.folders.includes(folder));
    if (lost.length > 0) {
      if (jobs.length > 0 && !options.anyway) return { ok: false, error: ENDS_JOBS, ends: { jobs, folders: lost } };
      agent.replaced = true;
      await process.stop();
      return null;
    }
    if (agent.folders.length === folders.length && folders.every((folder) => agent.folders.includes(folder)))
      return null;
    // All of them: they take the place of those that it was told before.
    const settings = { permissions: { additionalDirectories: folders } };
    const told = await process.ask({ subtype: 'apply_flag_settings', settings });
    if (!told.ok) return told;
    agent.folders = folders;
    return null;
  }

  interrupt(): void {
    this.#giveUp();
    void this.#agent?.process.ask({ subtype: 'interrupt' });
  }

  async endJob(job: string): Promise<Outcome> {
    return this.#agent?.process.ask({ subtype: 'stop_task', task_id: job }) ?? { ok: true };
  }

  /** What has not reached the agent yet never does. */
  #giveUp(): void {
    this.#stops++;
    for (const giveUp of this.#giveUps.splice(0)) giveUp();
  }

  setMode(mode: unknown): void {
    if (isChatMode(mode)) this.#change({ subtype: 'set_permission_mode', mode });
  }

  setEffort(effort: unknown): void {
    if (isChatEffort(effort)) this.#change({ subtype: 'apply_flag_settings', settings: { effortLevel: effort } });
  }

  /** Null: back to the agent's own choice. */
  setModel(model: unknown): void {
    if (model === null) this.#change({ subtype: 'set_model' });
    else if (isChatModel(model)) this.#change({ subtype: 'set_model', model });
  }

  /** Answers what the agent waits to hear, once. */
  answer(request: string, answer: PermissionAnswer): void {
    const input = this.#agent?.questions.get(request);
    if (!this.#agent || !input || !isRecord(answer)) return;
    this.#agent.questions.delete(request);
    this.#feed.turn.answered(request);
    const response = answer.allow === true ? allow(input, answer) : deny(answer);
    this.#agent.process.write({
      type: 'control_response',
      response: { subtype: 'success', request_id: request, response },
    });
  }

  /** Ends the agent, and does something before another one may start. */
  whileStopped(job: () => Promise<Outcome>): Promise<Outcome> {
    const end = () => Promise.all([this.#agent?.process, ...this.#helpers].map((claude) => claude?.stop()));
    this.#giveUp();
    // What still waits for an answer of theirs must not hold this up.
    void end();
    return this.#line.next(async () => {
      await end();
      return job();
    });
  }

  /** The conversation that the agent is in, while it runs. */
  get session(): string | null {
    return this.#agent && this.#session;
  }

  /** The agent, while it runs. */
  get process(): ClaudeProcess | null {
    return this.#agent?.process ?? null;
  }

  /** The agent answers a message. */
  get isWorking(): boolean {
    return this.#feed.turn.isUnderWay;
  }

  /** Does something while nobody starts the agent or sends anything to it. */
  inTurn<T>(job: () => Promise<T>): Promise<T> {
    return this.#line.next(job);
  }

  /** The same, once no message is being answered. */
  async atRest(job: () => Promise<void>): Promise<void> {
    const rest = await this.#line.next(async () => {
      if (this.isWorking) return { begun: new Promise<void>((begin) => this.#resting.push(begin)) };
      await job();
      return null;
    });
    if (!rest) return;
    await rest.begun;
    await this.atRest(job);
  }

  /**
   * Claude Code in this chat's folder, to be asked and never talked to; whoever starts it ends it. To be called in turn.
   * @returns why it did not start, otherwise
   */
  async startHelper(folders: string[]): Promise<ClaudeProcess | string> {
    const helper = await this.#run([], folders, () => {});
    if (typeof helper === 'string') return helper;
    this.#helpers.add(helper);
    void helper.ended.then(() => this.#helpers.delete(helper));
    return helper;
  }

  /** The page may have missed that its agent went on to another conversation, with nothing under way by now. */
  tellAgain(): void {
    this.#isPageNew = true;
    const { told = null, jobs = [] } = this.#agent ?? {};
    if (told && this.#feed.turn.events.length === 0) this.#feed.tell(told);
    else this.#feed.tellAgain();
    if (jobs.length > 0) this.#feed.tell({ kind: 'jobs', jobs });
  }

  /** What the transcript tells, and what was sent and is not written down yet. */
  complete(transcript: ChatEvent[]): ChatEvent[] {
    return this.#feed.turn.complete(transcript);
  }

  /** @returns why it did not start, otherwise */
  async #start(options: ChatSendOptions, folders: string[]): Promise<Agent | string> {
    if (!(await this.host.folders.enter(this.id, options.session))) return IN_OTHER_WINDOW;
    const agent = await this.#begin(options, folders);
    if (typeof agent === 'string') this.host.folders.leave(this.id);
    return agent;
  }

  async #begin({ session, model, effort, mode }: ChatSendOptions, folders: string[]): Promise<Agent | string> {
    if (!isSessionId(session)) return 'That is not a session.';
    // Somebody may have gone on with it in a terminal.
    if (!(await isFree(session))) return IN_TERMINAL;
    this.#session = session;
    const isBegun = (await findTranscript(session)) !== null;
    const args = [
      ...IN_PIECES,
      isBegun ? '--resume' : '--session-id',
      session,
      ...(model === null ? [] : ['--model', model]),
      ...(effort === null ? [] : ['--effort', effort]),
      // Unnamed it would be the one of the person's own settings.
      '--permission-mode',
      mode,
    ];
    const reader = new ClaudeReader();
    const process = await this.#run(args, folders, (line) => this.#hear(agent, reader, line));
    if (typeof process === 'string') return process;
    const agent: Agent = { process, folders, jobs: [], questions: new Map(), told: null, replaced: false };
    void process.ended.then((error) => this.#ended(agent, error));
    return (this.#agent = agent);
  }

  async #run(args: string[], folders: string[], hear: (line: Fields) => void): Promise<ClaudeProcess | string> {
    const folder = await this.host.folders.create(this.id);
    if (!folder.ok) return folder.error;
    const program = await this.host.program();
    if (program === null) return 'Claude Code is not installed.';
    try {
      return new ClaudeProcess(program, folder.path, args, folders, hear);
    } catch (error) {
      return `Could not start Claude Code: ${(error as Error).message}`;
    }
  }

  #hear(agent: Agent, reader: ClaudeReader, line: Fields): void {
    const { process, questions } = agent;
    const events = reader.read(line);
    if (line['type'] === 'control_request') {
      const [question] = events;
      const request = line['request'];
      if (question?.kind === 'permission' && isRecord(request)) {
        questions.set(question.request, isRecord(request['input']) ? request['input'] : {});
        if (question.tool === 'Skill') question.skill = skillFiles(question.input['skill'], process.folders);
      }
      // It would wait for ever for an answer that nobody can give.
      else refuse(process, line['request_id']);
    }
    for (const event of events) {
      if (event.kind === 'done') questions.clear();
      if (event.kind === 'withdrawn') questions.delete(event.request);
      if (event.kind === 'session') this.#follow(agent, event);
      if (event.kind === 'jobs') agent.jobs = event.jobs;
      this.#feed.tell(event);
    }
    this.#rest();
  }

  /** With "/clear" it begins another conversation, of which the next words are part. */
  #follow(agent: Agent, told: ChatEvent & { kind: 'session' }): void {
    agent.told = told;
    if (told.session === this.#session) return;
    this.#session = told.session;
    this.#feed.turn.forgetAnswered();
    void this.host.folders.enter(this.id, told.session);
  }

  #rest(): void {
    if (!this.isWorking) for (const begin of this.#resting.splice(0)) begin();
  }

  #ended(agent: Agent, reason: string | null): void {
    this.#agent = null;
    this.host.folders.leave(this.id);
    // One that does not understand how it was started may say so to nobody, and be content.
    const isCutShort = this.isWorking && !agent.process.isStopping;
    const error = reason ?? (isCutShort ? 'Claude Code ended before it had answered.' : null);
    const exit = { kind: 'exit', error } as const;
    if (agent.replaced) this.#feed.turn.note(exit);
    else this.#feed.tell(exit);
    this.#rest();
  }

  /** Never in the line: it may be what keeps the agent from doing harm. */
  #change(request: object): void {
    if (this.#agent && !this.#agent.process.isStopping) void this.#tell(this.#agent, request);
    else if (this.#sending > 0) this.#changes.push(request);
  }

  async #tell(agent: Agent, request: object): Promise<void> {
    const { ok } = await agent.process.ask(request);
    // The page shows already what was wished.
    if (!ok && agent.told && this.#agent === agent) this.#feed.tell(agent.told);
  }
}

function allow(input: Fields, { input: page, acceptEdits }: PermissionAnswer): object {
  const answers = isRecord(page) ? page['answers'] : undefined;
  return {
    behavior: 'allow',
    updatedInput: answers === undefined ? input : { ...input, answers },
    ...(acceptEdits === true && {
      updatedPermissions: [{ type: 'setMode', mode: 'acceptEdits', destination: 'session' }],
    }),
  };
}

const deny = ({ message }: PermissionAnswer) => ({
  behavior: 'deny',
  message: typeof message === 'string' && message ? message : 'The person declined this.',
});

function refuse(process: ClaudeProcess, request: unknown): void {
  if (typeof request !== 'string') return;
  const response = { subtype: 'error', request_id: request, error: 'Not supported by Tarvik.' };
  process.write({ type: 'control_response', response });
}
