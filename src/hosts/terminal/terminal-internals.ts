import type { Terminal } from '@xterm/headless';

/**
 * The private fields of the terminal component that a snapshot needs. No other module reads them; the tests
 * fail when an upgrade moves one.
 */
type Internals = {
  _core: {
    buffers: { active: { scrollTop: number; scrollBottom: number; x: number; y: number } };
    coreService: {
      isCursorHidden: boolean;
      decPrivateModes: { cursorStyle?: 'block' | 'underline' | 'bar'; cursorBlink?: boolean; origin: boolean };
    };
    coreMouseService: { activeEncoding: string };
    _inputHandler: { _parser: { currentState: number } };
  };
};

const SHAPES = { block: 1, underline: 3, bar: 5 };
const GROUND = 0;

/** What the serialiser leaves out of a screen, as the sequences that set it again. `tail` is the newest output. */
export function unserialised(terminal: Terminal, tail: string): string {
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
