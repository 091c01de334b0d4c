import { runToEnd } from '../../core/tasks/guarded.ts';
import { randomBytes } from 'node:crypto';
import { rename, rm, stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { AndroidTarget } from '../devices/device-targets.ts';
import type { CaptureFolder } from './capture-folder.ts';
import { firstLine, Recorder, type Recording } from './recorder.ts';

const TIME_LIMIT = 180;
const BIT_RATE = 8_000_000;
/** One that runs for this long (ms) has found an encoder. */
const ACCEPTED_MS = 700;
const STEP_LIMIT = 60_000;
/** Before each try to fetch a video (ms): when adb begins anew, recordings end and their devices are away for a moment. */
const FETCHES = [0, 1_000, 2_000, 4_000];

/** A video that an Android device makes on its own disk, from where it is fetched. */
export class AndroidRecording implements Recording {
  #tag = randomBytes(4).toString('hex');
  #video = `/sdcard/tarvik-${this.#tag}.mp4`;
  #pidFile = `/data/local/tmp/tarvik-${this.#tag}.pid`;
  #recorder: Recorder;
  readonly done: Promise<void>;

  constructor(
    private target: AndroidTarget,
    private folder: CaptureFolder,
  ) {
    // The shell gives its place to the recorder: so the file names the process that has to be told to stop.
    const record = `exec screenrecord --time-limit ${TIME_LIMIT} --bit-rate ${BIT_RATE} ${this.#video}`;
    this.#recorder = new Recorder(target.adb, ['-s', target.serial, 'shell', `echo $$ > ${this.#pidFile}; ${record}`]);
    this.done = this.#recorder.ended.then(() => {});
  }

  async start(): Promise<Outcome> {
    const { name } = this.target;
    const started = await this.#recorder.accepted(
      ACCEPTED_MS,
      () => firstLine(this.#recorder.said) ?? `${name} could not record its screen.`,
    );
    if (!started.ok) void this.#tidy();
    return started;
  }

  async finish(requested: boolean): Promise<Outcome<{ path: string }>> {
    if (requested) await this.#shell(`kill -2 $(cat ${this.#pidFile}) 2>/dev/null`);
    // For a moment it still writes the video's index, without which nothing plays it.
    const whole = await this.#recorder.finished();
    try {
      const path = await this.#fetch();
      if (whole) await this.#tidy();
      return { ok: true, path };
    } catch (error) {
      const reason = firstLine(this.#recorder.said) ?? (error as Error).message;
      return { ok: false, error: `${reason} What there is of it stays on the device: ${this.#video}` };
    }
  }

  async #fetch(): Promise<string> {
    // Tarvik may end on the way: half a video is none.
    const part = await this.folder.reserve('Recording', 'mp4.part');
    for (const pause of FETCHES) {
      await sleep(pause);
      const fetched = await this.#adb('pull', this.#video, part);
      if (!fetched || !(await stat(part).catch(() => null))?.size) continue;
      const path = await this.folder.reserve('Recording');
      await rename(part, path);
      return path;
    }
    await rm(part, { force: true });
    throw new Error(`The recording could not be copied from ${this.target.name}.`);
  }

  #tidy(): Promise<boolean> {
    return this.#shell(`rm -f ${this.#video} ${this.#pidFile}`);
  }

  #shell(line: string): Promise<boolean> {
    return this.#adb('shell', line);
  }

  async #adb(...args: string[]): Promise<boolean> {
    const { adb, serial } = this.target;
    return (await runToEnd(adb, ['-s', serial, ...args], { limit: STEP_LIMIT })).code === 0;
  }
}
