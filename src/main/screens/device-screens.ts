import { join } from 'node:path';
import { deviceRecording, mirrorWindow } from '../../shared/channels/devices.ts';
import type { DeviceInspector } from '../devices/device-inspector.ts';
import type { DeviceTargets } from '../devices/device-targets.ts';
import { hostScript } from '../places.ts';
import type { Surroundings } from '../surroundings.ts';
import { CaptureFolder } from './capture-folder.ts';
import { MirrorWindows } from './mirror-windows.ts';
import { DeviceRecordings } from './recordings.ts';
import { Screens } from './screens.ts';
import { Screenshots } from './screenshots.ts';

interface Needs extends Surroundings {
  deviceTargets: DeviceTargets;
  inspector: DeviceInspector;
  xcrun: string;
}

/** What is seen of devices, live and kept. */
export function deviceScreens({ desktop, push, own, deviceTargets, inspector, xcrun }: Needs) {
  const captures = new CaptureFolder(join(desktop.folders.home, 'Desktop'));
  const recordings = new DeviceRecordings(captures, xcrun, (end) => push(deviceRecording.onEnded, end));
  // A video still lies on its device, which must run until it has been fetched.
  const recordingsEnding = own('the recordings of devices', () => recordings.stopAll(), 60_000);
  const screenshots = new Screenshots(captures, () => desktop.clipboard, deviceTargets, inspector);
  const screens = new Screens(deviceTargets, hostScript('emulator-host'));
  own("the devices' screens", () => screens.stopAll());
  const mirrorWindows = new MirrorWindows(desktop, {
    docked(deviceId) {
      push(mirrorWindow.onDocked, deviceId);
      void desktop.window?.show().catch(() => {});
    },
    closed: (deviceId) => push(mirrorWindow.onClosed, deviceId),
  });
  desktop.on('opened', (page) => mirrorWindows.arrived(page));
  desktop.on('gone', (page) => {
    mirrorWindows.left(page);
    screens.release(page);
    // The next page does not know what is being recorded: nobody could stop it.
    if (page.path === '/') void recordings.stopAll();
  });
  return { captures, recordings, recordingsEnding, screenshots, screens, mirrorWindows };
}
