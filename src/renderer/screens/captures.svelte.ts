/** Screenshots and videos of devices. */
import type { Capture, DeviceInfo, RecordingEnd } from '../../shared/devices.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';

type DeviceId = DeviceInfo['id'];

export class Captures {
  /** The last screenshot, until it is dismissed. */
  screenshot = $state.raw<{ path: string; preview: string } | null>(null);
  /** One at a time, of whichever device. */
  capturing = $state(false);
  /** By device: when its video began. */
  recordings = $state.raw<ReadonlyMap<DeviceId, number>>(new Map());
  /** Their video is about to begin, or on its way to the disk. */
  starting = $state.raw<ReadonlySet<DeviceId>>(new Set());
  saving = $state.raw<ReadonlySet<DeviceId>>(new Set());
  /** Where the last video lies. */
  video = $state<string | null>(null);

  constructor(private notice: Notice) {}

  start(): void {
    tarvik.deviceRecording.onEnded((end) => this.#finished(end));
  }

  /** They are shown where they were made, and there only once. */
  forgetResults(): void {
    this.screenshot = this.video = null;
  }

  capture(deviceId: DeviceId): Promise<void> {
    return this.#take(() => tarvik.captureDevice(deviceId));
  }

  /** What a view shows of a device that no tool can take a picture of. */
  async captureFrame(png: Uint8Array | null): Promise<void> {
    if (png) await this.#take(() => tarvik.saveCapture(png));
    else this.notice.refuse('The screenshot could not be taken.');
  }

  async copy(path: string): Promise<void> {
    const copied = await tarvik.copyCapture(path).catch(() => false);
    if (copied) this.notice.flash('Screenshot copied');
    else this.notice.refuse('The screenshot could not be copied.');
  }

  async toggleRecording(deviceId: DeviceId): Promise<void> {
    if (this.saving.has(deviceId) || this.starting.has(deviceId)) return;
    if (this.recordings.has(deviceId)) {
      this.saving = new Set(this.saving).add(deviceId);
      const end = await answered(() => tarvik.deviceRecording.stop(deviceId));
      this.saving = without(this.saving, deviceId);
      this.#finished({ ...end, deviceId });
      return;
    }
    this.starting = new Set(this.starting).add(deviceId);
    const started = await answered(() => tarvik.deviceRecording.start(deviceId));
    this.starting = without(this.starting, deviceId);
    if (started.ok) this.recordings = new Map(this.recordings).set(deviceId, started.startedAt);
    else this.notice.refuse(started.error || 'The screen could not be recorded.');
  }

  async #take(take: () => Promise<Capture>): Promise<void> {
    if (this.capturing) return;
    this.capturing = true;
    const taken = await answered(take);
    this.capturing = false;
    if (!taken.ok) return this.notice.refuse(taken.error || 'The screenshot could not be taken.');
    this.screenshot = { path: taken.path, preview: taken.preview };
    this.notice.flash('Screenshot saved and copied');
  }

  #finished(end: RecordingEnd): void {
    this.recordings = new Map([...this.recordings].filter(([id]) => id !== end.deviceId));
    if (!end.ok) return this.notice.refuse(end.error || 'The recording could not be saved.');
    this.video = end.path;
    this.notice.flash(`Recording saved to ${end.path.slice(end.path.lastIndexOf('/') + 1)}`);
  }
}

const without = (ids: ReadonlySet<DeviceId>, id: DeviceId) => new Set([...ids].filter((other) => other !== id));
