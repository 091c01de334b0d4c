/** A program that runs from its disk image cannot update itself: it offers to move to where programs belong. */
import { rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { bundleValue, type Mac, onDiskImage, openAfterExit, originalBundle, runningBundle } from './mac.ts';
import { compareVersions } from './manifest.ts';

const FROM_IMAGE = 'running from the disk image, where it cannot update itself.';

type Host = {
  mac: Mac;
  /** It comes up by itself, without anybody having pressed "Update". */
  unasked?: boolean;
  desktop: Pick<Desktop, 'trash' | 'quit' | 'quitting'> & { dialogs: Pick<Desktop['dialogs'], 'message'> };
  applications?: string;
  open?: (bundle: string) => void;
};

/** Answers whether the program is about to end: then nothing more should begin. */
export async function offerApplicationsFolder(host: Host): Promise<boolean> {
  const { mac, desktop, unasked, applications = '/Applications', open = openAfterExit } = host;
  const running = runningBundle(mac);
  const bundle = running && (await originalBundle(mac, running));
  if (!running || !bundle || !onDiskImage(bundle)) return false;
  const installed = join(applications, basename(bundle));
  const [own, other] = await Promise.all([running, installed].map((each) => bundleInfo(mac, each)));
  const order = own && other && own.id === other.id ? compareVersions(other.version, own.version) : null;
  const ask = async (message: string, detail: string, yes: string) =>
    (await desktop.dialogs.message({ message, detail, buttons: [yes, 'Not Now'], standard: 0, cancel: 1, unasked })) ===
    0;

  if (order === 0 || order === 1) {
    const detail = `This copy is ${FROM_IMAGE}`;
    if (!(await ask('Tarvik is already in Applications', detail, 'Open from Applications'))) return false;
  } else {
    const replaces = other ? ' The copy already in Applications goes to the Trash.' : '';
    const detail = `It is ${FROM_IMAGE}${replaces}`;
    if (!(await ask('Move Tarvik to Applications?', detail, 'Move to Applications'))) return false;
    try {
      await copyInto(host, running, installed, other !== null);
    } catch (error) {
      const message = 'Tarvik could not be moved';
      await desktop.dialogs.message({
        message,
        detail: (error as Error).message,
        buttons: ['OK'],
        standard: 0,
        cancel: 0,
      });
      return false;
    }
  }
  await desktop.quit();
  // The person may have something to save first, and stay: then the other must not open whenever this one ends.
  if (!desktop.quitting) return false;
  open(installed);
  return true;
}

async function bundleInfo(mac: Mac, bundle: string): Promise<{ id: string; version: string } | null> {
  try {
    const keys = ['CFBundleIdentifier', 'CFBundleShortVersionString'];
    const [id, version] = await Promise.all(keys.map((key) => bundleValue(mac, bundle, key)));
    return { id: id!, version: version! };
  } catch {
    return null;
  }
}

/** Beside the old one first: half a program must not take its place. */
async function copyInto({ mac, desktop }: Host, bundle: string, installed: string, isTaken: boolean): Promise<void> {
  const coming = `${installed}.coming`;
  try {
    await mac.run('/usr/bin/ditto', [bundle, coming]);
    if (isTaken) await desktop.trash(installed);
    await rename(coming, installed);
  } finally {
    await rm(coming, { recursive: true, force: true });
  }
}
