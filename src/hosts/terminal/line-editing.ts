/** Whether a shell reads the keyboard of a terminal, or something that runs in it. */

const SHELLS = new Set('zsh bash fish sh dash ksh tcsh csh nu pwsh xonsh elvish'.split(' '));
/** Options with which a shell runs one command or file, and those that are followed by a word of their own. */
const RUNS = /^(?:-[a-z]*c[a-z]*|--?(?:[Cc]ommands?|[Ff]ile))(?:=|$)/;
const TAKES_WORD = /^(?:[-+][a-z]*[oO]|-C|--(?:rcfile|init-file|init-command|config|env-config))$/;

const baseName = (program: string) => program.replace(/^-/, '').split('/').at(-1)!;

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
 * Most shells ask for marks around pasted text just while they edit a line: one that did so and has taken it back runs
 * something, also where that has no process of its own, as a function, or a script read with a dot.
 */
export class LineEditing {
  #isOn = false;
  #tail = '';
  /** By command line: the copy that a shell makes of itself for a part of a script has the same one. */
  #telling = new Set<string>();

  /** @param inFront answers the command line that has the keyboard */
  printed(text: string, inFront: () => string): void {
    const last = lastSwitch(text) ?? lastSwitch(this.#tail + text.slice(0, LONGEST_SWITCH));
    this.#tail = (this.#tail + text.slice(-LONGEST_SWITCH)).slice(-LONGEST_SWITCH);
    if (last === undefined || last === this.#isOn) return;
    this.#isOn = last;
    const command = last ? inFront() : '';
    if (isShell(command.split(' ', 1)[0]!)) this.#telling.add(command);
  }

  isAtPrompt(inFront: string): boolean {
    const words = inFront.split(' ');
    if (!isShell(words[0]!) || taskOf(words) !== undefined) return false;
    return this.#isOn || !this.#telling.has(inFront);
  }
}

function lastSwitch(text: string): boolean | undefined {
  if (!text.includes('2004')) return undefined;
  const last = [...text.matchAll(SWITCH)].at(-1);
  return last && last[1] === 'h';
}
