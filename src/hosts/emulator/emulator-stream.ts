import { setTimeout as sleep } from 'node:timers/promises';
import type { EmulatorClient } from './emulator-client.ts';
import {
  decodeImage,
  decodeStatus,
  encodeImageFormat,
  encodeKey,
  encodeRotation,
  encodeTouches,
  type EmulatorImage,
} from './messages.ts';

/** The largest picture that is asked for, in pixels. */
const MAX_PIXELS = 1_300_000;
const PRESSURE = 1024;
const FINGER = 1;
const SCROLL_STEPS = 5;
const SCROLL_STEP_MS = 12;
const SCROLL_LEAST = 0.005;
const SCROLL_MOST = 0.45;
const INPUT_LIMIT = 2_000;
const TEXT_LIMIT = 1_000;
const RESIZE_MS = 120;

/** What a page sends on its line. */
export type StreamInput =
  | { kind: 'drawn' }
  | { kind: 'size'; width: number; height: number }
  | { kind: 'touch'; x: number; y: number; phase: 'down' | 'move' | 'up' }
  | { kind: 'scroll'; x: number; y: number; dy: number }
  | { kind: 'key'; key: string }
  | { kind: 'text'; text: string }
  | { kind: 'rotate'; turn: number };

export type StreamOutput = { kind: 'frame'; width: number; height: number; takenAt: number; pixels: Uint8Array };

interface Size {
  width: number;
  height: number;
}

/** One emulator's screen for one page: uncompressed pictures there, fingers and keys back. */
export class EmulatorStream {
  #client: EmulatorClient | null = null;
  #cancel: (() => void) | null = null;
  #stopped = false;
  #resize: NodeJS.Timeout | undefined;
  /** The page's view, in pixels of its display. */
  #box: Size = { width: 540, height: 1110 };
  /** The emulator's own; 0 until it is known. */
  #display: Size = { width: 0, height: 0 };
  #rotation = 0;
  /** A picture is on its way to the page; of those that follow, only the newest waits. */
  #drawing = false;
  #latest: EmulatorImage | null = null;
  #inputs: { method: string; request: Buffer; replaceable: boolean }[] = [];
  #sending = false;
  #scrolling = false;

  constructor(
    private send: (message: StreamOutput) => void,
    /** Its emulator has ended, or was never there. Where it is next, others have to find out. */
    private lost: () => void,
    private resizeMs = RESIZE_MS,
  ) {}

