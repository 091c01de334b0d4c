/** Whether a shell reads the keyboard of a terminal, or something that runs in it. */
import type { TerminalActivity } from '../../shared/terminals.ts';
import type { AwaitedKey, Standing } from './process-table.ts';

const SHELLS = new Set('zsh bash fish sh dash ksh tcsh csh nu pwsh xonsh elvish'.split(' '));
/** Options with which a shell runs one command or file, and those that are followed by a word of their own. */
const RUNS = /^(?:-[a-z]*c[a-z]*|--?(?:[Cc]ommands?|[Ff]ile))(?:=|$)/;
const TAKES_WORD = /^(?:[-+][a-z]*[oO]|-C|--(?:rcfile|init-file|init-command|config|env-config))$/;

const baseName = (program: string) => program.replace(/^-/, '').split('/').at(-1)!;

/** Their prompt cannot be told from a question where the marks around pasted text were switched off. */
const ASKING_AS_EDITING = ['zsh', 'fish'];

export const isShell = (program: string): boolean => SHELLS.has(baseName(program));

/** The script that a shell was started for, or the option for a command; none: then it waits for whoever types. */
function taskOf(words: readonly string[]): string | undefined {
  for (let at = 1; at < words.length; at++) {
    const word = words[at]!;
    if (word === '-s') return undefined;
    if (RUNS.test(word) || !/^[-+]./.test(word)) return word;
    if (TAKES_WORD.test(word)) at++;
  }
  return undefined;
}

/** Whether a command line is that of a shell that waits for whoever types. */
export function takesCommands(command: string): boolean {
  const words = command.split(' ');
  return isShell(words[0]!) && taskOf(words) === undefined;
}

/** What people call a command line that runs: a script goes by its own name. */
export function programName(command: string): string {
  const words = command.split(' ');
  const task = isShell(words[0]!) ? taskOf(words) : undefined;
  return baseName(task && !task.startsWith('-') ? task : words[0]!);
}

/** Where it is switched in a terminal whether pasted text comes between marks: the last one counts. */
const SWITCH = /\x1b\[\?(?:\d+;)*2004(?:;\d+)*([hl])/g;
const LONGEST_SWITCH = 16;

/**
 * How much deeper a shell stands while it searches its history, or edits a second line of one command. In bash a question
 * comes as close as that when functions ask in one another.
 */
const DEEPER = 2_000;
const DEEPER_IN_BASH = 150;
/** So long (ms) an entered line may lie unread, on a busy machine. Enter may also choose from a list and end none. */
const UNREAD_MS = 2_000;
/** So long (ms) it may be on its way through the terminal, to a shell that still seems to wait for it. */
const WAY_MS = 100;

/**
 * Most shells ask for marks around pasted text just while they edit a line: one that did so and has taken it back runs
 * something, also where that has no process of its own, as a function, or a script read with a dot.
 *
 * Such a script may have a line edited, too, with `read -e`, `vared` or fish's `read`. But it asks from another depth of
 * the shell's own calls than the prompt does.
 */
export class LineEditing {
  #isOn = false;
  #tail = '';
  /** By command line: the copy that a shell makes of itself for a part of a script has the same one. */
  #telling = new Set<string>();
  /** By place: how deep a shell stands there at its prompt. */
  #depths = new Map<string, number>();
  /** A line was entered, and the shell has not taken it up yet. */
  #enteredAt = -Infinity;

  /** @param inFront answers the command line that has the keyboard */
  printed(text: string, inFront: () => string): void {
    const last = lastSwitch(text) ?? lastSwitch(this.#tail + text.slice(0, LONGEST_SWITCH));
    this.#tail = (this.#tail + text.slice(-LONGEST_SWITCH)).slice(-LONGEST_SWITCH);
    if (last === undefined) return;
    this.#enteredAt = -Infinity;
    if (last === this.#isOn) return;
    this.#isOn = last;
    const command = last ? inFront() : '';
    if (isShell(command.split(' ', 1)[0]!)) this.#telling.add(command);
  }

  /** A line is entered. The first one that a shell has edited is a command: it has run none that could ask. */
  enters(standing: () => Standing | null): void {
    this.#enteredAt = performance.now();
    if (!this.#isOn) return;
    const at = standing();
    if (at && !this.#depths.has(at.place)) this.#depths.set(at.place, at.depth);
  }

  /** What a shell that has the keyboard waits for. */
  awaits(inFront: string, key: () => AwaitedKey | null): TerminalActivity['awaits'] {
    if (this.#isOn) {
      const isUnread = performance.now() - this.#enteredAt <= UNREAD_MS;
      return this.#enteredAt === -Infinity || (!isUnread && key() !== 'none') ? 'line' : null;
    }
    const isOnWay = performance.now() - this.#enteredAt <= WAY_MS;
    const way = isOnWay || this.#telling.has(inFront) ? 'none' : key();
    if (way === 'none') return null;
    const shell = baseName(inFront.split(' ', 1)[0]!);
    if (way === null || ASKING_AS_EDITING.includes(shell)) return 'unsure';
    return shell === 'bash' && way === 'read' ? 'key' : 'line';
  }

  isAtPrompt(inFront: string, standing: () => Standing | null): boolean {
    if (!takesCommands(inFront)) return false;
    if (!this.#isOn) return !this.#telling.has(inFront);
    const shell = baseName(inFront.split(' ', 1)[0]!);
    return performance.now() - this.#enteredAt > UNREAD_MS && this.#isCommand(shell, standing());
  }

  #isCommand(shell: string, at: Standing | null): boolean {
    const deeper = at ? at.depth - (this.#depths.get(at.place) ?? at.depth) : 0;
    const most = shell === 'bash' ? DEEPER_IN_BASH : DEEPER;
    return Math.abs(deeper) <= most;
  }
}

function lastSwitch(text: string): boolean | undefined {
  if (!text.includes('2004')) return undefined;
  const last = [...text.matchAll(SWITCH)].at(-1);
  return last && last[1] === 'h';
}
