import type { ChatJob } from '../../shared/chats.ts';
import { isRecord } from '../../shared/is-record.ts';
import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';
import type { Reply } from './codex-server.ts';

interface Command {
  name: string;
  state: 'in turn' | 'left behind' | 'unwanted';
}

type Entry = [step: unknown, command: Command];

/** The commands that Codex runs in a conversation: they outlive the turn that began them, also one that was stopped. */
export class CodexCommands {
  /** By step. */
  #begun = new Map<unknown, Command>();

  /** @param ask has the conversation's terminals listed, or one of them ended */
  constructor(private ask: (what: 'list' | 'terminate', params: object) => Promise<Reply>) {}

  begin({ id, type, command, commandActions: actions }: Fields): void {
    if (type !== 'commandExecution') return;
    // In its own words, without the shell around them.
    const [only, ...others] = Array.isArray(actions) ? actions : [];
    const name = (others.length === 0 && textIn(fieldsOf(only)?.['command'])) || textIn(command) || 'A command';
    this.#begun.set(id, { name, state: 'in turn' });
  }

  /** Answers what it was doing by then. */
  ended({ id }: Fields): Command['state'] | undefined {
    const command = this.#begun.get(id);
    this.#begun.delete(id);
    return command?.state;
  }

  /** What goes on in the background. */
  get jobs(): ChatJob[] {
    const left = [...this.#begun].filter(([, { state }]) => state === 'left behind');
    return left.map(([step, { name }]) => ({ id: String(step), name }));
  }

  /** Answers whether it does not go on. */
  async end(job: string): Promise<boolean> {
    const command = this.#begun.get(job);
    return command?.state !== 'left behind' || (await this.#settle([[job, command]], true)).length === 0;
  }

  /**
   * The turn is over. Whoever stops one means what it runs, too.
   * @returns the steps that go on all the same
   */
  async endTurn(isStopped: boolean): Promise<string[]> {
    const own = [...this.#begun].filter(([, { state }]) => state === 'in turn');
    const left = await this.#settle(own, isStopped);
    return left.map(([step]) => String(step));
  }

  async stopAll(): Promise<void> {
    await this.#settle([...this.#begun], true);
  }

  /** Answers those that go on. */
  async #settle(commands: Entry[], areToEnd: boolean): Promise<Entry[]> {
    const mark = (some: Entry[], state: Command['state']) => some.forEach(([, command]) => (command.state = state));
    mark(commands, areToEnd ? 'unwanted' : 'left behind');
    const left = commands.length > 0 ? await this.#leftOf(commands, areToEnd) : [];
    mark(commands, 'unwanted');
    mark(left, 'left behind');
    return left;
  }

  async #leftOf(commands: Entry[], areToEnd: boolean): Promise<Entry[]> {
    const { result, error } = await this.ask('list', {});
    const terminals = Array.isArray(result['data']) ? result['data'].filter(isRecord) : [];
    const processes = new Map(terminals.map(({ itemId, processId }) => [itemId, processId]));
    // An older Codex does not tell. With the others, what still waited for a yes has never begun.
    const running = commands.filter(([step]) => this.#begun.has(step) && (error !== null || processes.has(step)));
    if (!areToEnd) return running;
    const ends = running.map(([step]) => this.ask('terminate', { processId: processes.get(step) }));
    const ended = await Promise.all(ends);
    return running.filter((_, at) => ended[at]!.result['terminated'] !== true);
  }

  forget(): void {
    this.#begun.clear();
  }
}
