import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inPrivateFolder } from '../../core/files/private-folder.ts';
import { runToEnd } from '../../core/tasks/guarded.ts';
import type { Clipboard } from '../../desktop/clipboard.ts';
import { loadSharp } from '../../desktop/load-sharp.ts';
import type { Capture } from '../../shared/devices.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { type DeviceInspector, pictureIn, toolEnvironment } from '../devices/device-inspector.ts';
import type { DeviceTargets, InspectTarget } from '../devices/device-targets.ts';
import type { CaptureFolder } from './capture-folder.ts';

const LIMIT = 30_000;
const PREVIEW = 480;

/** Pictures of devices: saved, on the clipboard, and small for the page that asked. */
export class Screenshots {
  constructor(
    private folder: CaptureFolder,
    private clipboard: () => Pick<Clipboard, 'writeImage'>,
    private targets: Pick<DeviceTargets, 'inspectTarget'>,
    private inspector: Pick<DeviceInspector, 'screen'>,
  ) {}

  async capture(deviceId: string): Promise<Capture> {
    const taken = await this.#take(deviceId);
    return taken.ok ? this.#keep(taken.value, 'The device sent an image that could not be read.') : taken;
  }

  /** What a page shows of a device that no tool can take a picture of. */
  async saveFrame(png: unknown): Promise<Capture> {
    const error = 'The screen could not be read.';
    if (!(png instanceof Uint8Array) || png.length === 0) return { ok: false, error };
    const sharp = await loadSharp();
    const fresh = await sharp(png)
      .png()
      .toBuffer()
      .catch(() => null);
    return fresh ? this.#keep(fresh, error) : { ok: false, error };
  }

  async copy(path: unknown): Promise<boolean> {
    const own = await this.folder.own(path);
    const picture = own && pictureIn(await readFile(own).catch(() => Buffer.alloc(0)));
    if (!picture) return false;
    await this.clipboard().writeImage(picture);
    return true;
  }

  /** By the Android tool where it is installed; without it, or when it fails, by adb. */
  async #take(deviceId: string): Promise<Outcome<{ value: Buffer }>> {
    const found = await this.targets.inspectTarget(deviceId);
    if (!found.ok) return { ok: false, error: found.error };
    const byTool = found.value.kind === 'android' ? await captureWithTool(found.value) : null;
    return byTool ? { ok: true, value: byTool } : this.inspector.screen(deviceId);
  }

  async #keep(png: Buffer, unreadable: string): Promise<Capture> {
    const saved = await this.folder.saveScreenshot(png).then(
      (path) => ({ path }),
      (error: Error) => ({ error: error.message }),
    );
    const sharp = await loadSharp();
    const small = await sharp(png)
      .resize({ width: PREVIEW, height: PREVIEW, fit: 'inside', withoutEnlargement: false })
      .png()
      .toBuffer()
      .catch(() => null);
    if (!small) return { ok: false, error: unreadable };
    const copied = await this.clipboard()
      .writeImage(png)
      .then(
        () => true,
        () => false,
      );
    // What it shows may never be seen again.
    if ('error' in saved) {
      return { ok: false, error: copied ? `${saved.error} The screenshot is on the clipboard.` : saved.error };
    }
    const { path } = saved;
    return { ok: true, path, preview: `data:image/png;base64,${small.toString('base64')}` };
  }
}

async function captureWithTool(device: Extract<InspectTarget, { kind: 'android' }>): Promise<Buffer | null> {
  const { cli } = device;
  if (!cli) return null;
  return inPrivateFolder(async (folder) => {
    const file = join(folder, 'screen.png');
    const limits = { env: toolEnvironment(device), limit: LIMIT };
    await runToEnd(cli, ['screen', 'capture', `--output=${file}`], limits);
    return pictureIn(await readFile(file).catch(() => Buffer.alloc(0)));
  });
}
