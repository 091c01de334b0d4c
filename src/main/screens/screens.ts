import type { Page } from '../../desktop/channels.ts';
import type { MirrorStart } from '../../shared/devices.ts';
import type { DeviceTargets } from '../devices/device-targets.ts';
import { AndroidMirrors } from './android-mirrors.ts';
import { pageFeed } from './page-feed.ts';

/** The live screens of devices. Each belongs to the page that asked for it, and to one of the roads on which it comes. */
export class Screens {
  readonly android = new AndroidMirrors();

  constructor(private targets: Pick<DeviceTargets, 'mirrorTarget'>) {}

  async start(deviceId: string, page: Page): Promise<MirrorStart> {
    const found = await this.targets.mirrorTarget(deviceId);
    if (!found.ok) return found;
    const { target } = found;
    const tell = (id: string) => pageFeed(page, id, () => this.android.refresh(id));
    const mirrorId = this.android.start(target, page.id, tell);
    // It left while its device was looked for.
    if (page.gone) this.android.stop(mirrorId);
    return { ok: true, mirrorId, name: target.name };
  }

  /** The page was closed or loaded anew: its mirrors rest, for it may come back for them. */
  release(page: Page): void {
    this.android.releaseOwnedBy(page.id);
  }

  stopAll(): void {
    this.android.stopAll();
  }
}
