import { MEASURED } from './codex-widths.ts';

/** The part of the terminal component that takes width tables; the page's and the headless one both have it. */
interface WidthTaker {
  buffer: {
    active: {
      cursorX: number;
      cursorY: number;
      baseY: number;
      getLine(row: number): Row | undefined;
      getNullCell(): Cell;
    };
  };
  unicode: { register(widths: Widths): void; activeVersion: string };
  onLineFeed(heard: () => void): unknown;
  parser: {
    registerOscHandler(command: number, heard: (text: string) => boolean): unknown;
    registerCsiHandler(sequence: { prefix?: string; final: string }, heard: (modes: unknown[]) => boolean): unknown;
    registerEscHandler(sequence: { final: string }, heard: () => boolean): unknown;
  };
}
interface Cell {
  getChars(): string;
  getWidth(): number;
}
interface Row {
  translateToString(trimRight: boolean, from: number, to: number): string;
  getCell(column: number): Cell | undefined;
}
/** What no part of the component's interface tells or changes; the tests fail when an upgrade moves it. */
type Internals = {
  _core: { buffers: { active: { x: number; y: number; ybase: number; lines: { get(row: number): Line } } } };
};
interface Line {
  loadCell(column: number, into: Cell): Cell;
  setCell(column: number, cell: Cell): void;
}
/** Who draws in a terminal, and where. */
interface Pen {
  /** No Codex has the terminal: then signs that it joins with a letter take a cell. */
  inShell: boolean;
  /** It draws cells at places that it names. What comes in lines is text, with all its blanks. */
  drawsCells: boolean;
  /** The component only ever widens what it has drawn: room is made again here. */
  stepBack(): void;
  /** A sign may give its second cell back: what stood there Codex does not write anew. */
  keepNextCell(): void;
  giveBackCell(): void;
  /** How many blanks that come next only clear the further cells of the sign before them. */
  clearing: number;
  /** The width of each cell that the sign before the cursor has. */
  signBefore(): number[];
}
/** Only the first blank behind a picture asks. */
const UNCOUNTED = -1;
type CellWidth = 0 | 1 | 2;
export interface Widths {
  readonly version: string;
  wcwidth(codepoint: number): CellWidth;
  /** A character's width, whether it joins the one before, and a state for the next, packed into one number. */
  charProperties(codepoint: number, preceding: number): number;
}

export const UNICODE_VERSION = 'tarvik-11';
const SPACE = 0x20;
const ZWJ = 0x200d;
const TEXT_PRESENTATION = 0xfe0e;
const EMOJI_PRESENTATION = 0xfe0f;

/** What a sign is, beside its width; the newest one's is the state for the next. */
const PICTURE = 1 << 2;
/** Comes as text and as a picture. */
const VARIES = 1 << 3;
const TAKES_TONE = 1 << 4;
const TONE = 1 << 5;
/** Vowels of which two may be drawn as one. */
const VOWEL = 1 << 6;
const SECOND_VOWEL = 1 << 7;
const ONE_IN_SHELLS = 1 << 8;
/** No sign: a picture that goes on with the next one. */
const LINKED = 1 << 9;
const WIDTH = 3;

/** Above these planes nearly all take one cell. */
const KNOWN = 0x40000;
const HIDDEN_PLANE = 0xe0;
let kinds: Uint16Array | undefined;

function kindOf(codepoint: number): number {
  kinds ??= readKinds();
  if (codepoint < KNOWN) return kinds[codepoint]!;
  return codepoint >> 12 === HIDDEN_PLANE ? 0 : 1;
}

function readKinds(): Uint16Array {
  const read = new Uint16Array(KNOWN).fill(1);
  const mark = (ranges: string, change: (kind: number) => number) => {
    for (const range of ranges.trim().split(/\s+/)) {
      const [first, last = first] = range.split('-').map((hex) => parseInt(hex, 16));
      for (let at = first!; at <= last! && at < KNOWN; at++) read[at] = change(read[at]!);
    }
  };
  mark(MEASURED.none, () => 0);
  mark(MEASURED.two, () => 2);
  mark(MEASURED.pictures, (kind) => kind | PICTURE);
  mark(MEASURED.varying, (kind) => kind | VARIES);
  mark(MEASURED.toned, (kind) => kind | TAKES_TONE);
  mark(MEASURED.oneInShells, (kind) => kind | ONE_IN_SHELLS);
  mark('1f3fb-1f3ff', (kind) => kind | TONE | PICTURE);
  mark('16d63-16d6a', (kind) => kind | VOWEL);
  mark('16d67-16d68', (kind) => kind | SECOND_VOWEL);
  return read;
}

const pack = (state: number, width: number, join: boolean) => ((state & 0xffffff) << 3) | (width << 1) | Number(join);
const widthOf = (properties: number) => (properties >> 1) & 3;
const stateOf = (properties: number) => properties >>> 3;

/**
 * The cells that Codex counts. It goes by its own count to where it draws next: a sign with more cells here would push
 * letters there, which are then drawn over, and somebody would agree to a command without having seen them.
 */
