import { CODEX_KEEPS } from '../../shared/agents.ts';
import type { Id } from '../../shared/mcp/protocol.ts';
import { failure, isId, success } from '../../shared/mcp/protocol.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import { AgentProcess } from './agent-process.ts';

const METHOD_NOT_FOUND = -32601;

/** An error is one sentence. With `isLate` nobody knows whether it was done all the same. */
export type Reply = { result: Fields; error: string | null; isLate?: true };

/** Whoever a conversation on the server belongs to. */
export interface ThreadOwner {
  hear(method: string, params: Fields): void;
  /** False: there is no answer to that. */
  ask(id: Id, method: string, params: Fields): boolean;
  /** The server has ended, and every conversation on it. */
  lose(): void;
}

/** One run of Codex's server, which carries the conversations of all chats. */
export class CodexServer {
  /** Whether it answered when it was greeted. */
  readonly ready: Promise<boolean>;
  #process: AgentProcess;
  #waiting = new Map<unknown, (reply: Reply) => void>();
  #lastId = 0;
  #owners = new Map<string, ThreadOwner>();
  /** Who waits until it has let go of a conversation. */
  #leaving = new Map<string, () => void>();

  constructor(
    program: string,
    folder: string,
    version: string,
    /** How long (ms) an answer may take. */
    private limit: number,
  ) {
    this.#process = new AgentProcess('Codex', program, ['app-server', '-c', `${CODEX_KEEPS}=0`], folder, (line) =>
      this.#hear(line),
    );
    void this.#process.ended.then(() => this.#ended());
    this.ready = this.#greet(version);
  }

  get takesRequests(): boolean {
    return this.#process.takesLines;
  }

  get ended(): Promise<unknown> {
    return this.#process.ended;
  }

  stop(): Promise<void> {
    return this.#process.stop();
  }

  async #greet(version: string): Promise<boolean> {
    const clientInfo = { name: 'tarvik', title: 'Tarvik', version };
    // Without that nobody can end what a conversation runs in the background.
    const capabilities = { experimentalApi: true };
    const { error } = await this.request('initialize', { clientInfo, capabilities });
    const isGreeted = error === null && this.#process.write({ jsonrpc: '2.0', method: 'initialized' });
    if (!isGreeted) void this.stop();
    return isGreeted;
  }

  request(method: string, params: object): Promise<Reply> {
    const id = ++this.#lastId;
    return new Promise((resolve) => {
      const end = (reply: Reply) => {
        clearTimeout(late);
        this.#waiting.delete(id);
        resolve(reply);
      };
      const late = setTimeout(() => end({ ...refused(`Codex did not answer ${method}.`), isLate: true }), this.limit);
      this.#waiting.set(id, end);
      if (!this.#process.write({ jsonrpc: '2.0', id, method, params })) end(refused('Codex is not running.'));
    });
  }

  answer(id: Id, result: object): void {
    this.#process.write(success(id, result));
  }

  own(thread: string, owner: ThreadOwner): void {
    this.#owners.set(thread, owner);
  }

  /** False: an older one, which lets go of a conversation only with its own end. */
  async letsGo(): Promise<boolean> {
    const { result } = await this.request('config/read', {});
    return fieldsOf(result['config'])?.[CODEX_KEEPS] === 0;
  }

  /** Settles when others can go on with a conversation. It stays in Codex's own history. */
  async release(thread: string): Promise<void> {
    const left = new Promise<void>((leave) => this.#leaving.set(thread, leave));
    this.#owners.delete(thread);
    const { result } = await this.request('thread/unsubscribe', { threadId: thread });
    if (result['status'] === 'unsubscribed') await left;
    this.#leaving.delete(thread);
  }

  #hear({ id, method, params: told, result, error }: Fields): void {
    if (typeof method !== 'string') {
      const reason = fieldsOf(error) && (textIn(fieldsOf(error)!['message']) ?? '');
      return this.#waiting.get(id)?.({ result: fieldsOf(result) ?? {}, error: reason });
    }
    const params = fieldsOf(told) ?? {};
    if (method === 'thread/closed') this.#leaving.get(textIn(params['threadId']) ?? '')?.();
    const owner = this.#owners.get(textIn(params['threadId']) ?? textIn(fieldsOf(params['thread'])?.['id']) ?? '');
    if (!isId(id)) owner?.hear(method, params);
    // It would wait for ever for an answer that nobody can give.
    else if (!owner?.ask(id, method, params))
      this.#process.write(failure(id, METHOD_NOT_FOUND, 'Not supported by Tarvik.'));
  }

  #ended(): void {
    for (const end of this.#waiting.values()) end(refused('Codex stopped.'));
    for (const leave of this.#leaving.values()) leave();
    const owners = [...this.#owners.values()];
    this.#owners.clear();
    for (const owner of owners) owner.lose();
  }
}

const refused = (error: string): Reply => ({ result: {}, error });
