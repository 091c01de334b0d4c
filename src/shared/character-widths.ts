import { Unicode11Addon } from '@xterm/addon-unicode11';

/** The part of the terminal component that takes width tables; the page's and the headless one both have it. */
interface WidthTaker {
  unicode: { register(widths: Widths): void; activeVersion: string };
}
type CellWidth = 0 | 1 | 2;
export interface Widths {
  readonly version: string;
  wcwidth(codepoint: number): CellWidth;
  /** A character's width, whether it joins the one before, and a state for the next, packed into one number. */
  charProperties(codepoint: number, preceding: number): number;
}

export const UNICODE_VERSION = 'tarvik-11';
const ZWJ = 0x200d;
const EMOJI_PRESENTATION = 0xfe0f;
const isSkinTone = (codepoint: number) => codepoint >= 0x1f3fb && codepoint <= 0x1f3ff;
const JOINING = 1;

/** Emoji that came after the component's table, with the room kept for more of them. */
const NEWER_EMOJI: [first: number, last: number][] = [
  [0x1f6d5, 0x1f6df],
  [0x1f6fa, 0x1f6fc],
  [0x1f7e0, 0x1f7f0],
  [0x1f90c, 0x1f93a],
  [0x1f93c, 0x1f945],
  [0x1f947, 0x1f9ff],
  [0x1fa70, 0x1faff],
];
const isNewerEmoji = (codepoint: number) =>
  codepoint >= 0x1f6d5 && NEWER_EMOJI.some(([first, last]) => codepoint >= first && codepoint <= last);

const pack = (state: number, width: number, join: boolean) => ((state & 0xffffff) << 3) | (width << 1) | Number(join);
const PLAIN = pack(0, 1, false);
const widthOf = (properties: number) => (properties >> 1) & 3;
const stateOf = (properties: number) => properties >>> 3;

/** The component keeps its Unicode 11 table to itself, but hands it to any terminal that loads the add-on. */
function unicode11(): Widths {
  let caught: Widths | undefined;
  const catcher: WidthTaker = { unicode: { register: (widths) => (caught = widths), activeVersion: '' } };
  new Unicode11Addon().activate(catcher as never);
  if (!caught) throw new Error('The Unicode 11 addon registered nothing');
  return caught;
}

/**
 * Counts an emoji sequence as the two cells it is drawn in. Every terminal uses it, in the page and in the
 * host, so that a snapshot taken in one is laid out the same in the other.
 */
export function emojiAwareWidths(base: Widths = unicode11()): Widths {
  const wcwidth = (codepoint: number) => (isNewerEmoji(codepoint) ? 2 : base.wcwidth(codepoint));
  return {
    version: UNICODE_VERSION,
    wcwidth,
    charProperties(codepoint, preceding) {
      // Nearly all that is ever printed.
      if (codepoint >= 0x20 && codepoint < 0x7f) return PLAIN;
      const before = preceding === 0 ? 0 : widthOf(preceding);
      const width = wcwidth(codepoint);
      if (before > 0) {
        if (codepoint === EMOJI_PRESENTATION) return pack(0, 2, true);
        if (codepoint === ZWJ) return pack(JOINING, before, true);
        if (isSkinTone(codepoint) && before === 2) return pack(0, 2, true);
        if (stateOf(preceding) === JOINING && width === 2) return pack(0, 2, true);
      }
      return width === 0 && before > 0 ? pack(0, before, true) : pack(0, width, false);
    },
  };
}

export function useModernWidths(terminal: WidthTaker): void {
  terminal.unicode.register(emojiAwareWidths());
  terminal.unicode.activeVersion = UNICODE_VERSION;
}
