/** Run and Build: the project's own way where it has one, a task of its tools otherwise. */
import { isRunSession } from '../../shared/consoles.ts';
import type { DeviceInfo } from '../../shared/devices.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { GitReport, OfferedAction, Reports } from '../git/reports.svelte.ts';
import type { Screens } from '../screens/screens.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import type { AppLog } from './app-log.svelte.ts';
import type { Tasks } from './tasks.svelte.ts';

/** More choices than these fill the corner. */
const MOST_OFFERED = 4;
const ALREADY_RUNNING = 'A run is already in progress.';

export class Runs {
  /** An agent's request is on its way: a second one must not move it to another device. */
  #agentAsks = false;
  #lastMode: 'run' | 'build' = 'run';
  /** What the corner offers about a run, while that is so. */
  #offered: { report: GitReport | null; running: string | undefined } | null = null;

  /** Where the app was last sent, and when. */
  lastRun = $state.raw<{ deviceId: string; at: number } | null>(null);

  readonly primaryTask = $derived.by(
    () =>
      this.tasks.tasks.find((task) => task.group === 'run') ??
      this.tasks.tasks.find((task) => task.group === 'build') ??
      // Nobody means a deployment, or an empty build folder, by Run.
      this.tasks.tasks.find((task) => task.group !== 'other' && task.group !== 'clean') ??
      null,
  );
  readonly buildTask = $derived.by(() => this.tasks.tasks.find((task) => task.group === 'build') ?? this.primaryTask);
  /** There is an app, and without a device nothing but Gradle itself, which would fail after minutes for want of one. */
  readonly #lacksDevice = $derived.by(
    () =>
      this.devices.devices.length === 0 &&
      this.devices.variants.some((variant) => variant.runnable) &&
      this.primaryTask?.providerId === 'android',
  );
  /** Run means the app on a device, also while a run goes on whose device was unplugged. */
  readonly deploys = $derived.by(
    () => this.devices.canRunProject || this.#lacksDevice || this.tasks.isTaskRunning(this.tasks.runSessionId),
  );

  constructor(
    private notice: Notice,
    private folder: Folder,
    private reports: Reports,
    private tasks: Tasks,
    private devices: Devices,
    private screens: Screens,
    private appLog: AppLog,
  ) {
    // Whether it came up or not: from here on its own state tells.
    tasks.ended.add((taskId, { code, cancelled }) => {
      if (taskId === this.#offered?.running) this.#takeBackOffer();
      if (isRunSession(taskId) && this.lastRun) devices.forgetStarting(this.lastRun.deviceId);
      void this.#learnVariants(taskId, Boolean(code) && !cancelled);
    });
  }

  /** Gradle refuses what may mean several variants, and only then they are known: whoever chooses one goes on with it. */
  async #learnVariants(taskId: string, failed: boolean): Promise<void> {
    const { devices, tasks } = this;
    const task = tasks.tasks.find(({ id }) => id === taskId);
    const refused = devices.selectedVariant;
    const isGradle = taskId === tasks.runSessionId || task?.providerId === 'android';
    if (!isGradle || refused?.providerId !== 'android') return;
    const { here } = this.folder;
    await devices.refreshVariants();
    if (!failed || !this.folder.isHere(here) || devices.variants.some(({ id }) => id === refused.id)) return;
    const meant = devices.variants.filter(
      ({ module, buildType }) => module === refused.module && buildType === refused.buildType,
    );
    const mode = this.#lastMode;
    const offered = meant.slice(0, MOST_OFFERED).map(({ id, name }) => ({
      label: `${task?.name ?? (mode === 'build' ? 'Build' : 'Run')} ${name}`,
      danger: false,
      run: async () => {
        devices.noteVariantUse(id);
        devices.selectVariant(id);
        await (task ? tasks.runTask(taskId) : this.runProject(mode));
      },
    }));
    const others = meant.length > offered.length ? ' All are in the toolbar’s menu.' : '';
    if (offered.length > 0) this.#offer(`Which one instead of ${refused.name}?${others}`, offered);
  }

  /** @param running until that has ended; another run takes any offer away */
  #offer(text: string, offered: OfferedAction[], running?: string): void {
    this.reports.show(text, true, '', offered);
    this.#offered = { report: this.reports.current, running };
  }

  #takeBackOffer(): void {
    if (this.#offered?.report && this.#offered.report === this.reports.current) this.reports.clear();
    this.#offered = null;
  }

  async runPrimaryTask(): Promise<void> {
    if (!(await this.#isKnown(() => this.#lookForDevice()))) return;
    if (this.#lacksDevice) {
      const noDevice = 'There is no device to run on. Connect a phone, or start an emulator.';
      this.notice.refuse(this.devices.lacksAndroidSdk ? 'The Android SDK is not installed.' : noDevice);
      // There is the way to one.
      if (!this.screens.column.open) void this.screens.toggle();
    } else if (this.deploys) await this.runProject();
    else if (this.primaryTask) await this.tasks.runTask(this.primaryTask.id);
    else this.notice.refuse('No runnable task in this workspace.');
  }

  async runBuildTask(): Promise<void> {
    if (!(await this.#isKnown())) return;
    if (this.devices.canBuildProject) await this.runProject('build');
    else if (this.buildTask) await this.tasks.runTask(this.buildTask.id);
    else this.notice.refuse('No build task in this workspace.');
  }

  /**
   * Whoever is quick still means the app, and the folder to which they have just sent the window: before its devices are
   * listed a project seems to have only tasks. False: nothing is to run, and the window has said why.
   */
  async #isKnown(look?: () => Promise<unknown>): Promise<boolean> {
    const { target, workspace } = this.folder;
    const arrived = await this.folder.arrives();
    const asked = this.folder.workspaceSeq;
    const isThere = () => arrived && asked === this.folder.workspaceSeq;
    if (arrived) await this.devices.learnProject().then(look);
    const isReady = isThere() && (!this.devices.gradleStale || (await this.devices.syncGradle()));
    if (isThere()) return isReady;
    const place = target?.name ?? workspace?.name ?? 'that folder';
    this.notice.refuse(`Nothing was started: the window is not in ${place}.`);
    return false;
  }

  /** With a phone that was plugged in a moment ago Run means the app again, not a task. */
  async #lookForDevice(): Promise<void> {
    await this.devices.known;
    const onlyLacksDevice = !this.devices.canRunProject && this.devices.variants.some((variant) => variant.runnable);
    if (onlyLacksDevice)
      await Promise.allSettled([this.devices.refreshDevices(true), this.devices.refreshToolchains()]);
  }

  async runProject(mode: 'run' | 'build' = 'run'): Promise<Outcome> {
    const session = this.tasks.runSessionId;
    if (this.tasks.isWanted(session)) return this.#refuseBusy(ALREADY_RUNNING, session, mode);
    return this.#start(mode);
  }

  async #start(mode: 'run' | 'build'): Promise<Outcome> {
    const session = this.tasks.runSessionId;
    this.#takeBackOffer();
    this.#lastMode = mode;
    this.tasks.showRunConsole();
    this.tasks.noteStart(session);

    const { here, workspace } = this.folder;
    const { selectedDevice, selectedVariant } = this.devices;
    const started = await this.tasks.starting(() => here.runProject(mode));
    if (!started.ok) {
      this.tasks.noteRefused(session);
      const error = started.error || (mode === 'build' ? 'The build could not start.' : 'The run could not start.');
      this.tasks.appendOutput(session, `${error}\n`);
      const elsewhere = this.tasks.runningTaskIds.find((id) => isRunSession(id) && id !== session);
      const isBusy = elsewhere !== undefined && /already in progress/.test(error);
      return isBusy ? this.#refuseBusy(error, elsewhere, mode) : this.#refuse(error);
    }
    if (mode === 'run' && selectedDevice) {
      if (workspace) this.devices.noteRun(workspace.rootPath, selectedDevice.id, selectedVariant?.id ?? null);
      this.#followRunDevice(selectedDevice);
    }
    return { ok: true };
  }

  /** The same as Run, on the device and with the variant that an agent names; the answer is worded for it. */
  async runForAgent(folder: string, deviceId: string, variantId: string | null): Promise<Outcome> {
    if (this.#agentAsks) return { ok: false, error: ALREADY_RUNNING };
    this.#agentAsks = true;
    try {
      return await this.#runAsAsked(folder, deviceId, variantId);
    } finally {
      this.#agentAsks = false;
    }
  }

  async #runAsAsked(folder: string, deviceId: string, variantId: string | null): Promise<Outcome> {
    const { devices } = this;
    const refuse = (error: string) => ({ ok: false, error }) as const;
    // The agent, its device and its variant belong to that folder: never is another one's app built in its place.
    const isThere = () => this.folder.workspace?.rootPath === folder;
    const moved = refuse('The window has moved on to another folder.');
    if (!this.folder.workspace) return refuse('Tarvik has no folder open.');
    if (!isThere()) return moved;
    await this.#lookForDevice();
    // The window has only just come here: the agent knows the project before it.
    if (devices.variants.length === 0) await devices.refreshProject();
    if (!isThere()) return moved;
    if (deviceId !== devices.selectedDeviceId) devices.selectDevice(deviceId);
    if (devices.gradleStale) {
      const isRead = await devices.syncGradle();
      if (!isThere()) return moved;
      if (!isRead) return refuse('The Gradle build could not be read. See the Run console in Tarvik.');
    }
    // A sync drops a choice that it no longer finds.
    if (variantId !== null && variantId !== devices.selectedVariantId) {
      if (!devices.variants.some((variant) => variant.id === variantId)) {
        return refuse('That variant is no longer in the project. Call list_variants again.');
      }
      devices.selectVariant(variantId);
    }
    if (!devices.canRunProject) return refuse('Tarvik found no app to run in this folder.');
    // An agent that has just stopped a run knows of its end before the page does.
    return this.#start('run');
  }

  /** Stops the newest task of this checkout, and with nothing running the followed log; never what runs elsewhere. */
  async stopRunningTask(): Promise<void> {
    const { stoppable } = this.tasks;
    const running = stoppable[0];
    if (running !== undefined) {
      if (stoppable.length > 1) this.notice.flash(`Stopping ${this.tasks.nameOf(running)}`);
      await this.tasks.cancelTask(running);
    } else if (this.appLog.app !== null) this.appLog.pause();
  }

  #refuse(error: string): Outcome {
    this.notice.refuse(error);
    return { ok: false, error };
  }

  /** Whoever tries a mended app again, or one worktree after the other, need not go and look for Stop. */
  #refuseBusy(error: string, running: string, mode: 'run' | 'build'): Outcome {
    if (this.#agentAsks) return this.#refuse(error);
    const { here } = this.folder;
    const instead = async () => {
      await this.tasks.cancelTask(running);
      if (this.folder.isHere(here)) await this.runProject(mode);
    };
    const label = `Stop It and ${mode === 'build' ? 'Build' : 'Run'}`;
    this.#offer(error, [{ label, danger: false, run: instead }], running);
    return { ok: false, error };
  }

  /** The run starts its device when it must; the lists show it on its way. */
  #followRunDevice(device: DeviceInfo): void {
    this.lastRun = { deviceId: device.id, at: Date.now() };
    if (!device.physical) {
      if (device.state !== 'online') this.devices.noteStarting(device.id);
      else if (this.devices.emulatorsInside) this.screens.reveal(device.id);
    }
    this.devices.watchDevices();
  }
}
