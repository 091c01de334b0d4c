/** What an emulator's control service is told and answers, as far as a screen needs it. */
import { fields, Message } from './protobuf.ts';

const RGB888 = 2;
const KEY_PRESS = 2;
const ROTATION = 1;
const ANGLES = [0, 90, 180, -90];

export interface EmulatorImage {
  width: number;
  height: number;
  /** How the screen is turned, in quarters. */
  rotation: number;
  /** In milliseconds since 1970; 0 when it does not say. */
  takenAt: number;
  /** Red, green and blue of each pixel, rows from the top; perhaps more than the picture needs. */
  pixels: Uint8Array;
}

interface Touch {
  x: number;
  y: number;
  id: number;
  /** 0 lifts the finger. */
  pressure: number;
}

export const encodeImageFormat = (width: number, height: number): Buffer =>
  new Message().int(1, RGB888).int(3, width).int(4, height).encode();

export function encodeTouches(touches: Touch[]): Buffer {
  const message = new Message();
  for (const { x, y, id, pressure } of touches) {
    message.message(1, new Message().int(1, x).int(2, y).int(3, id).int(4, pressure));
  }
  return message.encode();
}

export const encodeKey = ({ key = '', text = '' }: { key?: string; text?: string }): Buffer =>
  new Message().int(2, KEY_PRESS).string(4, key).string(5, text).encode();

/** @param rotation in quarter turns, of any number and either way */
export function encodeRotation(rotation: number): Buffer {
  const axes = Buffer.alloc(12);
  axes.writeFloatLE(ANGLES[((rotation % 4) + 4) % 4]!, 8);
  return new Message().int(1, ROTATION).message(3, new Message().raw(1, axes)).encode();
}

/** Null when it holds no whole picture. */
export function decodeImage(message: Uint8Array): EmulatorImage | null {
  const outer = fields(message);
  const number = (field: number, of = outer) => of.findLast((each) => each.number === field)?.value ?? 0;
  const bytes = (field: number, of = outer) => of.findLast((each) => each.number === field)?.bytes ?? null;
  const format = fields(bytes(1) ?? new Uint8Array());
  const [width, height, pixels] = [number(3, format), number(4, format), bytes(4)];
  if (width === 0 || height === 0 || !pixels || pixels.length < width * height * 3) return null;
  const rotation = number(1, fields(bytes(2, format) ?? new Uint8Array()));
  return { width, height, rotation, takenAt: number(6) / 1000, pixels };
}

interface EmulatorStatus {
  booted: boolean;
  /** Of the display, in its own pixels; 0 when it does not say. */
  width: number;
  height: number;
}

export function decodeStatus(message: Uint8Array): EmulatorStatus {
  const outer = fields(message);
  const hardware = new Map<string, string>();
  for (const { number, bytes } of outer) {
    if (number !== 5 || !bytes) continue;
    for (const entry of fields(bytes)) {
      const [key, value] = [1, 2].map((field) => {
        const found = fields(entry.bytes ?? new Uint8Array()).findLast((each) => each.number === field);
        return Buffer.from(found?.bytes ?? []).toString();
      }) as [string, string];
      hardware.set(key, value);
    }
  }
  const side = (name: string) => Number(hardware.get(name)) || 0;
  return {
    booted: outer.some(({ number, value }) => number === 3 && value === 1),
    width: side('hw.lcd.width'),
    height: side('hw.lcd.height'),
  };
}
