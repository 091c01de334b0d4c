/** Where the project can run: toolchains, devices with their screens, and build variants. */
import { isRunSession } from '../../shared/consoles.ts';
import type { DeviceInfo, EmulatorProfile, VariantInfo } from '../../shared/devices.ts';
import type { StoredName } from '../../shared/settings.ts';
import type { Toolchain } from '../../shared/workspace.ts';
import { counted } from '../../shared/words.ts';
import { answered } from '../failure.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { outOfSight } from '../state/background-pace.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { Listeners } from '../state/listeners.ts';
import { writeFlag, readFlag } from '../state/storage.ts';
import type { Tasks } from '../tasks/tasks.svelte.ts';
import type { Worktrees } from '../worktrees/worktrees.svelte.ts';
import { defaultDevice, type KnownDevices, listedWithRunning, mergeKnown, mergeRunning } from './device-lists.ts';
import {
  chosenInRepository,
  DEVICE_CHOICE,
  moveChoices,
  noteInRepository,
  readChoices,
  RUN_DEVICE,
  RUN_VARIANT,
  VARIANT_CHOICE,
  withMovedRoots,
  writeChoice,
} from './folder-choices.ts';
import { countUse, readVariantUses, type Uses, variantOf, writeVariantUses } from './variant-uses.ts';

type DeviceId = DeviceInfo['id'];

/** The tools behind the lists tell nobody when something changes. */
const DEVICE_IDLE_MS = 10_000;

const DEVICE_WATCH_MS = 1_500;

/** An emulator that is not up after this long does not keep the page asking. */
const DEVICE_WATCH_TICKS = 80;

const EMULATORS_OUTSIDE = 'tarvik.emulatorsOutside';

const GRADLE_BUILD_FILE =
  /(?:^|[/\\])(?:(?:build|settings)\.gradle(?:\.kts)?|(?:gradle|local|gradle-wrapper)\.properties|[^/\\]*\.versions\.toml)$/;

export class Devices {
  /** Somebody chose another device or variant. */
  readonly chosen = new Listeners();
  /** Does anybody look at what runs, on any platform? Only then it is read again and again. */
  readonly lookedAt = new Listeners<[], boolean>();
  /** What runs was read. */
  readonly running = new Listeners<[running: ReadonlySet<DeviceId>]>();
  /** It was not running when the list was read before. */
  readonly cameUp = new Listeners<[device: DeviceInfo]>();
  /** Somebody switched it off from here. */
  readonly stopped = new Listeners<[deviceId: DeviceId]>();

  toolchains = $state.raw<Toolchain[]>([]);

  /** The open project's list; `knownDevices` has every device seen since the page loaded. */
  devices = $state.raw<DeviceInfo[]>([]);
  knownDevices = $state.raw<KnownDevices>(new Map());
  devicesLoading = $state(false);
  selectedDeviceId = $state<DeviceId | null>(null);
  /** Only the last run went there: without that device another one will do. */
  #isRunDevice = false;
  /** Just started, and perhaps not yet known to the tools. */
  startingDevices = $state.raw<ReadonlySet<DeviceId>>(new Set());
  /** Told to end. Until it has, which may take as long as a start, there is nothing to be done with it. */
  stoppingDevices = $state.raw<ReadonlySet<DeviceId>>(new Set());
  deviceErrors = $state.raw<ReadonlyMap<DeviceId, string>>(new Map());
  creatingEmulator = $state(false);
  /** The kinds of emulator that can be made here. */
  emulatorProfiles = $state.raw<EmulatorProfile[]>([]);
  #profiles: Promise<void> | null = null;
  /** Whether an emulator that Tarvik starts is shown in this window. */
  emulatorsInside = $state(!readFlag(EMULATORS_OUTSIDE));
  deviceWatch: ReturnType<typeof setInterval> | null = null;
  #readingRunning: Promise<Set<DeviceId> | null> | null = null;

  variants = $state.raw<VariantInfo[]>([]);
  variantsLoading = $state(false);
  selectedVariantId = $state<string | null>(null);
  allVariantUses = $state.raw<Record<string, Uses>>(readVariantUses());
  /** A build script changed since it was last read. */
  gradleStale = $state(false);
  syncing = $state(false);
  /** One was saved while they are read: it may not be in what that brings. */
  #savedWhileSyncing = false;

