import { codecFromSps, withoutReordering } from './sps.ts';

const SLICE_LAST = 5;
const KEY_SLICE = 5;
const PRELUDE_FIRST = 6;
const SPS = 7;
const PRELUDE_LAST = 9;
const START = 3;

/** One picture, as a decoder takes it. */
export interface AccessUnit {
  bytes: Uint8Array;
  /** A decoder can begin with it. */
  key: boolean;
}

/** Puts the pictures of a screen together from the batches in which its stream arrives, which end anywhere. */
export class H264Stream {
  /** From the last start code on. */
  #rest: Uint8Array = new Uint8Array();
  #synced = false;
  #group: Uint8Array[] = [];
  #hasSlice = false;
  #isKey = false;
  #codec: string | null = null;
  /** Nothing has come since a picture was closed because of a silence. */
  #flushed = false;
  #cut = false;

  /** Null before the first parameters. */
  get codec(): string | null {
    return this.#codec;
  }

  /** Another stream follows. */
  reset(): void {
    this.#rest = new Uint8Array();
    this.#synced = this.#flushed = this.#cut = false;
    this.#codec = null;
    this.#open();
  }

  /** Whether a picture that was closed early has turned out to be a part; asked once. */
  takeCut(): boolean {
    const cut = this.#cut;
    this.#cut = false;
    return cut;
  }

  push(chunk: Uint8Array): AccessUnit[] {
    let bytes = this.#rest.length > 0 ? join([this.#rest, chunk]) : chunk;
    if (!this.#synced) {
      const start = findStartCode(bytes, 0);
      const stray = bytes.subarray(0, start < 0 ? Math.max(0, bytes.length - 2) : start).some((byte) => byte !== 0);
      if (stray) {
        this.#cut ||= this.#flushed;
        this.#flushed = false;
      }
      if (start < 0) {
        this.#rest = bytes.subarray(Math.max(0, bytes.length - 2));
        return [];
      }
      this.#synced = true;
      bytes = bytes.subarray(start);
    }
    const units: AccessUnit[] = [];
    for (let next = findStartCode(bytes, START); next >= 0; next = findStartCode(bytes, START)) {
      // A longer start code begins one byte earlier.
      this.#take(bytes.subarray(0, bytes[next - 1] === 0 ? next - 1 : next), units);
      bytes = bytes.subarray(next);
    }
    this.#rest = bytes;
    return units;
  }

  /** Nothing more is coming for now: what is here has to be a whole picture. */
  flush(): AccessUnit[] {
    const units: AccessUnit[] = [];
    if (this.#synced && this.#rest.length > START) {
      const last = this.#rest;
      this.#rest = new Uint8Array();
      this.#synced = false;
      this.#take(last, units);
    }
    if (this.#hasSlice) units.push(this.#close());
    this.#flushed = true;
    return units;
  }

  /** One unit with its start code; a picture is known to be whole when the next one begins. */
  #take(unit: Uint8Array, units: AccessUnit[]): void {
    if (unit.length <= START) return;
    const type = unit[START]! & 31;
    const isSlice = type >= 1 && type <= SLICE_LAST;
    // Every slice but the first of a picture says first where in it it lies, which begins with a zero.
    const goesOn = isSlice && ((unit[START + 1] ?? 0x80) & 0x80) === 0;
    if (goesOn && this.#flushed && !this.#hasSlice) this.#cut = true;
    this.#flushed = false;
    const begins = (isSlice && !goesOn) || (type >= PRELUDE_FIRST && type <= PRELUDE_LAST);
    if (begins && this.#hasSlice) units.push(this.#close());
    if (type === SPS) {
      const sps = unit.subarray(START);
      this.#codec = codecFromSps(sps) ?? this.#codec;
      this.#group.push(unit.subarray(0, START), withoutReordering(sps));
    } else this.#group.push(unit);
    this.#hasSlice ||= isSlice;
    this.#isKey ||= type === KEY_SLICE && !goesOn;
  }

  #close(): AccessUnit {
    const unit = { bytes: join(this.#group), key: this.#isKey };
    this.#open();
    return unit;
  }

  #open(): void {
    this.#group = [];
    this.#hasSlice = this.#isKey = false;
  }
}

/** The first whole one at or after an index; -1 when there is none. */
export function findStartCode(bytes: Uint8Array, from: number): number {
  for (let at = bytes.indexOf(1, from + 2); at >= 0; at = bytes.indexOf(1, at + 1)) {
    if (bytes[at - 1] === 0 && bytes[at - 2] === 0) return at - 2;
  }
  return -1;
}

function join(parts: Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}
