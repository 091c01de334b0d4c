import { guard } from '../../core/tasks/guard.ts';
import type { Page } from '../../desktop/channels.ts';
import { Host } from '../../desktop/host.ts';
import { endUnserved } from '../../hosts/terminal/endings.ts';
import { processesUnder, processTree } from '../../hosts/terminal/process-table.ts';
import type { HostToMain, MainToHost } from '../../hosts/terminal/protocol.ts';
import { TERMINAL_LINE } from '../../shared/channels/terminals.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { inside } from '../../shared/paths.ts';
import type { TerminalActivity, TerminalSession } from '../../shared/terminals.ts';

type Answer = Extract<HostToMain, { seq: number }>;
type Question = Extract<MainToHost, { seq: number }>;
type Unnumbered<Q> = Q extends Question ? Omit<Q, 'seq'> : never;

/** The host gives what runs in its shells three seconds to end, and then ends it. */
const END_MS = 4_000;

/**
 * Owns the host process that runs every shell: starts it on first use, introduces the page to it, and tells the
 * page when its shells were lost with it. What is typed and printed goes directly between page and host.
 */
export class TerminalHost {
  #host: Host | null = null;
  /** How many hosts there have been: no shell's id is ever used again. */
  #lives = 0;
  #lastSeq = 0;
  #waiting = new Map<number, (answer: Answer) => void>();
  #shells = new Map<string, TerminalSession>();
  #page: Page | null = null;
  /** Of the shells that run. */
  #processes = new Set<number>();
  #isOver = false;

  constructor(
    private script: string,
    private lost: (ids: string[]) => void,
    /** Asked where the system does not tell: an agent goes on naming a folder that has been moved. */
    private agentFolder: (running: TerminalActivity) => Promise<string | null> = async () => null,
  ) {}

  /** The page that is to have a line to the host, now and whenever a new host starts. */
  connect(page: Page): void {
    this.#page = page;
    if (this.#host) this.#introduce(this.#host);
    else this.#start();
  }

  /** Starts the host before anybody needs it. */
  prepare(): void {
    if (!this.#host) this.#start();
  }

  async create(cwd: string, title?: string): Promise<Outcome<{ session: TerminalSession }>> {
    const answer = await this.#ask({ kind: 'create', cwd, title });
    return answer.kind === 'created'
      ? answer.result
      : { ok: false, error: 'The terminal process answered something else.' };
  }

  list(): TerminalSession[] {
    return [...this.#shells.values()];
  }

  /** The ids of the shells that were started in a folder, or below it. */
  startedIn(folder: string): string[] {
    return this.list().flatMap(({ id, cwd }) => (inside(cwd, folder) ? [id] : []));
  }

  /** @param surely with the folder of each shell, also where that takes long to find out */
  async activity(surely = false): Promise<TerminalActivity[]> {
    if (!this.#host) return [];
    const answer = await this.#ask({ kind: 'activity', surely });
    const found = answer.kind === 'activity' ? answer.result : [];
    return Promise.all(found.map(async (row) => ({ ...row, folder: row.folder ?? (await this.agentFolder(row)) })));
  }

  /** What runs in the shells whose work is in a folder now, wherever they were started. */
  async workingIn(folder: string): Promise<TerminalActivity[]> {
    const started = new Map(this.list().map(({ id, cwd }) => [id, cwd]));
    return (await this.activity(true)).filter((row) => inside(row.folder ?? started.get(row.id) ?? '', folder));
  }

  /** Whether a process was started in one of the shells. */
  async holds(pid: number): Promise<boolean> {
    const shells = [...this.#processes];
    const table = (await processTree(shells)) ?? [];
    return shells.some((shell) => processesUnder(table, shell).some((row) => row.pid === pid));
  }

  /** Whether a coding agent works in one of these shells. */
  async working(ids: readonly string[]): Promise<boolean> {
    if (!this.#host || !ids.length) return false;
    const answer = await this.#ask({ kind: 'working', ids: [...ids] });
    return answer.kind === 'working' && answer.result === true;
  }

  /** Ends shells with everything that runs in them, and waits until none of it is left. */
  async end(ids: readonly string[]): Promise<void> {
    if (this.#host && ids.length) await this.#ask({ kind: 'end', ids: [...ids] });
  }

  kill(id: string): void {
    this.#shells.delete(id);
    this.#tell({ kind: 'kill', id });
  }

  /** Ends every shell with what ends with it, and waits for that. */
  async disposeAll(): Promise<void> {
    this.#isOver = true;
    this.#shells.clear();
    if (this.#host) await this.#ask({ kind: 'dispose' });
  }

  #start(): Host {
    const host: Host = new Host(
      this.script,
      { message: (message) => this.#receive(message), exit: () => this.#lose(host) },
      { args: [String(++this.#lives)], patience: END_MS },
    );
    this.#host = host;
    this.#introduce(host);
    return host;
  }

  #introduce(host: Host): void {
    if (this.#page && !this.#page.gone) this.#page.introduce(host, TERMINAL_LINE);
  }

  #tell(message: MainToHost): void {
    this.#host?.post(message);
  }

  #ask(question: Unnumbered<Question>): Promise<Answer> {
    const seq = ++this.#lastSeq;
    const host = this.#host ?? this.#start();
    return new Promise((resolve) => {
      this.#waiting.set(seq, resolve);
      host.post({ ...question, seq });
    });
  }

  #receive(message: HostToMain): void {
    if (message.kind === 'process') {
      const { pid, runs } = message;
      if (runs) this.#processes.add(pid);
      else this.#processes.delete(pid);
      // Some shells ignore that their terminal has gone.
      return runs ? guard.watch(pid) : guard.release(pid);
    }
    if (message.kind === 'exit') {
      this.#shells.delete(message.id);
      return;
    }
    // Before anybody else hears of it: the next message may already be its end.
    if (message.kind === 'created' && message.result.ok) {
      this.#shells.set(message.result.session.id, message.result.session);
    }
    this.#waiting.get(message.seq)?.(message);
    this.#waiting.delete(message.seq);
  }

  /** Nothing starts a new host here: the next shell does. */
  #lose(host: Host): void {
    if (this.#host !== host) return;
    this.#host = null;
    if (!this.#isOver) {
      const shells = [...this.#processes];
      // Nobody else tells of their end any more, and their numbers will be given to others.
      void endUnserved(shells).finally(() => shells.forEach((pid) => guard.release(pid)));
    }
    this.#processes.clear();
    const lost = [...this.#shells.keys()];
    this.#shells.clear();
    if (lost.length) this.lost(lost);
    const error = 'The terminal process stopped unexpectedly. Try again.';
    for (const [seq, answer] of this.#waiting) answer({ kind: 'created', seq, result: { ok: false, error } });
    this.#waiting.clear();
  }
}