  readonly selectedDevice = $derived(this.devices.find((device) => device.id === this.selectedDeviceId) ?? null);
  readonly selectedVariant = $derived(variantOf(this.variants, this.selectedVariantId));
  /** What Run and Build make: on a device of another platform than the selected one's, a variant of that platform. */
  readonly builtVariant = $derived.by(() => {
    const fitting = this.variants.filter(({ providerId }) => providerId === this.selectedDevice?.providerId);
    return variantOf(fitting, this.selectedVariantId) ?? this.selectedVariant;
  });
  readonly variantUses = $derived.by(() => this.allVariantUses[this.folder.workspace?.rootPath ?? ''] ?? {});
  readonly hasGradleProject = $derived.by(
    () =>
      this.variants.some((variant) => variant.providerId === 'android') ||
      (this.folder.workspace?.projects.some((project) => project.kind === 'android') ?? false),
  );
  /** Without it there is neither a device nor a build. */
  readonly lacksAndroidSdk = $derived(
    this.hasGradleProject && !this.toolchains.some(({ providerId }) => providerId === 'android'),
  );
  /** Run and Build use the project's own way when there is one, and a task otherwise. */
  readonly canRunProject = $derived(this.variants.some((variant) => variant.runnable) && this.devices.length > 0);
  readonly canBuildProject = $derived(this.variants.length > 0);