function characterWidths(pen: Pen): Widths {
  const kindNow = (codepoint: number) => {
    const kind = kindOf(codepoint);
    return kind & ONE_IN_SHELLS && pen.inShell ? 1 : kind;
  };
  let endsWide = false;
  /** Where something else stood, Codex clears all cells of a picture but the first, as if it had taken no more. */
  const clears = (codepoint: number) => {
    if (codepoint !== SPACE) pen.clearing = 0;
    else if (pen.clearing === UNCOUNTED) {
      const widths = pen.signBefore();
      pen.clearing = widths.length - 1;
      endsWide = widths.at(-1) === 0;
    }
    return pen.clearing > 0 && pen.clearing-- > 0;
  };
  return {
    version: UNICODE_VERSION,
    wcwidth: (codepoint) => (kindNow(codepoint) & WIDTH) as CellWidth,
    charProperties(codepoint, preceding) {
      // Nearly all that is ever printed.
      if (codepoint < 0x7f && (pen.clearing === 0 || !clears(codepoint))) return pack(kindOf(codepoint), 1, false);
      if (codepoint === SPACE) {
        // In the second half of a wide sign it does not show.
        if (endsWide) pen.stepBack();
        return pack(0, 0, !endsWide);
      }
      if (codepoint === EMOJI_PRESENTATION && pen.drawsCells && !pen.inShell) pen.clearing = UNCOUNTED;
      const kind = kindNow(codepoint);
      const width = kind & WIDTH;
      const before = widthOf(preceding);
      const state = stateOf(preceding);
      const alone = () => {
        if (width === 2 && !pen.inShell) pen.keepNextCell();
        return pack(kind, width, width === 0);
      };
      // One that stands by itself, as behind a change of colour, belongs to the cell before all the same.
      if (before === 0) return alone();
      if (codepoint === EMOJI_PRESENTATION && state & VARIES) return pack(PICTURE, 2, true);
      if (codepoint === TEXT_PRESENTATION && state & VARIES && state & PICTURE && !pen.inShell) {
        pen.giveBackCell();
        return pack(0, 1, true);
      }
      if (codepoint === ZWJ) return pack(state & PICTURE && LINKED, before, true);
      if (kind & TONE && state & TAKES_TONE) return pack(PICTURE, 2, true);
      if (state & LINKED && kind & (PICTURE | VARIES)) return pack(kind, 2, true);
      if (kind & SECOND_VOWEL && state & VOWEL) return pack(kind, before, true);
      return width === 0 ? pack(0, before, true) : alone();
    },
  };
}

let signs: Intl.Segmenter | undefined;

function signBefore({ active }: WidthTaker['buffer']): number[] {
  const row = active.getLine(active.baseY + active.cursorY)!;
  const text = row.translateToString(false, 0, active.cursorX);
  const sign = (signs ??= new Intl.Segmenter()).segment(text).containing(text.length - 1);
  const widths: number[] = [];
  for (let left = sign?.segment.length ?? 0; left > 0 && widths.length < active.cursorX;) {
    const cell = row.getCell(active.cursorX - widths.length - 1)!;
    widths.unshift(cell.getWidth());
    left -= cell.getChars().length;
  }
  return widths;
}

/** With this Codex says that it has the terminal, and what it is at, before it draws anything that goes with it. */
const AGENT_STATE = 7501;
const agentState = (text: string) => `\x1b]${AGENT_STATE};${text}\x07`;
/** Marks around pasted text: a shell asks for them at its prompt, also after Codex was killed. */
const PASTE_MARKS = 2004;

/**
 * Every terminal uses it, in the page and in the host, so that a snapshot taken in one is laid out the same in the other.
 * @returns what lets a terminal that has just begun count as this one does now
 */
export function useModernWidths(terminal: WidthTaker): () => string {
  const { buffers } = (terminal as unknown as Internals)._core;
  const next = terminal.buffer.active.getNullCell();
  const line = ({ lines, ybase, y } = buffers.active) => lines.get(ybase + y);
  const pen: Pen = {
    inShell: true,
    drawsCells: false,
    stepBack: () => void buffers.active.x--,
    keepNextCell: () => void line().loadCell(buffers.active.x + 1, next),
    giveBackCell: () => line().setCell(--buffers.active.x, next),
    clearing: 0,
    signBefore: () => signBefore(terminal.buffer),
  };
  const { parser } = terminal;
  parser.registerOscHandler(AGENT_STATE, (text) => {
    pen.inShell = !text.split(':').includes('app=codex');
    return false;
  });
  parser.registerCsiHandler({ prefix: '?', final: 'h' }, (modes) => {
    pen.inShell ||= modes.includes(PASTE_MARKS);
    return false;
  });
  parser.registerCsiHandler({ final: 'H' }, () => {
    pen.drawsCells = true;
    pen.clearing = 0;
    return false;
  });
  terminal.onLineFeed(() => {
    pen.drawsCells = false;
    pen.clearing = 0;
  });
  parser.registerEscHandler({ final: 'c' }, () => {
    pen.inShell = true;
    return false;
  });
  terminal.unicode.register(characterWidths(pen));
  terminal.unicode.activeVersion = UNICODE_VERSION;
  return () => (pen.inShell ? '' : agentState('app=codex'));
}

const shellWidths = characterWidths({
  inShell: true,
  drawsCells: false,
  stepBack: () => {},
  keepNextCell: () => {},
  giveBackCell: () => {},
  clearing: 0,
  signBefore: () => [],
});

/** The cells that a text takes in a shell. */
export function cellsOf(text: string): number {
  let cells = 0;
  let preceding = 0;
  for (const character of text) {
    const properties = shellWidths.charProperties(character.codePointAt(0)!, preceding);
    cells += widthOf(properties) - (properties & 1 ? widthOf(preceding) : 0);
    preceding = properties;
  }
  return cells;
}

/** What a cell holds, so that it keeps its width in a terminal that counts as in a shell. */
export function inCells(text: string, cells: number): string {
  if (text.length < 2 && text < '\x7f') return text;
  return cellsOf(text) === cells ? text : agentState('app=codex') + text + agentState('');
}
