/** Numbers as H.264 writes them: of any length, and with Exp-Golomb codes. */

export class BitReader {
  /** In bits from the first one, the highest of the first byte. */
  at = 0;

  constructor(private bytes: Uint8Array) {}

  bit(): number {
    const byte = this.bytes[this.at >> 3];
    if (byte === undefined) throw new Error('The SPS ended early.');
    return (byte >> (7 - (this.at++ & 7))) & 1;
  }

  /** Exact up to 53 bits. */
  bits(count: number): number {
    let value = 0;
    for (let read = 0; read < count; read++) value = value * 2 + this.bit();
    return value;
  }

  ue(): number {
    let zeros = 0;
    while (this.bit() === 0) if (++zeros > 31) throw new Error('A malformed number in the SPS.');
    return 2 ** zeros - 1 + this.bits(zeros);
  }

  se(): number {
    const value = this.ue();
    return value % 2 === 1 ? (value + 1) / 2 : -value / 2;
  }
}

export class BitWriter {
  #bytes: number[] = [];
  #count = 0;

  bit(value: number): void {
    if (this.#count % 8 === 0) this.#bytes.push(0);
    this.#bytes[this.#bytes.length - 1]! |= (value & 1) << (7 - (this.#count++ & 7));
  }

  bits(value: number, count: number): void {
    for (let left = count - 1; left >= 0; left--) this.bit(Math.floor(value / 2 ** left) % 2);
  }

  ue(value: number): void {
    const length = Math.floor(Math.log2(value + 1));
    this.bits(0, length);
    this.bits(value + 1, length + 1);
  }

  /** With the mark of the end, up to a whole byte. */
  finish(): Uint8Array {
    this.bit(1);
    return Uint8Array.from(this.#bytes);
  }
}

/** Without the bytes that keep a start code from appearing inside a unit. */
export function unescape(bytes: Uint8Array): Uint8Array {
  let zeros = 0;
  return bytes.filter((byte) => {
    const isGuard = byte === 3 && zeros >= 2;
    zeros = byte === 0 ? zeros + 1 : 0;
    return !isGuard;
  });
}

export function escape(bytes: Uint8Array): Uint8Array {
  const escaped: number[] = [];
  let zeros = 0;
  for (const byte of bytes) {
    if (zeros === 2 && byte <= 3) {
      escaped.push(3);
      zeros = 0;
    }
    escaped.push(byte);
    zeros = byte === 0 ? zeros + 1 : 0;
  }
  return Uint8Array.from(escaped);
}
