/** The devices whose traffic goes through the proxy, and what each still needs for its HTTPS to be read. */
import type { DeviceInfo } from '../../../shared/devices.ts';
import type { AppTrust, Flow, ProxyTarget } from '../../../shared/proxy.ts';
import type { Devices } from '../../devices/devices.svelte.ts';
import type { Docks } from '../../docks/docks.svelte.ts';
import { answered } from '../../failure.ts';
import type { Notice } from '../../frame/notice.svelte.ts';
import type { Folder } from '../../state/folder.svelte.ts';
import { readJson, readText, removeText, writeText } from '../../state/storage.ts';
import type { Runs } from '../../tasks/runs.svelte.ts';
import type { ProxyStore } from '../proxy.svelte.ts';
import { type Evidence, evidenceFor, isFrom, needsSetup, type SetupStep, setupSteps } from './setup-steps.ts';

const CHOSEN_KEY = 'tarvik.proxy.devices';
/** What it was called before. */
const FORMER_CHOSEN_KEY = 'tarvik.glimmet.devices';

type Setup = { target: ProxyTarget; evidence: Evidence; steps: SetupStep[] };

export class ProxyDevices {
  /** In the order in which they came: none slides under a pointer that is on its way to another. */
  readonly #places = new Set<string>();
  /** Picked by hand, for this start and those to come. */
  #chosen = $state.raw<readonly string[]>(readChosen());
  /** Whose set-up is open. */
  setupFor = $state<string | null>(null);
  /** What the open project's debug build trusts; null while nobody knows. */
  appTrust = $state.raw<AppTrust | null>(null);
  /** The latest request when something was last done about refused hosts. */
  #settled = $state(0);
  /** The device of the last run, until it is up and can be pointed here. */
  #runDevice = $state<string | null>(null);

  /** Those that run and can be led here. */
  readonly choices = $derived.by((): readonly DeviceInfo[] => {
    const all = new Map(this.devices.knownDevices);
    for (const device of this.devices.devices) all.set(device.id, device);
    const isReachable = ({ providerId, kind }: DeviceInfo) => providerId === 'android' || kind === 'simulator';
    return [...all.values()].filter((device) => device.state === 'online' && isReachable(device));
  });