  /** @param connecting null when the emulator does not run */
  async connect(connecting: Promise<EmulatorClient | null>): Promise<void> {
    const client = await connecting.catch(() => null);
    try {
      if (!client) return this.#lose();
      const { width, height } = decodeStatus(await client.call('getStatus'));
      this.#display = { width, height };
    } catch {
      client?.close();
      return this.#lose();
    }
    if (this.#stopped) return client.close();
    this.#client = client;
    this.#open();
    void this.#drain();
  }

  receive(input: StreamInput): void {
    if (this.#stopped) return;
    switch (input.kind) {
      case 'drawn': {
        this.#drawing = false;
        const next = this.#latest;
        this.#latest = null;
        if (next) this.#post(next);
        return;
      }
      case 'size':
        this.#box = { width: input.width, height: input.height };
        clearTimeout(this.#resize);
        this.#resize = setTimeout(() => this.#open(), this.resizeMs);
        return;
      case 'touch':
        return this.#touch(input.x, input.y, input.phase !== 'up', input.phase === 'move');
      case 'scroll':
        return void this.#scroll(input.x, input.y, input.dy);
      case 'key':
        return this.#input('sendKey', encodeKey({ key: input.key }));
      case 'text':
        if (input.text) this.#input('sendKey', encodeKey({ text: input.text.slice(0, TEXT_LIMIT) }));
        return;
      case 'rotate':
        return this.#input('setPhysicalModel', encodeRotation(this.#rotation + input.turn));
    }
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#resize);
    this.#cancel?.();
    this.#cancel = null;
    this.#client?.close();
    this.#client = null;
    this.#latest = null;
    this.#inputs = [];
  }

  // Pictures

  #open(): void {
    const client = this.#client;
    if (!client || this.#stopped) return;
    this.#cancel?.();
    const { width, height } = requestSize(this.#box, this.#display);
    const cancel = client.stream(
      'streamScreenshot',
      encodeImageFormat(width, height),
      (message) => this.#receive(message),
      () => {
        if (this.#cancel === cancel) this.#lose();
      },
    );
    this.#cancel = cancel;
  }

  #receive(message: Uint8Array): void {
    const image = decoded(message);
    if (!image || this.#stopped) return;
    this.#rotation = image.rotation;
    if (this.#drawing) this.#latest = image;
    else this.#post(image);
  }

  #post({ width, height, takenAt, pixels }: EmulatorImage): void {
    this.#drawing = true;
    this.send({ kind: 'frame', width, height, takenAt, pixels: pixels.subarray(0, width * height * 3) });
  }

  #lose(): void {
    if (this.#stopped) return;
    this.stop();
    this.lost();
  }

  // Input

  #touch(x: number, y: number, pressed: boolean, replaceable = false): void {
    if (this.#display.width === 0) return;
    const at = displayPoint(x, y, this.#rotation, this.#display);
    const finger = { ...at, id: FINGER, pressure: pressed ? PRESSURE : 0 };
    this.#input('sendTouch', encodeTouches([finger]), replaceable);
  }

  /** A short drag. Further turns of the wheel wait until the finger is lifted. */
  async #scroll(x: number, y: number, dy: number): Promise<void> {
    if (this.#scrolling || this.#display.width === 0 || !(Math.abs(dy) >= SCROLL_LEAST)) return;
    this.#scrolling = true;
    const travel = clamp(dy, -SCROLL_MOST, SCROLL_MOST);
    const start = clamp(y + travel / 2, 0.05, 0.95);
    this.#touch(x, start, true);
    for (let step = 1; step <= SCROLL_STEPS; step++) {
      await sleep(SCROLL_STEP_MS);
      this.#touch(x, start - (travel * step) / SCROLL_STEPS, true);
    }
    this.#touch(x, start - travel, false);
    this.#scrolling = false;
  }

  /** @param replaceable one that still waits when the next comes is never sent */
  #input(method: string, request: Buffer, replaceable = false): void {
    if (replaceable && this.#inputs.at(-1)?.replaceable) this.#inputs.pop();
    this.#inputs.push({ method, request, replaceable });
    void this.#drain();
  }

  /** One after the other: calls side by side may arrive in any order, and a finger lifted first has touched nothing. */
  async #drain(): Promise<void> {
    // What is typed while the emulator is still being reached goes there first.
    if (this.#sending || !this.#client) return;
    this.#sending = true;
    for (let next = this.#inputs.shift(); next; next = this.#inputs.shift()) {
      await this.#client?.call(next.method, next.request, INPUT_LIMIT).catch(() => {});
    }
    this.#sending = false;
  }
}

function decoded(message: Uint8Array): EmulatorImage | null {
  try {
    return decodeImage(message);
  } catch {
    return null;
  }
}

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** As large as the view shows it, and no larger than the display or than can be sent quickly. */
export function requestSize(box: Size, display: Size): Size {
  const limit = Math.max(display.width, display.height) || Infinity;
  const [width, height] = [box.width, box.height].map((side) => clamp(Math.round(side), 1, limit)) as [number, number];
  const scale = Math.sqrt(MAX_PIXELS / (width * height));
  return scale >= 1 ? { width, height } : { width: Math.floor(width * scale), height: Math.floor(height * scale) };
}

/** A place in the view, in parts of it, as the display counts, which does not turn with its picture. */
export function displayPoint(
  x: number,
  y: number,
  rotation: number,
  { width, height }: Size,
): { x: number; y: number } {
  const [right, down] = [clamp(x, 0, 1), clamp(y, 0, 1)];
  const turned = [
    [right, down],
    [1 - down, right],
    [1 - right, 1 - down],
    [down, 1 - right],
  ][rotation] ?? [right, down];
  return { x: Math.round(turned[0]! * (width - 1)), y: Math.round(turned[1]! * (height - 1)) };
}