  constructor(
    private notice: Notice,
    private folder: Folder,
    private sections: Sections,
    private worktrees: Worktrees,
    private tasks: Tasks,
  ) {
    worktrees.displaced.add(({ from, to, isGone }) => isGone || this.#moveChoices(from, to));
    worktrees.replaced.add((folder) => this.forget(folder));
    folder.moved.add(({ root, sameRepository }) => {
      if (root === null) this.leaveDevices();
      else this.enterDevices(root, sameRepository);
    });
    folder.changed.add(({ paths, bulk }) => this.noteBuildFiles(paths, bulk));
    // A run may have started its device.
    tasks.ended.add((taskId) => isRunSession(taskId) && this.refreshDevices(true));
  }

  // Coming and going

  /** Keeps the lists fresh for as long as the page lives and somebody can see it. */
  start(): void {
    let reading = false;
    const refresh = async () => {
      const isProxyOpen = this.sections.panelVisible && this.sections.bottomView === 'proxy';
      const isLookedAt = isProxyOpen || this.lookedAt.tell().includes(true);
      if (isLookedAt && document.visibilityState === 'visible') void this.refreshRunningDevices();
      if (reading || !this.folder.workspace || document.visibilityState !== 'visible' || outOfSight('devices')) return;
      reading = true;
      await this.refreshDevices(true).catch(() => {});
      reading = false;
    };
    window.addEventListener('focus', () => void refresh());
    setInterval(() => void refresh(), DEVICE_IDLE_MS);
    tarvik.setEmulatorsInside(this.emulatorsInside);
  }

  /**
   * The window arrives at a root: its own choice of device and variant, else those of its last run, or within one
   * repository the choice that was made before. A variant that is not there gives way to one that was chosen in another
   * worktree.
   */
  enterDevices(root: string, sameRepository: boolean): void {
    this.leaveDevices();
    this.isNew = true;
    const choice = (chosen: StoredName, run: StoredName, before: string | null) =>
      readChoices(chosen)[root] ?? readChoices(run)[root] ?? (sameRepository ? before : null);
    this.selectedDeviceId = choice(DEVICE_CHOICE, RUN_DEVICE, this.selectedDeviceId);
    this.selectedVariantId = choice(VARIANT_CHOICE, RUN_VARIANT, this.selectedVariantId);
    this.#isRunDevice = readChoices(DEVICE_CHOICE)[root] === undefined && readChoices(RUN_DEVICE)[root] !== undefined;
    void tarvik.selectDevice(this.selectedDeviceId);
    void tarvik.selectVariant(this.selectedVariantId);
  }

  /** The window leaves its folder, for another one or for the welcome screen. */
  leaveDevices(): void {
    this.stopWatchingDevices();
    this.isNew = false;
    this.devices = [];
    this.startingDevices = new Set();
    this.stoppingDevices = new Set();
    this.deviceErrors = new Map();
    this.variants = [];
    this.gradleStale = false;
  }

  /** Settles when it is known where and what the open project can run. */
  known: Promise<unknown> = Promise.resolve();
  /** That has yet to be learned of the folder to which the window has come. */
  isNew = $state(false);
  #readFor = 0;

  /** The same for whoever is so quick that nobody has asked yet since the window came here. */
  async learnProject(): Promise<void> {
    if (this.isNew && this.#readFor !== this.folder.workspaceSeq) void this.refreshProject();
    await this.known;
  }

  /** Reads toolchains, devices and variants. */
  async refreshProject(): Promise<void> {
    const asked = (this.#readFor = this.folder.workspaceSeq);
    // What one of them cannot read, the others still can.
    this.known = Promise.allSettled([this.refreshToolchains(), this.refreshDevices(), this.refreshVariants()]);
    await this.known;
    if (asked === this.folder.workspaceSeq) this.isNew = false;
  }

  async refreshToolchains(): Promise<void> {
    this.toolchains = await tarvik.getToolchains();
  }

  /** A run has begun in that folder, which the window may have left by now. */
  noteRun(root: string, device: DeviceId, variant: string | null): void {
    writeChoice(RUN_DEVICE, root, device);
    writeChoice(RUN_VARIANT, root, variant);
  }

  /** Keeps a choice, for the open folder where no other is named; null forgets it. */
  remember(key: StoredName, choice: string | null, root = this.folder.workspace?.rootPath): void {
    if (root !== undefined) writeChoice(key, root, choice);
  }

  /** The worktree that stood there has been removed: the next one in its folder begins anew. */
  forget(root: string): void {
    this.#moveChoices(root, null);
  }

  #moveChoices(from: string, to: string | null): void {
    moveChoices(from, to);
    this.allVariantUses = withMovedRoots(this.allVariantUses, from, to);
    writeVariantUses(this.allVariantUses);
  }

  // Devices

  async refreshDevices(quiet = false): Promise<void> {
    const asked = this.folder.workspaceSeq;
    if (!quiet) this.devicesLoading = true;
    try {
      const devices = await tarvik.getDevices();
      if (asked !== this.folder.workspaceSeq) return;
      this.devices = devices;
      this.#learn(mergeKnown(this.knownDevices, devices));
      const first = defaultDevice(devices);
      // A guess, not a choice: the next checkout, and the next day, may have a better one.
      const isGone = this.#isRunDevice && !this.selectedDevice;
      if ((this.selectedDeviceId === null || isGone) && first) this.#useDevice(first.id);
      if (first) this.#isRunDevice = false;
    } finally {
      if (!quiet) this.devicesLoading = false;
    }
  }

  /** What one picks by hand is for the worktree to which one has just sent the window, not for the one that it leaves. */
  get #pickedFor(): string | undefined {
    const { target, workspace } = this.folder;
    const isBeside = target !== null && this.worktrees.rows.some(({ path }) => path === target.row);
    return isBeside ? target.root : workspace?.rootPath;
  }

  pickDevice(deviceId: DeviceId): void {
    this.selectDevice(deviceId, this.#pickedFor);
  }

  pickVariant(variantId: string): void {
    this.noteVariantUse(variantId);
    this.selectVariant(variantId, this.#pickedFor);
  }

  selectDevice(deviceId: DeviceId | null, root?: string): void {
    this.#useDevice(deviceId);
    this.remember(DEVICE_CHOICE, deviceId, root);
  }

  #useDevice(deviceId: DeviceId | null): void {
    this.selectedDeviceId = deviceId;
    this.#isRunDevice = false;
    this.chosen.tell();
    void tarvik.selectDevice(deviceId);
  }

  /** As the lists show it: what was just started boots, although its tools still call it offline. */
  deviceState(device: DeviceInfo): DeviceInfo['state'] {
    return device.state === 'offline' && this.startingDevices.has(device.id) ? 'booting' : device.state;
  }

  async startDevice(deviceId: DeviceId, cold = false): Promise<void> {
    this.selectDevice(deviceId);
    this.clearDeviceError(deviceId);
    this.noteStarting(deviceId);
    const started = await answered(() => tarvik.startDevice(deviceId, cold));
    if (started.ok) return this.watchDevices();
    this.forgetStarting(deviceId);
    this.#keepError(deviceId, started.error || 'The device could not be started.');
  }

  async stopDevice(deviceId: DeviceId): Promise<void> {
    if (this.stoppingDevices.has(deviceId)) return;
    this.stoppingDevices = new Set(this.stoppingDevices).add(deviceId);
    this.clearDeviceError(deviceId);
    const stopped = await answered(() => tarvik.stopDevice(deviceId));
    this.forgetStarting(deviceId);
    if (stopped.ok) {
      this.stopped.tell(deviceId);
      this.watchDevices();
    } else {
      this.#forgetStopping((id) => id === deviceId);
      this.#keepError(deviceId, stopped.error || 'The device could not be stopped.');
    }
  }

  /** Asked until there are some: the tool that knows them may be installed while Tarvik runs. */
  loadEmulatorProfiles(): Promise<void> {
    return (this.#profiles ??= tarvik
      .emulatorProfiles()
      .catch(() => [])
      .then((profiles) => {
        this.emulatorProfiles = profiles;
        if (profiles.length === 0) this.#profiles = null;
      }));
  }

  async createEmulator(profile: string, label: string): Promise<void> {
    if (this.creatingEmulator) return;
    this.creatingEmulator = true;
    this.tasks.showRunConsole();
    try {
      const made = await tarvik.createEmulator(profile);
      if (!made.ok) return this.notice.refuse(made.error || 'The emulator could not be made.');
      this.notice.flash(`Made a ${label.toLowerCase()} emulator`);
      await this.refreshDevices();
      // It was made to run on, also where the phone chosen before is away.
      const first = defaultDevice(this.devices);
      if (!this.selectedDevice && first) this.selectDevice(first.id);
    } finally {
      this.creatingEmulator = false;
    }
  }

  setEmulatorsInside(on: boolean): void {
    this.emulatorsInside = on;
    writeFlag(EMULATORS_OUTSIDE, !on);
    tarvik.setEmulatorsInside(on);
  }

  /** What runs now on any platform, for somebody who looks for a device; null when it cannot be read. */
  refreshRunningDevices(): Promise<Set<DeviceId> | null> {
    return (this.#readingRunning ??= this.#readRunning().finally(() => (this.#readingRunning = null)));
  }

  async #readRunning(): Promise<Set<DeviceId> | null> {
    try {
      const running = await tarvik.getRunningDevices();
      this.devices = listedWithRunning(this.devices, running);
      this.#learn(mergeRunning(this.knownDevices, running));
      const ids = new Set(running.map((device) => device.id));
      this.running.tell(ids);
      return ids;
    } catch {
      return null;
    }
  }

  /** Whichever reading is the first to find a device up says so. */
  #learn(known: KnownDevices): void {
    const before = this.knownDevices;
    this.knownDevices = known;
    for (const device of known.values()) {
      if (device.state === 'online' && before.get(device.id)?.state !== 'online') this.cameUp.tell(device);
    }
  }

  /** Asks often while something starts or stops, and no longer. */
  watchDevices(): void {
    if (this.deviceWatch !== null) return;
    let ticks = 0;
    this.deviceWatch = setInterval(async () => {
      ticks += 1;
      await this.refreshDevices().catch(() => {});
      for (const device of this.devices) if (device.state === 'online') this.forgetStarting(device.id);
      this.#forgetStopping((id) => !this.devices.some((device) => device.id === id && !device.startable));
      const changing = this.startingDevices.size + this.stoppingDevices.size;
      const pending = changing > 0 || this.devices.some((device) => device.state === 'booting');
      if (pending && ticks < DEVICE_WATCH_TICKS) return;
      this.startingDevices = new Set();
      this.stoppingDevices = new Set();
      this.stopWatchingDevices();
    }, DEVICE_WATCH_MS);
  }

  stopWatchingDevices(): void {
    if (this.deviceWatch !== null) clearInterval(this.deviceWatch);
    this.deviceWatch = null;
  }

  clearDeviceError(deviceId: DeviceId): void {
    if (this.deviceErrors.has(deviceId)) {
      this.deviceErrors = new Map([...this.deviceErrors].filter(([id]) => id !== deviceId));
    }
  }

  /** It is on its way: until its tools know, the lists show it booting. */
  noteStarting(deviceId: DeviceId): void {
    this.startingDevices = new Set(this.startingDevices).add(deviceId);
  }

  forgetStarting(deviceId: DeviceId): void {
    if (this.startingDevices.has(deviceId)) {
      this.startingDevices = new Set([...this.startingDevices].filter((id) => id !== deviceId));
    }
  }

  #forgetStopping(isOver: (deviceId: DeviceId) => boolean): void {
    this.stoppingDevices = new Set([...this.stoppingDevices].filter((id) => !isOver(id)));
  }

