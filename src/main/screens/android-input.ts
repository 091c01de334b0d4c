/** What is typed and touched, as lines for the shell of an Android device. */

/** Android's numbers for the keys that a page names. */
const KEY_CODES: Record<string, number> = {
  back: 4,
  home: 3,
  recents: 187,
  power: 26,
  wake: 224,
  menu: 82,
  'volume-up': 24,
  'volume-down': 25,
  enter: 66,
  delete: 67,
  tab: 61,
  escape: 111,
  up: 19,
  down: 20,
  left: 21,
  right: 22,
};

/** The longest text that is typed at once. */
export const TEXT_LIMIT = 1_000;

/**
 * Android types nothing of a text with a letter that it does not know, and a blank for "%s": such letters go alone, and
 * the two signs apart.
 */
const PIECES = /([^\0-\x7f]+)|(?<=%)(?=s)/;

export type AndroidInput =
  | { kind: 'tap'; x: number; y: number }
  | { kind: 'swipe'; from: [number, number]; to: [number, number]; milliseconds: number }
  | { kind: 'key'; key: string }
  | { kind: 'text'; text: string };

/** Null when there is nothing to send. Whatever a page sends, the shell is given numbers and one quoted word. */
export function inputLine(input: AndroidInput): string | null {
  switch (input.kind) {
    case 'tap':
      return numbers('input tap', [input.x, input.y]);
    case 'swipe': {
      const lasts = Math.min(5_000, Math.max(20, input.milliseconds));
      return numbers('input swipe', [...input.from, ...input.to, lasts]);
    }
    case 'key':
      return Object.hasOwn(KEY_CODES, input.key) ? `input keyevent ${KEY_CODES[input.key]}` : null;
    case 'text': {
      const pieces = String(input.text).slice(0, TEXT_LIMIT).split(PIECES).filter(Boolean);
      return pieces.map((piece) => `input text '${piece.replaceAll("'", "'\\''")}'`).join('\n') || null;
    }
  }
}

function numbers(command: string, values: unknown[]): string | null {
  const rounded = values.map((value) => Math.round(Number(value)));
  return rounded.every(Number.isFinite) ? `${command} ${rounded.join(' ')}` : null;
}
