import type { ChildProcessByStdio } from 'node:child_process';
import type { Readable } from 'node:stream';
import { spawnGuarded } from '../../core/tasks/guarded.ts';
import type { AndroidTarget } from '../devices/device-targets.ts';

const BIT_RATE = 8_000_000;
/** How a stream of pictures begins; there may be one more zero before it. */
const START_CODE = Buffer.from([0, 0, 1]);
/** The most that a device says before its pictures. */
const MOST_WORDS = 4_096;

type Size = [width: number, height: number];

/** Its encoder does not take the display's size, and gets a smaller picture. */
interface Shrunk {
  display: Size;
  picture: Size;
}

/** A place in the picture, as the display counts: the recorder keeps the display's shape, with bars beside it. */
export function onDisplay([x, y]: Size, { display, picture }: Shrunk): Size {
  const scale = Math.min(picture[0] / display[0], picture[1] / display[1]);
  const place = (at: number, side: 0 | 1) => {
    const bar = (picture[side] - display[side] * scale) / 2;
    return Math.min(Math.max((at - bar) / scale, 0), display[side] - 1);
  };
  return [place(x, 0), place(y, 1)];
}

interface RunEvents {
  video(run: RecorderRun, bytes: Buffer): void;
  /** Once, for whatever reason. */
  end(run: RecorderRun): void;
}

/** One run of a device's own screen recorder, which sends its pictures as it makes them. */
export class RecorderRun {
  readonly startedAt = performance.now();
  /** One that cannot stream says so in words, and calls it a success. One that can may have words before its pictures. */
  mode: 'deciding' | 'video' | 'text' = 'deciding';
  shrunk: Shrunk | null = null;
  #held: Buffer[] = [];
  #child: ChildProcessByStdio<null, Readable, null>;

  /** @param silence how long (ms) it may say nothing at first: adb waits for ever for a device that is half there */
  constructor({ adb, serial }: AndroidTarget, limitSeconds: number, silence: number, events: RunEvents) {
    const recorder = ['screenrecord', '--output-format=h264', `--bit-rate=${BIT_RATE}`, `--time-limit=${limitSeconds}`];
    // Not "shell", which rewrites line ends: the stream has to arrive byte for byte.
    const args = ['-s', serial, 'exec-out', ...recorder, '-'];
    this.#child = spawnGuarded(adb, args, { stdio: ['ignore', 'pipe', 'ignore'] });
    this.#child.stdout.on('data', (bytes: Buffer) => {
      const video = this.#read(bytes);
      if (video) events.video(this, video);
    });
    const timer = setTimeout(() => this.mode !== 'video' && this.kill(), silence);
    let ended = false;
    const end = () => {
      clearTimeout(timer);
      if (!ended) events.end(this);
      ended = true;
    };
    this.#child.on('error', end).on('close', end);
  }

  /** Nothing gentler: the device records until the connection closes. */
  kill(): void {
    this.#child.kill('SIGKILL');
  }

  #read(bytes: Buffer): Buffer | null {
    if (this.mode === 'video') return bytes;
    this.#held.push(bytes);
    const first = Buffer.concat(this.#held);
    const start = first.indexOf(START_CODE);
    if (start < 0) {
      if (first.length > START_CODE.length) this.mode = 'text';
      this.#held = [first.subarray(-MOST_WORDS)];
      return null;
    }
    this.#held = [];
    this.mode = 'video';
    const sizes = /(\d+)x(\d+)\D+(\d+)x(\d+)/
      .exec(first.toString('latin1', 0, start))
      ?.slice(1)
      .map(Number);
    if (sizes) this.shrunk = { display: [sizes[0]!, sizes[1]!], picture: [sizes[2]!, sizes[3]!] };
    return first.subarray(first[start - 1] === 0 ? start - 1 : start);
  }
}
