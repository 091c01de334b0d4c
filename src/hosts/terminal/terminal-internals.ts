import type { IBufferCell, Terminal } from '@xterm/headless';
import { inCells } from '../../shared/character-widths.ts';

/**
 * The private fields of the terminal component that a snapshot needs. Only `shared/character-widths.ts` reads any, too;
 * the tests fail when an upgrade moves one.
 */
type Internals = {
  _core: {
    buffers: { active: { scrollTop: number; scrollBottom: number; x: number; y: number } };
    coreService: {
      isCursorHidden: boolean;
      decPrivateModes: { cursorStyle?: 'block' | 'underline' | 'bar'; cursorBlink?: boolean; origin: boolean };
    };
    coreMouseService: { activeEncoding: string };
    _inputHandler: {
      _parser: { currentState: number };
      _curAttrData: Style;
    };
    _oscLinkService: { getLinkData(id: number): { id?: string; uri: string } | undefined };
  };
};

type Style = Pick<Underlined, 'extended' | 'hasExtendedAttrs' | 'getUnderlineStyle'>;

type Underlined = IBufferCell & {
  /** Of a cell without any it is what the cell before had. */
  extended: { urlId: number };
  hasExtendedAttrs(): number;
  getUnderlineStyle(): number;
  getUnderlineColor(): number;
  isUnderlineColorDefault(): boolean;
  isUnderlineColorRGB(): boolean;
};

/**
 * The serialiser knows one kind of underline and no links, and reads every character from cells that the buffer gives
 * it. These put shape and colour before their character, and behind it the plain underline that the serialiser goes on
 * from. What Codex has drawn keeps its width. A link's characters stand between marks, which `withLinks` reads.
 */
export function markCells({ buffer }: Terminal): void {
  for (const side of [buffer.normal, buffer.alternate]) {
    const plain = side.getNullCell.bind(side);
    side.getNullCell = () => {
      const cell = plain() as Underlined;
      const characters = cell.getChars.bind(cell);
      const isUnderline = cell.isUnderline.bind(cell);
      const linkOf = () => linkIn(cell);
      // Every link counts as underlined, and would be for good.
      cell.isUnderline = () => (linkOf() ? Number(cell.getUnderlineStyle() > 0) : isUnderline());
      cell.getChars = () => {
        const text = inCells(characters(), cell.getWidth());
        const urlId = linkOf();
        if (text && urlId) return `\x1b]8;${urlId}\x07${text}\x1b]8;\x07`;
        const underline = text && cell.isUnderline() ? specialUnderline(cell) : '';
        return underline ? `\x1b[${underline}m${text}\x1b[${plainStyle(cell)}m` : text;
      };
      return cell;
    };
  }
}

const linkIn = (style: Style): number => (style.hasExtendedAttrs() ? style.extended.urlId : 0);

/** The end of a link with what follows in another style, or a mark by itself. */
const LINK_MARKS = /\x1b\]8;\x07((?:\x1b\[[\d;:]*m)*)\x1b\]8;(\d+)\x07|\x1b\]8;(\d*)\x07/g;

/** Turns the marks of single characters into links, each with its address once in a row. */
export function withLinks(terminal: Terminal, serialised: string): string {
  const { _oscLinkService, _inputHandler } = (terminal as unknown as Internals)._core;
  const begin = (mark: string | number) => {
    const link = _oscLinkService.getLinkData(Number(mark));
    // By its name it is one link over several rows.
    return `\x1b]8;${link ? `id=${link.id ?? `kept-${mark}`};${link.uri}` : ';'}\x07`;
  };
  let open = '';
  const text = serialised.replace(LINK_MARKS, (_, style = '', next, alone) => {
    const goesOn = next !== undefined && next === open;
    open = next ?? alone;
    if (goesOn) return style;
    return style + (open ? begin(open) : '\x1b]8;;\x07');
  });
  // The program is still printing one, which the serialiser took for an underline.
  const style = _inputHandler._curAttrData;
  const last = linkIn(style);
  return last ? `${text}${style.getUnderlineStyle() ? '' : '\x1b[24m'}${begin(last)}` : text;
}

function specialUnderline(cell: Underlined): string {
  const shape = cell.getUnderlineStyle();
  const color = cell.getUnderlineColor();
  if (cell.isUnderlineColorDefault()) return shape > 1 ? `4:${shape}` : '';
  return `4:${shape};58:${cell.isUnderlineColorRGB() ? `2::${channels(color).join(':')}` : `5:${color}`}`;
}

/** The whole style: an underline's colour goes only with everything else. */
function plainStyle(cell: IBufferCell): string {
  const flags = [cell.isBold(), cell.isDim(), cell.isItalic(), 1, cell.isBlink(), 0, cell.isInverse()];
  const style = ['0', ...flags.flatMap((on, at) => (on ? String(at + 1) : []))];
  if (cell.isInvisible()) style.push('8');
  if (cell.isStrikethrough()) style.push('9');
  if (cell.isOverline()) style.push('53');
  if (cell.isFgRGB()) style.push('38;2', ...channels(cell.getFgColor()));
  else if (cell.isFgPalette()) style.push(indexed(30, cell.getFgColor()));
  if (cell.isBgRGB()) style.push('48;2', ...channels(cell.getBgColor()));
  else if (cell.isBgPalette()) style.push(indexed(40, cell.getBgColor()));
  return style.join(';');
}

/** The first sixteen have numbers of their own, 30 to 37 and 90 to 97 for the ink. */
function indexed(first: number, color: number): string {
  if (color >= 16) return `${first + 8};5;${color}`;
  return String(first + (color & 7) + (color & 8 ? 60 : 0));
}

const channels = (color: number) => [16, 8, 0].map((shift) => String((color >> shift) & 0xff));

const SHAPES = { block: 1, underline: 3, bar: 5 };
const GROUND = 0;

/**
 * What the serialiser leaves out of a screen, as the sequences that set it again. `tail` is the newest output, where
 * more output is to follow.
 */
export function unserialised(terminal: Terminal, tail = ''): string {
  let text = '';
  try {
    const { buffers, coreService, coreMouseService, _inputHandler } = (terminal as unknown as Internals)._core;
    const buffer = buffers.active;
    const { cursorStyle = 'bar', cursorBlink = false, origin } = coreService.decPrivateModes;

    const wholeScreen = buffer.scrollTop === 0 && buffer.scrollBottom === terminal.rows - 1;
    if (!wholeScreen) text += `\x1b[${buffer.scrollTop + 1};${buffer.scrollBottom + 1}r`;
    // Setting a region or the origin mode sends the cursor home.
    if (!wholeScreen || origin) text += `\x1b[${buffer.y + 1 - (origin ? buffer.scrollTop : 0)};${buffer.x + 1}H`;

    if (coreMouseService.activeEncoding === 'SGR') text += '\x1b[?1006h';
    if (coreMouseService.activeEncoding === 'SGR_PIXELS') text += '\x1b[?1016h';
    if (cursorStyle !== 'bar' || cursorBlink) text += `\x1b[${SHAPES[cursorStyle] + (cursorBlink ? 0 : 1)} q`;
    if (coreService.isCursorHidden) text += '\x1b[?25l';

    // The rest of a sequence that was cut in two would appear as text without its beginning.
    const start = tail.lastIndexOf('\x1b');
    if (_inputHandler._parser.currentState !== GROUND && start >= 0) text += tail.slice(start);
  } catch {
    // A snapshot without these is still the right text.
  }
  return text;
}
