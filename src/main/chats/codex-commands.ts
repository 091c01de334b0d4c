import { type Fields, fieldsOf, textIn } from '../agents/agent-files.ts';

interface Command {
  name: string;
  state: 'in turn' | 'left behind' | 'unwanted';
}

/** The commands that Codex runs in a conversation: they outlive the turn that began them, also one that was stopped. */
export class CodexCommands {
  /** By step. */
  #running = new Map<unknown, Command>();

  /** @param end ends that of a step, and answers whether it did */
  constructor(private end: (step: unknown) => Promise<boolean>) {}

  begin({ id, type, command, commandActions: actions }: Fields): void {
    if (type !== 'commandExecution') return;
    // In its own words, without the shell around them.
    const [only, ...others] = Array.isArray(actions) ? actions : [];
    const name = (others.length === 0 && textIn(fieldsOf(only)?.['command'])) || textIn(command) || 'A command';
    this.#running.set(id, { name, state: 'in turn' });
  }

  /** Answers what it was doing by then. */
  ended({ id }: Fields): Command['state'] | undefined {
    const command = this.#running.get(id);
    this.#running.delete(id);
    return command?.state;
  }

  /** What goes on in the background. */
  get jobs(): string[] {
    return [...this.#running.values()].filter(({ state }) => state === 'left behind').map(({ name }) => name);
  }

  /**
   * The turn is over. Whoever stops one means what it runs, too; an older Codex cannot end that.
   * @returns the steps that go on all the same
   */
  async endTurn(isStopped: boolean): Promise<string[]> {
    const own = [...this.#running].filter(([, { state }]) => state === 'in turn');
    for (const [, command] of own) command.state = 'left behind';
    if (isStopped) await this.#stop(own);
    return own.filter(([id, { state }]) => this.#running.has(id) && state === 'left behind').map(([id]) => String(id));
  }

  stopAll(): Promise<unknown> {
    return this.#stop([...this.#running]);
  }

  #stop(commands: [unknown, Command][]): Promise<unknown> {
    const stop = async ([step, command]: [unknown, Command]) => {
      command.state = 'unwanted';
      if (!(await this.end(step))) command.state = 'left behind';
    };
    return Promise.all(commands.map(stop));
  }

  forget(): void {
    this.#running.clear();
  }
}