  /** The menu has closed by now: the status bar says it at once, and the device's row until the next try. */
  #keepError(deviceId: DeviceId, error: string): void {
    this.deviceErrors = new Map(this.deviceErrors).set(deviceId, error);
    this.notice.refuse(error);
  }

  // Variants and the build files they come from

  /**
   * And then the tasks, which build what the variant is called.
   * @param again also where nothing is known to have changed: somebody has built elsewhere
   */
  async refreshVariants(again = false): Promise<void> {
    const asked = this.folder.workspaceSeq;
    this.variantsLoading = true;
    try {
      const variants = await tarvik.getVariants(again);
      if (asked !== this.folder.workspaceSeq) return;
      this.variants = variants;
      const chosen = variants.find((variant) => variant.id === this.selectedVariantId);
      // Only whoever chooses it in spite of what Gradle has said means it; a run that failed with it does not.
      const isMeant = chosen && (!chosen.ambiguous || this.#hasChosen(chosen.id));
      const instead = isMeant || !this.isNew ? undefined : this.#chosenElsewhere(variants);
      if (instead !== undefined) this.#useVariant(instead);
      else if (this.selectedVariantId !== null && !isMeant) this.selectVariant(null);
    } finally {
      this.variantsLoading = false;
      await this.tasks.refreshTasks();
    }
  }

  #hasChosen(variantId: string): boolean {
    return readChoices(VARIANT_CHOICE)[this.folder.workspace?.rootPath ?? ''] === variantId;
  }

  /** The newest choice in the repository that can be built here. */
  #chosenElsewhere(variants: readonly VariantInfo[]): string | undefined {
    const isHere = (id: string) => variants.some((variant) => variant.id === id && !variant.ambiguous);
    return chosenInRepository(this.folder.workspace?.repository ?? '').findLast(isHere);
  }

  selectVariant(variantId: string | null, root?: string): void {
    this.remember(VARIANT_CHOICE, variantId, root);
    const repository = this.folder.workspace?.repository;
    if (repository !== undefined && variantId !== null) noteInRepository(repository, variantId);
    this.#useVariant(variantId);
  }

  #useVariant(variantId: string | null): void {
    this.selectedVariantId = variantId;
    this.chosen.tell();
    // The tasks name the variant's own.
    void tarvik.selectVariant(variantId).then(() => this.tasks.refreshTasks());
  }

  /** A pick by hand, which decides the menu's order. */
  noteVariantUse(variantId: string): void {
    const root = this.folder.workspace?.rootPath;
    if (root === undefined) return;
    this.allVariantUses = { ...this.allVariantUses, [root]: countUse(this.variantUses, variantId) };
    writeVariantUses(this.allVariantUses);
  }

  noteBuildFiles(paths: readonly string[], bulk: boolean): void {
    if (bulk && this.variants.length === 0) void this.#lookForProject();
    if (!(bulk ? this.hasGradleProject : paths.some((path) => GRADLE_BUILD_FILE.test(path)))) return;
    this.gradleStale = this.#savedWhileSyncing = true;
  }

  /** Somebody may have checked out a whole project, or made one. */
  async #lookForProject(): Promise<void> {
    await this.refreshVariants();
    if (this.variants.length > 0) await this.refreshProject();
  }

  /** Reads the build files again; answers whether they could be read. */
  async syncGradle(): Promise<boolean> {
    if (this.syncing) return false;
    this.syncing = true;
    const asked = this.folder.workspaceSeq;
    this.#savedWhileSyncing = false;
    this.tasks.endedWhileSyncing.clear();
    try {
      const synced = await tarvik.syncWorkspace();
      if (asked !== this.folder.workspaceSeq) return false;
      if (!synced.ok) {
        this.notice.refuse(synced.error);
        return false;
      }
      // The first app of a folder brings its devices.
      await Promise.all([this.refreshVariants(), this.refreshToolchains(), this.refreshDevices(true)]);
      if (asked !== this.folder.workspaceSeq) return false;
      // Until here Run would have started on what was read before.
      this.gradleStale = this.#savedWhileSyncing;
      const count = counted(synced.variants, 'variant');
      if (synced.dependencies.length > 0) {
        this.tasks.showRunConsole();
        this.tasks.noteStart(...synced.dependencies.filter((id) => !this.tasks.endedWhileSyncing.has(id)));
      }
      this.notice.flash(`Synced: ${count}${synced.dependencies.length > 0 ? '. Resolving dependencies.' : ''}`);
      return true;
    } finally {
      this.syncing = false;
    }
  }
}
