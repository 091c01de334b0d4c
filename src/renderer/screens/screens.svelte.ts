/** Which devices' screens are on display, in the column beside the panes or in windows of their own. */
import type { DeviceInfo } from '../../shared/devices.ts';
import { devicesToShow, hiddenScreens, mirrorable, pickerEntries, stoppedScreens } from '../devices/device-lists.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Keyboard } from '../keyboard/keyboard.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { readSession, writeSession } from '../state/storage.ts';
import {
  fittedWidth,
  hideScreen,
  removeScreen,
  reopened,
  type ScreenColumn,
  showScreen,
  widthFor,
} from './screen-column.ts';

type DeviceId = DeviceInfo['id'];

const ON_DISPLAY = 'tarvik.devices.shown';

/** Where the keys go while somebody is at a device in the column. */
export const placeOfScreen = (id: DeviceId) => `device:${id}`;

interface OnDisplay {
  column: ScreenColumn;
  floating: DeviceId[];
  names: Record<DeviceId, string>;
}

export class Screens {
  column = $state.raw<ScreenColumn>({ screens: [], open: false });
  /** Those with a window of their own. */
  floating = $state.raw<ReadonlySet<DeviceId>>(new Set());
  /** The column has just opened, and reads what runs before it shows anything. */
  looking = $state(false);
  /** Counts how often it was opened or closed: the newest click decides. */
  #toggled = 0;
  /** What it showed before, while that is read. */
  #before: ScreenColumn | null = null;
  #missing: ReadonlyMap<DeviceId, number> = new Map();
  /** As they were called before the page was loaded anew. */
  #names: Readonly<Record<DeviceId, string>> = {};
  /** Their devices went away while they were shown, and bring them back: a cable is plugged in again. */
  #awaited: ReadonlySet<DeviceId> = new Set();

