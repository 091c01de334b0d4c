import type { Page } from '../../desktop/channels.ts';
import { isKeptFromUs } from '../../hosts/emulator/emulator-client.ts';
import { findEndpoint } from '../../hosts/emulator/registration.ts';
import type { MirrorStart } from '../../shared/devices.ts';
import type { DeviceTargets } from '../devices/device-targets.ts';
import { AndroidMirrors } from './android-mirrors.ts';
import { CAMERA_REFUSED, isCameraRefused } from './camera-access.ts';
import { EmulatorStreams } from './emulator-streams.ts';
import { pageFeed } from './page-feed.ts';
import { SimulatorMirrors } from './simulator-mirrors.ts';

/**
 * An emulator that starts keeps the machine busy, and its screen comes up by itself: it would stay dark until somebody
 * tried again.
 */
const PATIENCE_MS = 30_000;

/**
 * The live screens of devices. Each belongs to the page that asked for it, and comes on one of three roads: over adb,
 * from an emulator's own control, or through the program that streams Apple devices.
 */
export class Screens {
  readonly android: AndroidMirrors;
  readonly apple = new SimulatorMirrors();
  readonly #emulators: EmulatorStreams;

  constructor(
    private targets: Pick<DeviceTargets, 'mirrorTarget' | 'simulatorTarget'>,
    emulatorHost: string,
  ) {
    this.android = new AndroidMirrors((deviceId) => targets.mirrorTarget(deviceId));
    this.#emulators = new EmulatorStreams(emulatorHost);
  }

  async start(deviceId: string, page: Page): Promise<MirrorStart> {
    const started = await this.#start(deviceId, page);
    // It left while its device was looked for.
    if (page.gone) this.release(page);
    return started;
  }

  async #start(deviceId: string, page: Page): Promise<MirrorStart> {
    const apple = await this.targets.simulatorTarget(deviceId);
    if (apple) {
      if (!apple.ok) return { ok: false, error: apple.error };
      const { name, physical } = apple.target;
      if (physical && (await isCameraRefused())) return { ok: false, error: CAMERA_REFUSED };
      const mirrorId = this.apple.start(apple.target, page.id, (id) =>
        pageFeed(page, id, () => this.apple.refresh(id)),
      );
      return { ok: true, mirrorId, name, ...(physical ? { viewOnly: true } : { liveTouch: true }) };
    }
    const found = await this.targets.mirrorTarget(deviceId, PATIENCE_MS);
    if (!found.ok) return { ok: false, error: found.error };
    const { name, serial } = found.target;
    const endpoint = await findEndpoint(serial);
    if (endpoint && !(await isKeptFromUs(endpoint))) {
      return { ok: true, mirrorId: this.#emulators.start(endpoint.pid, page), name, transport: 'raw' };
    }
    const tell = (id: string) => pageFeed(page, id, () => this.android.refresh(id));
    return { ok: true, mirrorId: this.android.start(deviceId, name, page.id, tell), name };
  }

  /** An emulator's stream has ended by itself when the page closed its line. */
  stop(mirrorId: string): void {
    for (const road of [this.apple, this.android]) if (road.has(mirrorId)) road.stop(mirrorId);
  }

  /** The page was closed or loaded anew: its mirrors rest, for it may come back for them. */
  release(page: Page): void {
    for (const road of [this.apple, this.android]) road.releaseOwnedBy(page.id);
  }

  stopAll(): void {
    for (const road of [this.apple, this.android]) road.stopAll();
  }
}
