import { agentInCommand } from '../../shared/agents.ts';
import { messageOf, type Outcome } from '../../shared/outcome.ts';
import type { TerminalActivity, TerminalSession } from '../../shared/terminals.ts';
import { allUnder, endingWith, untilEnded, waitingBehind } from './endings.ts';
import { isShell, LineEditing, programName, takesCommands } from './line-editing.ts';
import {
  awaitedKey,
  folderOf,
  hasLostFolder,
  isInFront,
  processesUnder,
  processNow,
  type ProcessRow,
  processTree,
  readsTerminal,
  slowFoldersOf,
  standingOf,
} from './process-table.ts';
import { startPseudoTerminal, type PseudoTerminal } from './pseudo-terminal.ts';

export type Output = { id: string; data: string };
export type Created = Outcome<{ session: TerminalSession }>;

/** A shell's size until a page has laid it out. */
export const FIRST_SIZE = { cols: 80, rows: 24 };
const COALESCE_MS = 4;
const COALESCE_MAX = 64 * 1024;

/** The terminal has got the keyboard, or lost it: told to programs that have asked for it. */
const FOCUS = /^\x1b\[[IO]$/;

/** The program that waits for a build and shows how it goes: where there is a wrapper, that is started by its jar. */
const GRADLE = /\bjava .*(?:gradle-wrapper\.jar|GradleWrapperMain|GradleMain)\b/;

/** Every shell of the workbench: starts and ends them, and hands on what they print in few, large pieces. */
export class TerminalService {
  #shells = new Map<string, PseudoTerminal>();
  #titles = new Map<string, string>();
  #editing = new Map<string, LineEditing>();
  /** Shells that were hung up on and have not ended yet, or left something that has not. */
  #endings = new Set<Promise<void>>();
  #started = 0;
  #held = new Map<string, string[]>();
  #heldSize = 0;
  #timer: NodeJS.Timeout | undefined;
  /** Written to since they last printed: their next output is the answer to a key and does not wait. */
  #typed = new Set<string>();

  constructor(
    private output: (batch: Output[]) => void,
    private exit: (id: string, code: number) => void,
    private prefix = 'term-',
    private start = startPseudoTerminal,
    private readProcesses = processTree,
  ) {}

  create(cwd: string, title?: string): Created {
    const program = userShell();
    const id = `${this.prefix}${this.#started + 1}`;
    try {
      const shell = this.start({
        program,
        args: process.platform === 'win32' ? [] : ['-l'],
        cwd,
        // Tools print links only for terminals they know; the developer's own setting wins.
        env: {
          FORCE_HYPERLINK: '1',
          ...process.env,
          TERM: 'xterm-256color',
          COLORTERM: 'truecolor',
          TERM_PROGRAM: 'Tarvik',
        },
        ...FIRST_SIZE,
        output: (text) => this.#collect(id, text),
        exit: (code) => {
          this.#forget(id);
          this.#handOver();
          this.exit(id, code);
        },
      });
      this.#shells.set(id, shell);
      this.#editing.set(id, new LineEditing());
    } catch (error) {
      return { ok: false, error: describeSpawnFailure(program, error) };
    }
    this.#started++;
    const name = this.#name(title);
    this.#titles.set(id, name);
    return { ok: true, session: { id, title: name, cwd } };
  }

  write(id: string, data: string): void {
    const shell = this.#shells.get(id);
    if (!shell || !data) return;
    // One that was killed has not taken that back, and its shell would begin the next command with "[O".
    if (FOCUS.test(data) && takesCommands(inFront(shell)?.command ?? '')) return;
    this.#typed.add(id);
    if (data.includes('\r')) this.#editing.get(id)!.enters(() => standingOf(inFront(shell)?.pid ?? 0));
    shell.write(data);
  }

  resize(id: string, cols: number, rows: number): void {
    if (cols >= 1 && rows >= 1) quietly(() => this.#shells.get(id)?.resize(cols, rows));
  }

  /** A shell that does not flow is not read, so that its program waits as for a slow terminal. */
  flow(id: string, flowing: boolean): void {
    quietly(() => (flowing ? this.#shells.get(id)?.resume() : this.#shells.get(id)?.pause()));
  }

  /** Hangs up on a shell, which is forgotten at once, and sees to its end. */
  kill(id: string): void {
    if (this.#shells.has(id)) void this.#hangUp([id], endingWith);
  }

  /** Ends shells with everything that runs in them for them alone, and waits until none of it is left. */
  end(ids: readonly string[]): Promise<void> {
    return this.#hangUp(ids, allUnder);
  }

  /** @param ending tells what must have ended with a shell; the rest runs on if it can */
  #hangUp(ids: readonly string[], ending: typeof allUnder): Promise<void> {
    const shells = ids.flatMap((id) => this.#shells.get(id) ?? []);
    ids.forEach((id) => this.#forget(id));
    const ended = this.#endAll(shells, ending).finally(() => this.#endings.delete(ended));
    this.#endings.add(ended);
    return ended;
  }

  async #endAll(shells: PseudoTerminal[], ending: typeof allUnder): Promise<void> {
    // Read before: what a shell has started is below it only while it lives.
    const table = (await this.readProcesses(shells.map(({ pid }) => pid))) ?? [];
    const pids = shells.flatMap(({ pid }) => [pid, ...ending(table, pid).map((row) => row.pid)]);
    for (const shell of shells) {
      // Nobody would read the end of a paused one.
      quietly(() => shell.resume());
      quietly(() => shell.hangUp());
    }
    await untilEnded(pids);
  }

  /** Hangs up on every shell, and waits until all has ended that ends with them. */
  async disposeAll(): Promise<void> {
    void this.#hangUp([...this.#shells.keys()], endingWith);
    this.#take();
    await Promise.all(this.#endings);
  }

  /** Whether a shell would read what is written now; taken for granted where nobody can tell. */
  isAtPrompt(id: string): boolean {
    const shell = this.#shells.get(id);
    if (!shell) return false;
    const front = inFront(shell);
    // A shell that is fed by a file or another program asks for no command.
    if (front === null) return true;
    return !front.isFed && this.#editing.get(id)!.isAtPrompt(front.command, () => standingOf(front.pid));
  }

  #awaits(id: string, shell: PseudoTerminal, below: readonly ProcessRow[]): TerminalActivity['awaits'] {
    const front = inFront(shell);
    if (!front) return 'unsure';
    if (front.isFed) return null;
    const editing = this.#editing.get(id)!;
    const isShell = takesCommands(front.command);
    const awaits = isShell ? editing.awaits(front.command, () => (front.pid ? awaitedKey(front.pid) : null)) : null;
    // What the files start with which a shell begins is still in its own group.
    const asks = ({ pid, group }: ProcessRow) => group === front.pid && (awaitedKey(pid) ?? 'none') !== 'none';
    return awaits ?? (below.some(asks) ? 'key' : null);
  }

  /**
   * What runs in every shell, from one reading of the processes below them.
   * @param surely with the folder of each, also where that takes long to find out
   */
  async activity(surely = false): Promise<TerminalActivity[]> {
    const table = (await this.readProcesses([...this.#shells.values()].map(({ pid }) => pid))) ?? [];
    const workers = new Map<string, number>();
    const rows = [...this.#shells].map(([id, shell]) => {
      const below = processesUnder(table, shell.pid);
      const command = restOfPipeline(table, shell.pid) ?? quietly(() => shell.foreground()) ?? '';
      let agent = agentInCommand(command);
      // An agent installed as a script runs under an interpreter, whose name says nothing.
      const running = below.find((process) => agentInCommand(process.command));
      if (running) agent ??= agentInCommand(running.command);
      const agentReads = agent !== null && (!running || isInFront(running.pid));
      const worker = running?.pid ?? shell.pid;
      workers.set(id, worker);
      const places = { folder: folderOf(worker), isStranded: hasLostFolder(worker) };
      const builds = below.some((process) => GRADLE.test(process.command));
      const atPrompt = this.isAtPrompt(id);
      const awaits = this.#awaits(id, shell, below);
      const waiting = atPrompt ? waitingBehind(table, shell.pid) : undefined;
      const atWork = atPrompt
        ? waiting
          ? programName(waiting.command)
          : null
        : nameInFront(table, shell.pid, command);
      const agentPid = running?.pid ?? null;
      return { id, command, atPrompt, awaits, atWork, agent: agent?.id ?? '', agentPid, agentReads, ...places, builds };
    });
    const untold = rows.filter(({ folder }) => folder === null).map(({ id }) => workers.get(id)!);
    if (!surely || untold.length === 0) return rows;
    const folders = await slowFoldersOf(untold);
    return rows.map((row) => ({ ...row, folder: row.folder ?? folders.get(workers.get(row.id)!) ?? null }));
  }

  /** Shells that come back after a restart bring their names along, and the count begins anew. */
  #name(title = ''): string {
    const taken = new Set(this.#titles.values());
    if (title.trim() && !(/^Local \d+$/.test(title) && taken.has(title))) return title;
    let number = this.#started;
    while (taken.has(`Local ${number}`)) number++;
    return `Local ${number}`;
  }

  #collect(id: string, text: string): void {
    this.#editing.get(id)?.printed(text, () => inFront(this.#shells.get(id)!)?.command ?? '');
    const chunks = this.#held.get(id);
    if (chunks) chunks.push(text);
    else this.#held.set(id, [text]);
    this.#heldSize += text.length;
    if (this.#typed.delete(id) || this.#heldSize >= COALESCE_MAX) this.#handOver();
    else this.#timer ??= setTimeout(() => this.#handOver(), COALESCE_MS);
  }

  #handOver(): void {
    const held = this.#take();
    if (held.size) this.output([...held].map(([id, chunks]) => ({ id, data: chunks.join('') })));
  }

  #take(): Map<string, string[]> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const held = this.#held;
    this.#held = new Map();
    this.#heldSize = 0;
    return held;
  }

  #forget(id: string): void {
    this.#shells.delete(id);
    this.#titles.delete(id);
    this.#editing.delete(id);
    this.#typed.delete(id);
  }
}

/** What has the keyboard of a shell's terminal; null where nobody can tell. */
function inFront(shell: PseudoTerminal): { pid: number; command: string; isFed: boolean } | null {
  const front = processNow(shell.pid)?.foreground ?? 0;
  if (front <= 0) {
    const command = quietly(() => shell.foreground());
    return command ? { pid: 0, command, isFed: false } : null;
  }
  // Empty where the first program of a pipeline has ended and others go on.
  return { pid: front, command: processNow(front)?.command ?? '', isFed: !readsTerminal(front) };
}

/** The same where that is no prompt, by the name that people know it by. */
function nameInFront(rows: readonly ProcessRow[], shell: number, command: string): string {
  if (!isShell(command)) return command;
  const front = rows.find(({ pid }) => pid === shell)?.foreground;
  const name = programName(rows.find(({ pid }) => pid === front)?.command || command);
  // What a shell runs for itself stays in its group.
  const helper = processesUnder(rows, shell).findLast((row) => row.group === front && row.command !== '');
  return isShell(name) && helper ? programName(helper.command) : name;
}

/**
 * The program in front of a shell where the first one of a pipeline has ended and others go on. The system names the
 * foreground by that first one, and the terminal library then says that the shell is at its prompt.
 */
function restOfPipeline(rows: readonly ProcessRow[], shell: number): string | undefined {
  const front = rows.find(({ pid }) => pid === shell)?.foreground;
  if (!front || rows.find(({ pid }) => pid === front)?.command) return undefined;
  return processesUnder(rows, shell)
    .find(({ group, command }) => group === front && command !== '')
    ?.command.split(' ')[0];
}

function userShell(): string {
  if (process.env.SHELL) return process.env.SHELL;
  return process.platform === 'win32' ? (process.env.COMSPEC ?? 'powershell.exe') : '/bin/bash';
}

export function describeSpawnFailure(shell: string, error: unknown): string {
  const detail = messageOf(error);
  const start = `Could not start ${shell}: `;
  if (/posix_spawnp?\s+failed|EAGAIN|ENOMEM/i.test(detail))
    return `${start}the system refused to create the process. This usually means the machine is out of memory or at its process limit. (${detail})`;
  if (/ENOENT|no such file/i.test(detail)) return `${start}no such shell. Check $SHELL. (${detail})`;
  return start + detail;
}

/** For calls on a shell that may be ending at this moment. */
function quietly<T>(call: () => T): T | undefined {
  try {
    return call();
  } catch {
    return undefined;
  }
}
