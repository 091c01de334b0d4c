/** The commands that are run at shell prompts, remembered by project and offered again under the shell. */
import type { Notice } from '../frame/notice.svelte.ts';
import { readText, writeText } from '../state/storage.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import { inside } from '../../shared/paths.ts';
import {
  type CommandBook,
  COMMANDS_KEY,
  forgetCommand,
  keptCommand,
  packBook,
  parseBook,
  pinCommand,
  rememberCommand,
  type RememberedCommand,
  topCommands,
} from './command-book.ts';
import { setSessionHooks, typeAtPrompt } from './sessions.ts';
import type { Terminals } from './terminals.svelte.ts';

export class Commands {
  #book = $state.raw<CommandBook>(parseBook(readText(COMMANDS_KEY)));

  constructor(
    private notice: Notice,
    private worktrees: Worktrees,
    private terminals: Terminals,
  ) {}

  start(): void {
    // A line that would not be kept today must not stay written down either.
    if (readText(COMMANDS_KEY) !== null) this.#change(this.#book);
    setSessionHooks({
      // Since the last survey a program may have ended in the shell, or begun that now asks for something.
      onTyping: () => void this.terminals.look(),
      onCommand: (id, line) => {
        this.terminals.shell(id)?.ranCommand();
        this.recordTerminalCommand(id, line);
      },
    });
  }

  #change(book: CommandBook): void {
    this.#book = book;
    writeText(COMMANDS_KEY, packBook(book));
  }

  /** Whose commands a shell's are: all worktrees of a repository share theirs. */
  commandProject(id: string): string | null {
    const folder = this.terminals.shell(id)?.cwd;
    if (folder === undefined || this.terminals.isChatTerminal(id)) return null;
    const groups = this.worktrees.projectRows;
    const group = groups.find(({ rows }) => rows.some((row) => inside(folder, row.path)));
    if (group) return group.rows.find(({ main }) => main)?.path ?? group.entry.path;
    return groups.find(({ entry }) => inside(folder, entry.path))?.entry.path ?? folder;
  }

  /** Whether what is typed into a shell now is a command, and not for a program that runs there. */
  shellAtPrompt(id: string): boolean {
    const { agent = null, atPrompt = true } = this.terminals.shell(id) ?? {};
    return agent === null && atPrompt;
  }

  recordTerminalCommand(id: string, line: string): void {
    const text = keptCommand(line);
    const project = this.commandProject(id);
    if (text === null || project === null || !this.shellAtPrompt(id)) return;
    this.#change(rememberCommand(this.#book, project, text, Date.now()));
  }

  /** What is offered under a shell. */
  commandChips(id: string): readonly RememberedCommand[] {
    const project = this.terminals.shell(id)?.agent ? null : this.commandProject(id);
    return project === null ? [] : topCommands(this.#book.get(project) ?? [], Date.now());
  }

  /** Types a command at the prompt, or with `run` has it run at once. A program that runs there gets none of it. */
  async useTerminalCommand(id: string, text: string, run: boolean): Promise<void> {
    if (!(await typeAtPrompt(id, text, run))) {
      await this.terminals.look();
      const program = this.terminals.shell(id)?.running ?? 'A program';
      return this.notice.refuse(`${program} is running in this shell: the command was not typed.`);
    }
    if (!run) return;
    this.terminals.shell(id)?.ranCommand();
    const project = this.commandProject(id);
    if (project !== null) this.#change(rememberCommand(this.#book, project, text, Date.now()));
  }

  pinTerminalCommand(id: string, text: string, pinned: boolean): void {
    const project = this.commandProject(id);
    if (project !== null) this.#change(pinCommand(this.#book, project, text, pinned));
  }

  forgetTerminalCommand(id: string, text: string): void {
    const project = this.commandProject(id);
    if (project !== null) this.#change(forgetCommand(this.#book, project, text));
  }
}
