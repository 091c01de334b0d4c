import { runToEnd } from '../../core/tasks/guarded.ts';
import { randomUUID } from 'node:crypto';
import type { Outcome } from '../../shared/outcome.ts';
import type { AndroidTarget } from '../devices/device-targets.ts';
import type { AndroidInput } from './android-input.ts';
import { AndroidMirror, type MirrorTimes, type Tell, TIME_LIMIT } from './android-mirror.ts';

const TIMES = {
  retry: 250,
  retryCap: 2_000,
  heartbeat: 3_000,
  silence: 8_000,
  overlap: 5_000,
  /** How long a mirror goes on that its page let go: after a reload the page asks for it again. */
  rest: 10_000,
};
const HELP_LIMIT = 5_000;

/** The screens of Android devices that pages look at, each over adb. */
export class AndroidMirrors {
  #mirrors = new Map<string, { deviceId: string; owner: number; mirror: AndroidMirror }>();
  /** By device: let go a moment ago. */
  #resting = new Map<string, { mirror: AndroidMirror; timer: NodeJS.Timeout }>();
  /** By device: how long its recorder may run at most (s), 0 for as long as one wants. */
  #limits = new Map<string, Promise<number>>();
  #times: MirrorTimes & { rest: number };

  /**
   * @param find where a device is now: each connection asks anew
   * @param options.limit for all devices, which are then not asked
   */
  constructor(
    private find: (deviceId: string) => Promise<Outcome<{ target: AndroidTarget }>>,
    private options: Partial<MirrorTimes> & { rest?: number; limit?: number } = {},
  ) {
    this.#times = { ...TIMES, ...options };
  }

  start(deviceId: string, name: string, owner: number, tell: (mirrorId: string) => Tell): string {
    const id = randomUUID();
    const rested = this.#wake(deviceId);
    // After the answer, which tells the page whose events these are.
    if (rested) setImmediate(() => this.has(id) && rested.showTo(tell(id)));
    const find = async () => {
      const found = await this.find(deviceId);
      return found.ok ? found.target : null;
    };
    const limit = (target: AndroidTarget) => this.limitFor(deviceId, target);
    const mirror = rested ?? new AndroidMirror(name, find, tell(id), this.#times, limit);
    this.#mirrors.set(id, { deviceId, owner, mirror });
    return id;
  }

  has(id: string): boolean {
    return this.#mirrors.has(id);
  }

  input(id: string, input: AndroidInput): void {
    this.#mirrors.get(id)?.mirror.input(input);
  }

  refresh(id: string): void {
    this.#mirrors.get(id)?.mirror.refresh();
  }

  /** Lets a mirror go. It rests a moment, then it ends. */
  stop(id: string): void {
    const found = this.#mirrors.get(id);
    this.#mirrors.delete(id);
    if (!found || found.mirror.ended) return;
    const { deviceId, mirror } = found;
    // Whatever else held the device's encoder may be gone when the next page asks.
    if (mirror.stillsOnly) return mirror.stop();
    mirror.mute();
    this.#wake(deviceId)?.stop();
    const timer = setTimeout(() => this.#wake(deviceId)?.stop(), this.#times.rest);
    this.#resting.set(deviceId, { mirror, timer });
  }

  releaseOwnedBy(owner: number): void {
    for (const [id, mirror] of this.#mirrors) if (mirror.owner === owner) this.stop(id);
  }

  stopAll(): void {
    for (const { mirror } of this.#mirrors.values()) mirror.stop();
    this.#mirrors.clear();
    for (const deviceId of [...this.#resting.keys()]) this.#wake(deviceId)?.stop();
  }

  limitFor(deviceId: string, target: AndroidTarget): Promise<number> {
    if (this.options.limit !== undefined) return Promise.resolve(this.options.limit);
    const known = this.#limits.get(deviceId);
    if (known) return known;
    const asked = recorderHelp(target).then((help) => {
      // It did not answer: the next mirror asks again.
      if (!/time-limit/i.test(help)) this.#limits.delete(deviceId);
      return /remove the time limit/i.test(help) ? 0 : TIME_LIMIT;
    });
    this.#limits.set(deviceId, asked);
    return asked;
  }

  #wake(deviceId: string): AndroidMirror | null {
    const rested = this.#resting.get(deviceId);
    this.#resting.delete(deviceId);
    clearTimeout(rested?.timer);
    return rested && !rested.mirror.ended ? rested.mirror : null;
  }
}

async function recorderHelp({ adb, serial }: AndroidTarget): Promise<string> {
  const args = ['-s', serial, 'shell', 'screenrecord', '--help'];
  const { stdout, stderr } = await runToEnd(adb, args, { limit: HELP_LIMIT });
  return `${stdout}\n${stderr}`;
}
