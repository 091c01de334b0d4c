import { setTimeout as sleep } from 'node:timers/promises';
import {
  type ChatEvent,
  type ChatImage,
  type ChatMode,
  type ChatSendOptions,
  type ChatSent,
  isSessionId,
  type PermissionAnswer,
  type WrittenPlace,
} from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { Id } from '../../shared/mcp/protocol.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { Turns } from '../../shared/turns.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import { isFree } from '../agents/claude-sessions.ts';
import { ChatFeed } from './chat-feed.ts';
import { IN_OTHER_WINDOW } from './chat-folders.ts';
import type { ChatHost } from './claude-chat.ts';
import { CodexCommands } from './codex-commands.ts';
import { changesIn, type FileChange, readNotification, toolOfServer } from './codex-reader.ts';
import type { CodexServer, Reply, ThreadOwner } from './codex-server.ts';
import { type DrivenChat, type Ended, IN_TERMINAL } from './driven-chats.ts';
import { checkFolders } from './message-parts.ts';
import { writtenPlaces } from './written-places.ts';

/** How long (ms) Codex may take to end a turn that it was asked to stop. */
const PATIENCE = 4_000;
/** How long (ms) the server of Codex's shells keeps a conversation after the last one has left, and how often one asks. */
const KEPT_MS = 75_000;
const ASK_MS = 1_000;
const isKept = ({ error }: Reply): boolean => error?.endsWith('already has an active writer') === true;
const KEPT = 'Codex still keeps this conversation for the shell that it was in. It goes on here within a minute.';
const NO_SERVER = 'Codex is not installed, or would not start.';
const GOES_ON = 'It goes on in the background.';
const LEFT: Reply = { result: {}, error: 'Codex was stopped before it answered.' };

interface CodexChatHost extends Pick<ChatHost, 'folders' | 'emit'> {
  /** Codex's server, started when it does not run; null when there is none. */
  server(): Promise<CodexServer | null>;
  /** Another chat that is being answered on it. */
  other(id: string): string | undefined;
}

interface Thread {
  id: string;
  server: CodexServer;
}

/** What Codex waits to hear: how a yes or a no is said depends on what it asked. */
interface Question {
  id: Id;
  reply(answer: PermissionAnswer): object;
}

class Turn {
  /** Unknown until Codex has taken the message. */
  id: string | null = null;
  /** It is to be stopped as soon as it can be named. */
  isUnwanted = false;
  end = () => {};
  readonly ended = new Promise<void>((resolve) => (this.end = resolve));
}

/** A conversation that was asked for before somebody pressed "Stop", and may still come. */
interface Unwanted {
  server: CodexServer;
  /** Nobody is in it on our behalf. */
  gone: Promise<unknown>;
}

