/** The lines that a person runs in a shell, read from the screen: so they are whole, however they were typed. */
import type { IBuffer, IBufferCell, IDisposable, IMarker, Terminal } from '@xterm/xterm';

/** The palette's grey, in which shells suggest how a line may go on. */
const GREY = 8;

/** What the terminal itself tells a program that asked: where the cursor is, what it can do, who has the keyboard. */
export const REPORT = /^\x1b(?:\[[?>=]?[\d;]*[cnRy]|\[[IO]|[\]P])/;

type Start = {
  marker: IMarker;
  column: number;
  prompt: string;
  /** Else a program ran, whose unfinished output stands before the line, and the prompt came into it. */
  isCommand: Promise<boolean>;
};

/** Where a line began that is being typed, until it is run or given up. */
export class TypedLines {
  #start: Start | null = null;
  /** Typed before there was a prompt: nobody can tell where this line begins. */
  #ahead = false;
  /** Waits for the line's end to come back from the shell: the next prompt is not there before. */
  #ending: IDisposable | null = null;

  constructor(
    private terminal: Terminal,
    private onLine: (line: string) => void,
    /** Somebody begins to type a line: answers whether the shell reads it. */
    private onStart: () => Promise<boolean> = async () => true,
  ) {}

  /** To be told whatever is typed or pasted, before the shell gets it. */
  typed(data: string): void {
    const { active } = this.terminal.buffer;
    if (active.type === 'alternate') return this.reset();
    if (REPORT.test(data)) return;
    if (data === '\r') {
      if (this.#start) this.#enter(this.#start);
      this.#start = null;
      this.#ahead = false;
    } else if (data.includes('\r') || data === '\x03' || data === '\x04') {
      this.reset();
      this.#onEnd(() => {});
    } else if (!this.#start && !this.#ahead) {
      this.#ahead = active.cursorX === 0 || this.#ending !== null;
      const marker = this.#ahead ? undefined : this.terminal.registerMarker();
      const column = active.cursorX;
      const isCommand = this.onStart();
      if (marker) this.#start = { marker, column, prompt: promptOf(active, marker.line, column), isCommand };
    }
  }

  reset(): void {
    this.#ending?.dispose();
    this.#ending = null;
    this.#start?.marker.dispose();
    this.#start = null;
    this.#ahead = false;
  }

  /**
   * On a busy machine the last letters are not on screen yet, and who searches the history sees another line than the
   * one that is run. When the shell ends the line it is whole.
   */
  #enter({ marker, column, prompt, isCommand }: Start): void {
    const { terminal } = this;
    const buffer = terminal.buffer.active;
    const caret = { rows: buffer.baseY + buffer.cursorY - marker.line, x: buffer.cursorX };
    const read = () => {
      const { line: y } = marker;
      return y < 0 ? '' : typedLine(buffer, { y, x: column }, { y: y + caret.rows, x: caret.x }, terminal.cols);
    };
    const now = read();
    this.#onEnd(() => {
      // Some shells shorten the prompt of a line that is run.
      const text = promptOf(buffer, marker.line, column) === prompt ? read() : now;
      marker.dispose();
      if (text.trim()) void isCommand.then((yes) => yes && this.onLine(text));
    });
  }

  #onEnd(then: () => void): void {
    this.#ending = this.terminal.onLineFeed(() => {
      this.#ending?.dispose();
      this.#ending = null;
      then();
    });
  }
}

type Position = { y: number; x: number };

const promptOf = (buffer: IBuffer, y: number, column: number) =>
  buffer.getLine(y)?.translateToString(false, 0, column) ?? '';

/** What stands between where a line began and its end, without suggestions and what a prompt shows at the right. */
function typedLine(buffer: IBuffer, start: Position, caret: Position, cols: number): string {
  if (caret.y < start.y) return '';
  let last = caret.y;
  while (buffer.getLine(last + 1)?.isWrapped) last++;
  let typed = '';
  for (let y = start.y; y <= last; y++) {
    const line = buffer.getLine(y);
    let text = '';
    for (let x = y === start.y ? start.x : 0; line && x < line.length; x++) {
      const cell = line.getCell(x)!;
      if (cell.getWidth() === 0) continue;
      const behind = y > caret.y || (y === caret.y && x >= caret.x);
      if (behind && cell.getChars() && isSuggestion(cell)) return (typed + text).trimEnd();
      text += cell.getChars() || ' ';
    }
    if (y === start.y && start.x + text.trimEnd().length >= cols - 2) {
      text = /^(.*?\S)\s{4,}\S/.exec(text)?.[1] ?? text;
    }
    typed += text;
  }
  return typed.trimEnd();
}

const isSuggestion = (cell: IBufferCell) => cell.isDim() !== 0 || (cell.isFgPalette() && cell.getFgColor() === GREY);
