/** Uncompressed pictures one after the other in a stream of bytes: each has its facts before its pixels. */
export interface Picture {
  width: number;
  height: number;
  /** In milliseconds since 1970; 0 when that is not known. */
  takenAt: number;
  /** Red, green and blue of each pixel, rows from the top. */
  pixels: Uint8Array;
}

const FACTS = 3 * Float64Array.BYTES_PER_ELEMENT;

export const factsOf = ({ width, height, takenAt }: Omit<Picture, 'pixels'>): Uint8Array =>
  new Uint8Array(Float64Array.of(width, height, takenAt).buffer);

/** Hears one picture after the other until the stream ends. The pixels are the listener's until the next but one. */
export async function readPictures(
  stream: ReadableStream<Uint8Array>,
  hear: (picture: Picture) => void,
): Promise<void> {
  const reader = stream.getReader({ mode: 'byob' });
  /** Answers the same memory, which the stream takes while it fills it; null at the end. */
  const fill = async (memory: ArrayBuffer): Promise<ArrayBuffer | null> => {
    for (let at = 0; at < memory.byteLength;) {
      const { value, done } = await reader.read(new Uint8Array(memory, at));
      if (done) return null;
      memory = value.buffer as ArrayBuffer;
      at += value.byteLength;
    }
    return memory;
  };
  let facts: ArrayBuffer | null = new ArrayBuffer(FACTS);
  let [next, last] = [new ArrayBuffer(0), new ArrayBuffer(0)];
  while ((facts = await fill(facts))) {
    const [width, height, takenAt] = new Float64Array(facts) as unknown as [number, number, number];
    const size = width * height * 3;
    const filled = await fill(next.byteLength === size ? next : new ArrayBuffer(size));
    if (!filled) return;
    [next, last] = [last, filled];
    hear({ width, height, takenAt, pixels: new Uint8Array(filled) });
  }
}
