import type { RecordingEnd } from '../../shared/devices.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { AndroidTarget, SimulatorTarget } from '../devices/device-targets.ts';
import { AndroidRecording } from './android-recording.ts';
import type { CaptureFolder } from './capture-folder.ts';
import type { Recording } from './recorder.ts';
import { SimulatorRecording } from './simulator-recording.ts';

/** The videos that are being made of devices, one for each at most. */
export class DeviceRecordings {
  #active = new Map<string, Recording>();
  /** Files that are on their way, and the devices from which they come. */
  #saving = new Map<Promise<unknown>, string>();

  constructor(
    private folder: CaptureFolder,
    private xcrun: string,
    /** Hears of the videos that nobody stopped by hand. */
    private ended: (end: RecordingEnd) => void,
  ) {}

  async start(deviceId: string, target: AndroidTarget | SimulatorTarget): Promise<Outcome<{ startedAt: number }>> {
    if (this.#active.has(deviceId)) return { ok: false, error: `${target.name} is already being recorded.` };
    const startedAt = Date.now();
    const recording =
      'adb' in target
        ? new AndroidRecording(target, this.folder)
        : new SimulatorRecording(target, this.folder, this.xcrun);
    this.#active.set(deviceId, recording);
    const started = await recording.start();
    if (!started.ok) {
      if (this.#active.get(deviceId) === recording) this.#active.delete(deviceId);
      return started;
    }
    void recording.done.then(() => {
      if (this.#active.get(deviceId) === recording) void this.#finish(deviceId, recording, false).then(this.ended);
    });
    return { ok: true, startedAt };
  }

  async stop(deviceId: string): Promise<RecordingEnd> {
    const recording = this.#active.get(deviceId);
    if (!recording) return { deviceId, ok: false, error: 'That device is not being recorded.' };
    return this.#finish(deviceId, recording, true);
  }

  /** Nobody is there to stop them any more. Settles once all files are there. */
  async stopAll(): Promise<void> {
    await Promise.all([...this.#active.keys(), ...this.#saving.values()].map((deviceId) => this.release(deviceId)));
  }

  /** Its device is about to end, and the video lies there: settles once it is here. */
  async release(deviceId: string): Promise<void> {
    const recording = this.#active.get(deviceId);
    if (recording) void this.#finish(deviceId, recording, true).then(this.ended);
    await Promise.all([...this.#saving].flatMap(([end, of]) => (of === deviceId ? end : [])));
  }

  #finish(deviceId: string, recording: Recording, requested: boolean): Promise<RecordingEnd> {
    this.#active.delete(deviceId);
    const end = recording
      .finish(requested)
      .catch((error: Error) => ({ ok: false, error: error.message }) as const)
      .then((finished) => ({ deviceId, ...finished }));
    this.#saving.set(end, deviceId);
    return end.finally(() => this.#saving.delete(end));
  }
}
