/**
 * How values travel on a socket: one text of JSON, and behind it every byte array and every long text as a frame of
 * its own, so that they are neither copied nor spelled out. What JSON would lose is put back in its place on arrival.
 */
export type Frame = string | Uint8Array<ArrayBuffer>;

type Place = (string | number)[];
/** A place and what belongs there: the number of a frame, with a mark when that is a text, or nothing at all. */
type Patch = [Place, number | null, 1?];

/** JSON looks at every letter of a text, which takes a browser many times as long as sending it. */
const LONG = 10_000;
/** With half a character in it a text is none in UTF-8. */
const isLong = (value: unknown): value is string =>
  typeof value === 'string' && value.length > LONG && value.isWellFormed();

const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** Into room for the longest it could be: where the encoder makes its own room, Chromium takes ten times as long. */
function encode(text: string): Uint8Array<ArrayBuffer> {
  const room = new Uint8Array(text.length * 3);
  return room.subarray(0, encoder.encodeInto(text, room).written);
}

export function pack(values: unknown[]): Frame[] {
  const bytes: Uint8Array<ArrayBuffer>[] = [];
  const patches: Patch[] = [];
  const place: Place = [];

  /** The value itself where JSON can carry it, else a copy without what it cannot. */
  const strip = (value: unknown): unknown => {
    if (value === undefined) {
      patches.push([[...place], null]);
      return null;
    }
    if (isLong(value)) {
      patches.push([[...place], bytes.length, 1]);
      bytes.push(encode(value));
      return null;
    }
    if (typeof value !== 'object' || value === null) return value;
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
      patches.push([[...place], bytes.length]);
      bytes.push(
        value instanceof ArrayBuffer
          ? new Uint8Array(value)
          : new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength),
      );
      return null;
    }
    if ('toJSON' in value) return value;
    let copy: any = value;
    const inside = (key: string | number, item: unknown) => {
      // An absent member of a record stays absent by itself; a list would be filled with null.
      if (typeof item !== 'object' && !isLong(item) && (item !== undefined || typeof key === 'string')) return;
      place.push(key);
      const kept = strip(item);
      place.pop();
      if (kept === item) return;
      if (copy === value) copy = Array.isArray(value) ? [...value] : { ...value };
      copy[key] = kept;
    };
    if (Array.isArray(value)) for (let index = 0; index < value.length; index++) inside(index, value[index]);
    else for (const key in value) inside(key, (value as Record<string, unknown>)[key]);
    return copy;
  };

  const kept = strip(values);
  return [JSON.stringify(patches.length ? [kept, bytes.length, patches] : [kept]), ...bytes];
}

/** Puts the frames of one socket together again. */
export class Unpacker {
  #waiting: { values: unknown[]; missing: number; patches: Patch[]; bytes: Uint8Array[] } | null = null;

  /** The values of a message once its last frame has come, else null. */
  take(frame: string | Uint8Array): unknown[] | null {
    if (typeof frame === 'string') {
      const [values, missing = 0, patches = []] = JSON.parse(frame) as [unknown[], number?, Patch[]?];
      if (!Array.isArray(values)) throw new Error('A message is a list.');
      this.#waiting = { values, missing, patches, bytes: [] };
    } else {
      this.#waiting?.bytes.push(frame);
    }
    const message = this.#waiting;
    if (!message || message.bytes.length < message.missing) return null;
    this.#waiting = null;
    for (const [place, index, isText] of message.patches) {
      let holder: any = message.values;
      for (const key of place.slice(0, -1)) holder = holder[key];
      const bytes = index === null ? undefined : message.bytes[index];
      holder[place.at(-1)!] = isText ? decoder.decode(bytes) : bytes;
    }
    return message.values;
  }
}
