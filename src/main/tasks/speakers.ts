import { worktreeLogOf } from '../../shared/consoles.ts';
import { begunEscape, withoutEscapes } from '../../shared/escapes.ts';
import type { NativeTaskBatch } from '../../shared/tasks.ts';

type Output = NativeTaskBatch['output'][number];
type Exit = NativeTaskBatch['exits'][number];

/** Ends a line in its middle, and its colours with it. */
const BREAK = '\x1b[0m\n';

/** What clears a screen, or goes back to its top to write over it; `clear` says several of them at once. */
const CLEAR = String.raw`\x1b(?:c|\[[123]J|\[[\d;]*[Hf]|\[\?(?:47|1047|1049)[hl])(?:\x1b\[0?J)?`;
/** Those, moves to a line above, and what moves whole lines. */
const MOVES = new RegExp(String.raw`((?:${CLEAR})+)|\x1b\[(\d*)[AF]|\x1b(?:\[[\d;]*[LMSTdru]|[8M])`, 'g');

interface Console {
  /** Who spoke last, and how many lines since anybody else did. */
  speaker: string;
  ownLines: number;
  /** The last two characters: whether a line has an end, and an empty one follows it. */
  end: string;
}

const plainEnd = (text: string) => withoutEscapes(text.slice(-200)).slice(-2);

/**
 * Several programs speak in one console, and each believes that it has a terminal to itself. Who begins while
 * another's question or progress stands there begins a line, and nobody writes over what others have said.
 */
export class Speakers {
  #consoles = new Map<string, Console>();
  /** By program and stream: the escape sequence that its last words broke off in. */
  #begun = new Map<string, string>();

  /** @param running what runs in a console, whoever speaks */
  constructor(
    private running: (console: string) => string[],
    private nameOf: (taskId: string) => string,
  ) {}

  take(output: Output): Output {
    const { taskId, stream, chunk: said } = output;
    const id = worktreeLogOf(taskId);
    const console = this.#consoles.get(id) ?? { speaker: taskId, ownLines: 0, end: '\n' };
    this.#consoles.set(id, console);
    const source = `${stream} ${taskId}`;
    let text = (this.#begun.get(source) ?? '') + said;
    const begun = begunEscape(text);
    if (begun) this.#begun.set(source, begun);
    else this.#begun.delete(source);
    text = text.slice(0, text.length - begun.length);
    if (!text) return { ...output, chunk: '' };

    if (console.speaker !== taskId) {
      if (!console.end.endsWith('\n') && !text.startsWith('\n')) text = BREAK + text;
      console.speaker = taskId;
      console.ownLines = 0;
    }
    const chunk = this.#onOwnLines(text, console);
    console.end = plainEnd(console.end + chunk);
    return { ...output, chunk };
  }

  /** Told before the line that marks a program's end, which stands alone; with a name where it could be another's. */
  ended(exit: Exit): Exit & { name?: string } {
    const { taskId } = exit;
    const id = worktreeLogOf(taskId);
    const last = this.#consoles.get(id)?.speaker ?? taskId;
    const several = last !== taskId || this.running(id).some((other) => other !== taskId);
    this.#consoles.set(id, { speaker: taskId, ownLines: 0, end: '\n' });
    for (const stream of ['stdout', 'stderr']) this.#begun.delete(`${stream} ${taskId}`);
    return several ? { ...exit, name: this.nameOf(taskId) } : exit;
  }

  /** Leaves a program its moves over what it said itself; where it would clear the screen, there is a gap. */
  #onOwnLines(text: string, console: Console): string {
    let told = 0;
    const count = (until: number) => {
      for (let at = text.indexOf('\n', told); at >= 0 && at < until; at = text.indexOf('\n', at + 1)) {
        console.ownLines += 1;
      }
      told = until;
    };
    const tame = (move: string, clear: string | undefined, up: string | undefined, at: number) => {
      count(at);
      if (clear !== undefined) {
        const before = plainEnd(console.end + text.slice(0, at));
        console.ownLines = 0;
        return before === '\n\n' ? '' : before.endsWith('\n') ? '\n' : `${BREAK}\n`;
      }
      const lines = up === undefined ? Infinity : Number(up || 1);
      if (lines > console.ownLines) return '';
      console.ownLines -= lines;
      return move;
    };
    const tamed = text.includes('\x1b') ? text.replace(MOVES, tame) : text;
    count(text.length);
    return tamed;
  }
}
