/**
 * What a file holds beyond the text that the editor shows: a byte-order mark, and what ends each line. The editor
 * keeps one kind of line end and no mark; a saved file must differ only where somebody typed.
 */
const MARK = '\uFEFF';
const LINE_ENDS = /\r\n?|\n/g;

type LineChange = { range: { startLineNumber: number; endLineNumber: number }; text: string };

/** The text as the editor holds it. */
export function plainText(text: string): string {
  const body = text.startsWith(MARK) ? text.slice(1) : text;
  return body.includes('\r') ? body.replace(LINE_ENDS, '\n') : body;
}

export class DiskForm {
  #mark: string;
  /** What ends every line, or each line in turn in a file that mixes them. */
  #ends: string | string[];

  constructor(text: string) {
    this.#mark = text.startsWith(MARK) ? MARK : '';
    const ends = text.includes('\r') ? text.match(LINE_ENDS)! : ['\n'];
    this.#ends = ends.every((end) => end === ends[0]) ? ends[0]! : ends;
  }

  /** Every line ends with a line feed alone. */
  get isPlain(): boolean {
    return this.#ends === '\n';
  }

  /** Its lines end in different ways, and each is to be followed. */
  get isMixed(): boolean {
    return typeof this.#ends !== 'string';
  }

  /** Keeps the line ends beside their lines. Changes come as the editor reports them, each on the text after the last. */
  follow(changes: readonly LineChange[]): void {
    let ends = this.#ends;
    if (typeof ends === 'string') return;
    for (const { range, text } of changes) {
      const first = range.startLineNumber - 1;
      const last = range.endLineNumber - 1;
      const added = text.split('\n').length - 1;
      if (added === 0 && first === last) continue;
      const typed = Array<string>(added).fill(ends[first] ?? ends[first - 1] ?? '\n');
      ends = [...ends.slice(0, first), ...typed, ...ends.slice(last)];
    }
    this.#ends = ends;
  }

  /** The whole text as the file is to hold it. */
  textFor(plain: string): string {
    const ends = this.#ends;
    if (ends === '\n') return this.#mark + plain;
    if (typeof ends === 'string') return this.#mark + plain.replaceAll('\n', ends);
    let line = 0;
    return this.#mark + plain.replace(/\n/g, () => ends[line++] ?? '\n');
  }
}
