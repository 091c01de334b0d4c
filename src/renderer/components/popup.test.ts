import { useBridge } from '../state/testing.ts';
import { type Component, flushSync, mount, unmount } from 'svelte';
import { expect, onTestFinished, test } from 'vitest';
import type { DeviceInfo } from '../../shared/devices.ts';
import type { BuildJvm } from '../../shared/runs.ts';
import BuildJvmsMenu from '../daemons/BuildJvmsMenu.svelte';
import { app } from '../state/app.ts';
import DeviceMenu from '../toolbar/DeviceMenu.svelte';

const jvm: BuildJvm = {
  ...{ pid: 1, parent: 0, kind: 'gradle-daemon', detail: '8.7', project: null, memoryBytes: 1, ageSeconds: 1 },
  ...{ stoppable: true, busy: false, own: true },
};
const phone: DeviceInfo = {
  ...{ id: 'android:R5', name: 'Pixel', kind: 'device', state: 'online', physical: true, startable: false },
  ...{ providerId: 'android', providerLabel: 'Android' },
};

test.each<[string, Component, (there: boolean) => void]>([
  [
    'build processes',
    BuildJvmsMenu,
    (there) => (app.daemons.buildJvms = { ...app.daemons.buildJvms, jvms: there ? [jvm] : [] }),
  ],
  ['devices', DeviceMenu, (there) => (app.devices.devices = there ? [phone] : [])],
])('the menu of %s closes when its button goes, and stays closed when that is back', (_, menu, set) => {
  useBridge({ emulatorProfiles: async () => [] });
  const shown = mount(menu, { target: document.body });
  onTestFinished(() => unmount(shown));
  const turn = (there: boolean) => {
    set(there);
    flushSync();
  };
  const isOpen = () => document.querySelector('[role=menu]') !== null;
  turn(true);
  document.querySelector<HTMLElement>('[aria-haspopup]')!.click();
  flushSync();
  expect(isOpen()).toBe(true);
  turn(false);
  turn(true);
  expect(isOpen()).toBe(false);
});
