import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import type { AndroidTarget } from '../devices/device-targets.ts';

const BIT_RATE = 8_000_000;
/** How a stream of pictures begins; the first byte may be missing. */
const START_CODE = Buffer.from([0, 0, 0, 1]);

interface RunEvents {
  video(run: RecorderRun, bytes: Buffer): void;
  /** Once, for whatever reason. */
  end(run: RecorderRun): void;
}

/** One run of a device's own screen recorder, which sends its pictures as it makes them. */
export class RecorderRun {
  readonly startedAt = Date.now();
  /** Whether it streams is known from its first four bytes: one that cannot says so there, and calls it a success. */
  mode: 'deciding' | 'video' | 'text' = 'deciding';
  #held: Buffer[] = [];
  #child: ChildProcessByStdio<null, Readable, null>;

  /** @param silence how long (ms) it may say nothing at first: adb waits for ever for a device that is half there */
  constructor({ adb, serial }: AndroidTarget, limitSeconds: number, silence: number, events: RunEvents) {
    const recorder = ['screenrecord', '--output-format=h264', `--bit-rate=${BIT_RATE}`, `--time-limit=${limitSeconds}`];
    // Not "shell", which rewrites line ends: the stream has to arrive byte for byte.
    const args = ['-s', serial, 'exec-out', ...recorder, '-'];
    this.#child = spawn(adb, args, { stdio: ['ignore', 'pipe', 'ignore'], windowsHide: true });
    this.#child.stdout.on('data', (bytes: Buffer) => {
      const video = this.#read(bytes);
      if (video) events.video(this, video);
    });
    const timer = setTimeout(() => this.mode === 'deciding' && this.kill(), silence);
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
    if (this.mode === 'text') return null;
    this.#held.push(bytes);
    const first = Buffer.concat(this.#held);
    if (first.length < START_CODE.length) return null;
    this.#held = [];
    this.mode = [0, 1].some((from) => first.indexOf(START_CODE.subarray(from)) === 0) ? 'video' : 'text';
    return this.mode === 'video' ? first : null;
  }
}