  readonly #onDisplay = $derived(new Set([...this.floating, ...(this.column.open ? this.column.screens : [])]));
  /** Every device seen since the page loaded, as the project lists it where it does. */
  readonly #known = $derived.by(() => {
    const { knownDevices, devices } = this.devices;
    return [...new Map([...knownDevices, ...devices.map((device) => [device.id, device] as const)]).values()];
  });
  /** Can be shown, and is not. */
  readonly unseen = $derived.by(() => devicesToShow(this.#known, this.#onDisplay, this.devices.selectedDeviceId));
  /** They run without a window, and nobody sees them. */
  readonly hidden = $derived.by(
    () =>
      new Set(
        hiddenScreens(this.devices.devices, this.#onDisplay, this.devices.selectedDeviceId).map((device) => device.id),
      ),
  );
  readonly offered = $derived.by(() =>
    pickerEntries(this.#known, (device) => this.devices.deviceState(device), this.#onDisplay),
  );
  /** Shown by itself in an empty column: a phone is somebody's own, an emulator is there for this. */
  readonly adoptable = $derived(this.unseen.find((device) => !device.physical) ?? null);
  /** What the column's button would bring; null when that is not known. */
  readonly next = $derived.by(() => {
    const runs = (id: DeviceId) => this.deviceOf(id)?.state === 'online';
    return this.column.screens.find(runs) ?? this.adoptable?.id ?? null;
  });
  readonly anyRuns = $derived(this.#known.some(mirrorable));

  constructor(
    private notice: Notice,
    private sections: Sections,
    private keyboard: Keyboard,
    private devices: Devices,
  ) {
    devices.lookedAt.add(() => this.column.open || this.#awaited.size > 0);
    devices.cameUp.add((device) => (device.inside || this.#awaited.has(device.id)) && this.reveal(device.id));
    devices.stopped.add((id) => this.close(id));
    devices.running.add((running) => this.#dropStopped(running));
  }

  start(): void {
    const before = readSession(ON_DISPLAY) as OnDisplay | null;
    if (before) {
      this.#names = { ...before.names };
      this.column = before.column;
      this.floating = new Set(before.floating);
      // Their names come with it, and those that have stopped meanwhile go.
      if (before.column.open) void this.devices.refreshRunningDevices();
    }
    $effect.root(() => {
      $effect(() => {
        const { column, floating } = this;
        const names = Object.fromEntries([...column.screens, ...floating].map((id) => [id, this.nameOf(id)]));
        writeSession(ON_DISPLAY, { column, floating: [...floating], names } satisfies OnDisplay);
      });
    });
    tarvik.mirrorWindow.onDocked((id) => {
      this.#land(id);
      this.open(id);
    });
    tarvik.mirrorWindow.onClosed((id) => this.#land(id));
  }

  deviceOf(id: DeviceId): DeviceInfo | undefined {
    return this.#known.find((device) => device.id === id);
  }

  /** An unplugged phone still has a name. */
  nameOf(id: DeviceId): string {
    return this.deviceOf(id)?.name ?? this.#names[id] ?? id.slice(id.lastIndexOf(':') + 1);
  }

  /** Somebody wants to see it, and goes there: the next key is for that device. */
  open(id: DeviceId): void {
    if (this.floating.has(id)) return tarvik.mirrorWindow.open(id, this.nameOf(id));
    this.reveal(id);
    this.keyboard.give(placeOfScreen(id));
  }

  /** Shows it and leaves the keyboard where it is. A window of its own stays as it is: in front it would get the keys. */
  reveal(id: DeviceId): void {
    this.#await(id, false);
    if (!this.floating.has(id)) this.#change(showScreen(this.column, id));
  }

  openSelected(): void {
    const { selectedDevice } = this.devices;
    if (selectedDevice) this.open(selectedDevice.id);
    else this.notice.refuse('Choose a device first.');
  }

  /** Its device goes on. */
  hide(id: DeviceId): void {
    this.#change(hideScreen(this.column, id));
  }

  /** The one that the person is at, if any: that is what a key for closing means there. */
  hideVisited(): boolean {
    const id = this.column.open && this.column.screens.find((id) => placeOfScreen(id) === this.keyboard.at);
    if (id) this.hide(id);
    return Boolean(id);
  }

  close(id: DeviceId): void {
    if (this.column.screens.includes(id)) this.#change(removeScreen(this.column, id));
  }

  /** Into a window of its own, which takes the running picture along. */
  float(id: DeviceId): void {
    this.close(id);
    this.floating = new Set(this.floating).add(id);
    tarvik.mirrorWindow.open(id, this.nameOf(id));
  }

  #land(id: DeviceId): void {
    this.floating = new Set([...this.floating].filter((other) => other !== id));
  }

  async toggle(): Promise<void> {
    const turn = ++this.#toggled;
    const asked = performance.now();
    const { column } = this;
    this.#awaited = new Set();
    if (column.open) {
      // Closed before it knew: it keeps what it had.
      this.#change({ screens: this.#before?.screens ?? column.screens, open: false });
      this.#before = null;
      this.looking = false;
      return;
    }
    this.#before = column;
    this.column = { screens: [], open: true };
    this.looking = true;
    const running = await this.devices.refreshRunningDevices();
    if (turn !== this.#toggled) return;
    this.#before = null;
    this.looking = false;
    const up = running ?? new Set(this.#known.filter(({ state }) => state === 'online').map(({ id }) => id));
    const added = this.column.screens;
    const hidden = this.unseen.filter((device) => !device.physical && up.has(device.id)).map(({ id }) => id);
    const screens = [...new Set([...added, ...reopened(column.screens, up, hidden)])];
    this.#resize(widthFor(this.sections.deviceWidth, column.screens.length, screens.length));
    this.column = { screens, open: true };
    if (screens[0] && !this.keyboard.hasGoneOn(asked)) this.keyboard.give(placeOfScreen(screens[0]));
  }

  /** The first picture in a column that nobody has sized decides how wide it is. From then on it is the person's. */
  fit(...given: Parameters<typeof fittedWidth>): void {
    if (this.sections.deviceWidth === null) this.#resize(fittedWidth(...given));
  }

  #change(next: ScreenColumn): void {
    const count = ({ open, screens }: ScreenColumn) => (open ? screens.length : 0);
    this.#resize(widthFor(this.sections.deviceWidth, count(this.column), count(next)));
    this.column = next;
  }

  #resize(deviceWidth: number | null): void {
    if (deviceWidth === this.sections.deviceWidth) return;
    this.sections.resize({ deviceWidth });
    this.sections.persistLayout();
  }

  #dropStopped(running: ReadonlySet<DeviceId>): void {
    if (!this.column.open) {
      this.#missing = new Map();
      return;
    }
    const { stopped, missing } = stoppedScreens(this.column.screens, running, this.#missing, performance.now());
    this.#missing = missing;
    for (const id of stopped) {
      this.keyboard.cutOff('texts and shells', placeOfScreen(id));
      this.close(id);
      this.#await(id, true);
    }
  }

  #await(id: DeviceId, on: boolean): void {
    const others = [...this.#awaited].filter((other) => other !== id);
    this.#awaited = new Set(on ? [...others, id] : others);
  }
}