/** One chat with Codex: a conversation on the server that all of them share. */
export class CodexChat implements DrivenChat, ThreadOwner {
  #thread: Thread | null = null;
  #unwanted: Unwanted | null = null;
  #turn: Turn | null = null;
  /** What Codex waits to hear, by the name that the page has for it. */
  #questions = new Map<string, Question>();
  /** By step: what it is to change. Codex does not say it again when it asks for leave. */
  #changes = new Map<string, FileChange[]>();
  #commands = new CodexCommands(async (what, params) => {
    const { id: threadId, server } = this.#thread ?? {};
    return (await server?.request(`thread/backgroundTerminals/${what}`, { threadId, ...params })) ?? LEFT;
  });
  /** Where it works. */
  #folder: string | null = null;
  #feed: ChatFeed;
  /** Each message begins when the one before has been taken. */
  #line = new Turns();
  /** How often it was stopped. Who has waited since before that for Codex to take a message gives up. */
  #stops = 0;
  #isStopped = () => false;
  #giveUp = () => {};
  /** Codex is to leave it, and so has not failed when it is gone. */
  #isLeaving = false;
  /** The page that sent the last message has gone. */
  #isPageNew = false;

  constructor(
    private id: string,
    private host: CodexChatHost,
  ) {
    this.#feed = new ChatFeed((events) => host.emit(id, events));
  }

  get thread(): string | null {
    return this.#thread?.id ?? null;
  }

  get isWorking(): boolean {
    return this.#turn !== null || this.#commands.jobs.length > 0;
  }

  async send(text: string, options: ChatSendOptions, images: ChatImage[]): Promise<ChatSent> {
    const stops = this.#stops;
    const message = this.#feed.turn.take(text, options, images);
    const sent = await this.#line.next(async (): Promise<ChatSent> => {
      this.#isStopped = () => this.#stops !== stops;
      if (this.#turn) return { ok: false, error: 'Codex is still at work on the last message.' };
      this.#isPageNew = false;
      this.#feed.turn.begin(message);
      const sent = await this.#send(text, options, images);
      // The page that sent it has the reason from the answer.
      if (!sent.ok) this.#feed.tell({ kind: 'done', error: this.#isPageNew ? sent.error : null, stopped: false });
      return sent;
    });
    if (!sent.ok && !sent.isHanded) this.#feed.turn.giveBack(message);
    return sent;
  }

  async #send(text: string, options: ChatSendOptions, images: ChatImage[]): Promise<ChatSent> {
    const folder = await this.host.folders.create(this.id);
    if (!folder.ok) return folder;
    this.#folder = folder.path;
    const how = {
      ...(options.model !== null && { model: options.model }),
      approvalPolicy: POLICIES[options.mode],
    };
    // It has just ended, and is not quite gone.
    if (this.#thread?.server.takesRequests === false) await this.#thread.server.ended;
    // Its end would be taken for that of the same one, asked for anew: nobody would hear the answer.
    if (this.#unwanted) await this.#unlessLeft(this.#unwanted.gone, null);
    const thread = this.#thread ?? (await this.#open(folder.path, options, how));
    if (typeof thread === 'string') return { ok: false, error: thread };
    const folders = [folder.path, ...(await checkFolders(options.folders))];
    if (this.#isStopped()) return { ok: false, error: LEFT.error! };
    const input = [
      ...images.map(({ mediaType, data }) => ({ type: 'image', url: `data:${mediaType};base64,${data}` })),
      ...(text.trim() ? [{ type: 'text', text }] : []),
    ];
    const turn = new Turn();
    this.#turn = turn;
    const taken = thread.server
      .request('turn/start', {
        threadId: thread.id,
        clientUserMessageId: options.id,
        input,
        ...how,
        ...(options.effort !== null && { effort: options.effort }),
        sandboxPolicy:
          options.mode === 'plan'
            ? { type: 'readOnly' }
            : { type: 'workspaceWrite', writableRoots: folders, networkAccess: false },
      })
      .then((reply) => {
        if (reply.error === null) this.#name(turn, reply.result);
        else this.#endTurn(turn);
        return reply;
      });
    const { error, isLate = false } = await this.#unlessLeft(taken, { ...LEFT, isLate: true });
    return error === null
      ? { ok: true, session: thread.id }
      : { ok: false, error: error || 'Codex did not take the message.', isHanded: isLate };
  }

  /** @returns why there is no conversation, otherwise */
  async #open(cwd: string, options: ChatSendOptions, how: object): Promise<Thread | string> {
    if (!(await this.host.folders.enter(this.id, options.session))) return IN_OTHER_WINDOW;
    const begun = await this.#begin(cwd, options, how);
    if (typeof begun === 'string') {
      this.host.folders.leave(this.id);
      return begun;
    }
    // Of a new one that is known only now.
    if (!(await this.host.folders.enter(this.id, begun.id))) return IN_OTHER_WINDOW;
    begun.server.own(begun.id, this);
    return (this.#thread = begun);
  }

  async #begin(cwd: string, { session, mode }: ChatSendOptions, how: object): Promise<Thread | string> {
    if (isSessionId(session) && !(await this.#unlessLeft(isFree(session), true))) return IN_TERMINAL;
    const server = await this.#unlessLeft(this.host.server(), null);
    if (!server) return this.#isStopped() ? LEFT.error! : NO_SERVER;
    const place = { cwd, ...how, sandbox: mode === 'plan' ? 'read-only' : 'workspace-write' };
    const ask = async () => {
      if (this.#isStopped()) return LEFT;
      const asked = isSessionId(session)
        ? server.request('thread/resume', { threadId: session, excludeTurns: true, ...place })
        : server.request('thread/start', place);
      const reply = await this.#unlessLeft(asked, LEFT);
      if (reply === LEFT) this.#refuse(server, asked);
      return reply;
    };
    let reply = await ask();
    if (isKept(reply)) this.#feed.tell({ kind: 'delay', reason: KEPT });
    for (const until = performance.now() + KEPT_MS; isKept(reply) && performance.now() < until; reply = await ask())
      await this.#unlessLeft(sleep(ASK_MS), undefined);
    if (isKept(reply)) return IN_TERMINAL;
    const { result, error } = reply;
    const id = threadIn(result);
    if (!id) return error || 'Codex would not start the conversation.';
    this.#feed.tell({ kind: 'session', session: id, model: textIn(result['model']), mode });
    return { id, server };
  }

  #refuse(server: CodexServer, asked: Promise<Reply>): void {
    const gone = asked.then(async ({ result }) => {
      const id = threadIn(result);
      if (id && (await server.letsGo())) await server.release(id);
      // An older Codex keeps it until it ends: that is seen to when somebody wants it.
      else if (id) {
        server.own(id, this);
        this.#thread = { id, server };
      }
      if (this.#unwanted === unwanted) this.#unwanted = null;
    });
    const unwanted = { server, gone };
    this.#unwanted = unwanted;
  }

  #unlessLeft<T>(answer: Promise<T>, otherwise: T): Promise<T> {
    return new Promise((resolve) => {
      this.#giveUp = () => resolve(otherwise);
      if (this.#isStopped()) this.#giveUp();
      void answer.then(resolve);
    });
  }

  interrupt(): void {
    this.#stops++;
    if (this.#turn) this.#end(this.#turn);
    else this.#giveUp();
  }

  async endJob(job: string): Promise<Outcome> {
    const isOver = await this.#commands.end(job);
    this.#tellJobs();
    return isOver ? { ok: true } : { ok: false, error: 'Codex did not end it.' };
  }

  #end(turn: Turn): void {
    turn.isUnwanted = true;
    const [thread, turnId] = [this.#thread, turn.id];
    if (thread && turnId) void thread.server.request('turn/interrupt', { threadId: thread.id, turnId });
  }

  /** Codex has said which one it is. */
  #name(turn: Turn, told: Fields): void {
    if (turn.id !== null) return;
    turn.id = textIn(fieldsOf(told['turn'])?.['id']);
    if (turn.isUnwanted) this.#end(turn);
  }

  answer(request: string, answer: PermissionAnswer): void {
    const question = this.#questions.get(request);
    if (!question || !isRecord(answer)) return;
    this.#questions.delete(request);
    this.#feed.turn.answered(request);
    this.#thread?.server.answer(question.id, question.reply(answer));
  }

  whileStopped(job: () => Promise<Outcome>, anyway: boolean): Promise<Ended> {
    this.#isLeaving = true;
    this.interrupt();
    this.#giveUp();
    return this.#line.next(async () => {
      const left = await this.#leave(anyway);
      this.#isLeaving = false;
      return left.ok ? job() : left;
    });
  }

  /** @param anyway also when that ends the work of others */
  async #leave(anyway: boolean): Promise<Ended> {
    const late = (ms = PATIENCE) => sleep(ms, false, { ref: false });
    if (this.#unwanted) await Promise.race([this.#unwanted.gone, late()]);
    const [thread, turn] = [this.#thread, this.#turn];
    const server = this.#unwanted?.server ?? thread?.server;
    if (!server) return { ok: true };
    // Who insists has waited before.
    if (turn) await Promise.race([turn.ended, late(anyway ? 1_000 : PATIENCE)]);
    await Promise.race([this.#commands.stopAll(), late()]);
    if (thread && !this.#unwanted && !this.#turn && (await Promise.race([server.letsGo(), late()])))
      await Promise.race([server.release(thread.id), late()]);
    else {
      // Only with the end of the server, which carries all chats, nobody is in the conversation any more.
      const atWork = anyway ? undefined : this.host.other(this.id);
      if (atWork) return { ok: false, error: 'Codex is at work in another chat. Try again when it stops.', atWork };
      await server.stop();
    }
    this.lose();
    return { ok: true };
  }

  tellAgain(): void {
    this.#isPageNew = true;
    this.#feed.tellAgain();
    if (this.#commands.jobs.length > 0) this.#tellJobs();
  }

  #tellJobs(): void {
    this.#feed.tell({ kind: 'jobs', jobs: this.#commands.jobs });
  }

  /** What Codex remembers of the conversation, and what it has only just been asked. */
  complete(history: ChatEvent[]): ChatEvent[] {
    return this.#feed.turn.complete(history);
  }

  // What the server says

  hear(method: string, params: Fields): void {
    const item = fieldsOf(params['item']) ?? {};
    if (method === 'turn/started') {
      this.#name((this.#turn ??= new Turn()), params);
    } else if (method === 'item/started' && item['type'] === 'fileChange' && typeof item['id'] === 'string') {
      this.#changes.set(item['id'], changesIn(item));
    } else if (method === 'turn/completed' && this.#turn) this.#endTurn(this.#turn);
    const resolved = method === 'serverRequest/resolved' && `codex-${params['requestId']}`;
    if (resolved && this.#questions.delete(resolved)) this.#feed.tell({ kind: 'withdrawn', request: resolved });
    if (method === 'item/started') this.#commands.begin(item);
    const was = method === 'item/completed' ? this.#commands.ended(item) : undefined;
    // It stands there as stopped.
    if (was === 'unwanted') return;
    const events = readNotification(method, params);
    for (const event of events) {
      this.#feed.tell(event);
      if (event.kind === 'done') void this.#endCommands(event.stopped);
    }
    if (was === 'left behind') this.#tellJobs();
  }

  async #endCommands(isStopped: boolean): Promise<void> {
    const left = await this.#commands.endTurn(isStopped);
    for (const id of left) this.#feed.tell({ kind: 'result', id, output: GOES_ON, error: false });
    if (left.length > 0) this.#tellJobs();
  }

  ask(id: Id, method: string, params: Fields): boolean {
    const asked = this.#askedBy(method, params);
    if (!asked) return false;
    const { tool, input, places = [], acceptEdits = false, reply = decide } = asked;
    const request = `codex-${id}`;
    const description = textIn(params['reason']) ?? textIn(params['message']);
    this.#questions.set(request, { id, reply });
    this.#feed.tell({ kind: 'permission', request, tool, input, description, acceptEdits, places });
    return true;
  }

  #askedBy(method: string, params: Fields): Asked | null {
    switch (method) {
      case 'item/commandExecution/requestApproval': {
        const { cwd, networkApprovalContext: network, additionalPermissions } = params;
        const command = textIn(params['command']) ?? '';
        const reach = { ...(network ? { network } : {}), ...(additionalPermissions ? { additionalPermissions } : {}) };
        return { tool: 'Bash', input: { command, ...(cwd !== this.#folder && { cwd }), ...reach } };
      }
      case 'item/fileChange/requestApproval': {
        const changes = this.#changes.get(textIn(params['itemId']) ?? '') ?? [];
        const [first, ...others] = changes;
        const several = { changes: changes.map(({ tool, input }) => ({ tool, ...input })) };
        const { tool, input } = first && others.length === 0 ? first : { tool: 'Edit', input: first ? several : {} };
        const places = writtenPlaces(changes.flatMap(({ input }) => [input['file_path'], input['move_path']]));
        const { grantRoot } = params;
        return { tool, input: { ...input, ...(grantRoot ? { grantRoot } : {}) }, places, acceptEdits: true };
      }
      case 'mcpServer/elicitation/request': {
        const { tool_name: tool, tool_params: given } = fieldsOf(params['_meta']) ?? {};
        const fields = fieldsOf(fieldsOf(params['requestedSchema'])?.['properties']);
        // Anything else wants a form to be filled in, or a page to be opened.
        if (params['mode'] !== 'form' || Object.keys(fields ?? {}).length > 0) return null;
        return { tool: toolOfServer(params['serverName'], tool), input: fieldsOf(given) ?? {}, reply: act };
      }
      default:
        return null;
    }
  }

  lose(): void {
    if (!this.#thread) return;
    const isCutOff = Boolean(this.#turn?.id) && !this.#isLeaving;
    this.host.folders.leave(this.id);
    this.#thread = null;
    this.#commands.forget();
    if (this.#turn) this.#endTurn(this.#turn);
    this.#feed.tell({ kind: 'exit', error: isCutOff ? 'Codex stopped.' : null });
  }

  #endTurn(turn: Turn): void {
    if (this.#turn === turn) this.#turn = null;
    this.#questions.clear();
    this.#changes.clear();
    turn.end();
  }
}

const threadIn = (told: Fields): string | null => textIn(fieldsOf(told['thread'])?.['id']);

interface Asked extends Pick<ChatEvent & { kind: 'permission' }, 'tool' | 'input'> {
  places?: WrittenPlace[];
  acceptEdits?: boolean;
  reply?: Question['reply'];
}

const decide: Question['reply'] = ({ allow, acceptEdits }) => {
  const accepted = acceptEdits === true ? 'acceptForSession' : 'accept';
  return { decision: allow === true ? accepted : 'decline' };
};

/** As servers are answered, which know nothing of decisions. */
const act: Question['reply'] = ({ allow }) =>
  allow === true ? { action: 'accept', content: {}, _meta: null } : { action: 'decline', content: null, _meta: null };

const POLICIES: Record<ChatMode, string> = {
  default: 'untrusted',
  acceptEdits: 'on-request',
  plan: 'on-request',
  auto: 'never',
};