  /** Those that can be chosen, and those led here that are away: they have something to say. */
  readonly chips = $derived.by((): readonly Pick<DeviceInfo, 'id' | 'name' | 'description'>[] => {
    const ids = new Set(this.choices.map(({ id }) => id));
    const away = this.proxy.status.targets.filter(({ deviceId }) => !ids.has(deviceId));
    const all = [...this.choices, ...away.map(({ deviceId, name }) => ({ id: deviceId, name }))];
    for (const { id } of all) this.#places.add(id);
    const places = [...this.#places];
    return all.sort((a, b) => places.indexOf(a.id) - places.indexOf(b.id));
  });

  /** Those that a start leads here: what was picked, else the one that the app runs on, else the only one there is. */
  readonly targetIds = $derived.by((): string[] => {
    const ids = this.choices.map(({ id }) => id);
    const chosen = this.#chosen.filter((id) => ids.includes(id));
    if (chosen.length > 0) return chosen;
    const { selectedDeviceId } = this.devices;
    if (selectedDeviceId !== null && ids.includes(selectedDeviceId)) return [selectedDeviceId];
    return ids.length === 1 ? ids : [];
  });

  readonly setups = $derived.by(
    (): ReadonlyMap<string, Setup> =>
      new Map(
        this.proxy.status.targets.map((target) => {
          const evidence = evidenceFor(this.proxy.flows, target, this.#settled);
          return [target.deviceId, { target, evidence, steps: setupSteps(target, evidence, this.appTrust) }];
        }),
      ),
  );
  readonly unready = $derived([...this.setups.values()].filter(({ steps }) => needsSetup(steps)));

  constructor(
    private notice: Notice,
    private folder: Folder,
    private docks: Docks,
    private devices: Devices,
    private runs: Runs,
    private proxy: ProxyStore,
  ) {
    // On the welcome screen nobody could see that phones still go through it, nor stop it.
    folder.moved.add(({ root }) => void (root === null && proxy.status.running && proxy.stopProxy()));
  }

  start(): void {
    $effect.root(() => {
      $effect(() => {
        void this.folder.workspace?.rootPath;
        if (this.proxy.status.running) void this.#readAppTrust();
      });
      $effect(() => {
        this.#runDevice = this.runs.lastRun?.deviceId ?? null;
      });
      $effect(() => this.#followRun());
    });
  }

  /** Those led here now, or at the next start. */
  get #current(): string[] {
    const { running, targets } = this.proxy.status;
    return running ? targets.map(({ deviceId }) => deviceId) : this.targetIds;
  }

  isOn(id: string): boolean {
    return this.#current.includes(id);
  }

  startProxy(): Promise<void> {
    return this.proxy.whileBusy(async () => {
      // Somebody may be quicker than the list of what runs.
      if (this.targetIds.length === 0) await this.devices.refreshRunningDevices();
      await this.proxy.startProxy(this.targetIds);
    });
  }

  async toggle(id: string): Promise<void> {
    const current = this.#current;
    this.#chosen = current.includes(id) ? current.filter((other) => other !== id) : [...current, id];
    writeText(CHOSEN_KEY, JSON.stringify(this.#chosen));
    if (this.proxy.status.running) await this.proxy.pointAt(this.#chosen);
  }

  /** Once for each run: a device that is dropped afterwards stays so. */
  #followRun(): void {
    const device = this.#runDevice;
    if (device === null || this.proxy.busy || !this.choices.some(({ id }) => id === device)) return;
    this.#runDevice = null;
    if (!this.isOn(device)) void this.toggle(device);
  }

  // Setting up

  /** Without a device: the first that needs a hand. */
  openSetup(id?: string): void {
    this.docks.show('proxy');
    this.proxy.closeDetail();
    this.setupFor = id ?? this.unready[0]?.target.deviceId ?? this.proxy.status.targets[0]?.deviceId ?? null;
    // The developer may just have written what was missing.
    void this.#readAppTrust();
  }

  closeSetup(): void {
    this.setupFor = null;
  }

  /** The device that a request came from. */
  targetOf(flow: Flow): string | undefined {
    return this.proxy.status.targets.find((target) => isFrom(flow, target))?.deviceId;
  }

  async #readAppTrust(): Promise<void> {
    const { here } = this.folder;
    const trust = await here.proxy.appTrust().catch(() => null);
    if (here === this.folder.here) this.appTrust = trust;
  }

  async installCertificate(id: string): Promise<void> {
    const installed = await this.proxy.whileBusy(() => answered(() => tarvik.proxy.installCertificate(id)));
    if (!installed.ok) return this.notice.refuse(installed.error || 'The certificate could not be installed');
    const isTrusted = installed.trust === 'system';
    if (isTrusted) this.#settle();
    this.notice.flash(isTrusted ? 'Certificate trusted' : 'Saved to Downloads on the device');
  }

  /** The developer says so: on some devices nobody else can tell. */
  async confirmInstalled(id: string): Promise<void> {
    await tarvik.proxy.confirmInstalled(id);
    this.#settle();
  }

  /** Hosts whose apps refused the certificate are tried once more. */
  retryRefused(): void {
    tarvik.proxy.retryRefused();
    this.#settle();
  }

  #settle(): void {
    this.#settled = this.proxy.flows.at(-1)?.id ?? 0;
  }
}

function readChosen(): string[] {
  const former = readText(FORMER_CHOSEN_KEY);
  if (former !== null) {
    if (readText(CHOSEN_KEY) === null) writeText(CHOSEN_KEY, former);
    removeText(FORMER_CHOSEN_KEY);
  }
  const stored = readJson(CHOSEN_KEY);
  return Array.isArray(stored) ? [...new Set(stored.filter((id) => typeof id === 'string'))] : [];
}
