/** Run and Build: the project's own way where it has one, a task of its tools otherwise. */
import type { Outcome } from '../../shared/outcome.ts';
import { clearConsole } from '../consoles/consoles.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import type { Tasks } from './tasks.svelte.ts';

export class Runs {
  constructor(
    private notice: Notice,
    private tasks: Tasks,
    private devices: Devices,
  ) {}

  /** Where the app was last sent, and when. */
  lastRun = $state.raw<{ deviceId: string; at: number } | null>(null);

  readonly primaryTask = $derived.by(
    () =>
      this.tasks.tasks.find((task) => task.group === 'run') ??
      this.tasks.tasks.find((task) => task.group === 'build') ??
      this.tasks.tasks[0] ??
      null,
  );
  readonly buildTask = $derived.by(() => this.tasks.tasks.find((task) => task.group === 'build') ?? this.primaryTask);

  async runPrimaryTask(): Promise<void> {
    if (this.devices.gradleStale && !(await this.devices.syncGradle())) return;
    if (this.devices.canRunProject) await this.runProject();
    else if (this.primaryTask) await this.tasks.runTask(this.primaryTask.id);
    else this.notice.flash('No runnable task in this workspace.');
  }

  async runBuildTask(): Promise<void> {
    if (this.devices.gradleStale && !(await this.devices.syncGradle())) return;
    if (this.devices.canBuildProject) await this.runProject('build');
    else if (this.buildTask) await this.tasks.runTask(this.buildTask.id);
    else this.notice.flash('No build task in this workspace.');
  }

  async runProject(mode: 'run' | 'build' = 'run'): Promise<Outcome> {
    const session = this.tasks.runSessionId;
    if (this.tasks.isTaskRunning(session)) return this.#refuse('A run is already in progress.');
    this.tasks.showRunConsole();
    clearConsole(session);
    this.tasks.consoleChars = { ...this.tasks.consoleChars, [session]: 0 };
    this.tasks.runningTaskIds = [...this.tasks.runningTaskIds, session];

    const started = await tarvik.runProject(mode);
    if (!started.ok) {
      this.tasks.runningTaskIds = this.tasks.runningTaskIds.filter((id) => id !== session);
      const error = started.error || (mode === 'build' ? 'The build could not start.' : 'The run could not start.');
      this.tasks.appendOutput(session, `${error}\n`);
      return this.#refuse(error);
    }
    if (mode === 'run') this.#followRunDevice();
    return { ok: true };
  }

  #refuse(error: string): Outcome {
    this.notice.flash(error);
    return { ok: false, error };
  }

  /** The run starts its device when it must; the lists show it on its way. */
  #followRunDevice(): void {
    const device = this.devices.selectedDevice;
    if (device) this.lastRun = { deviceId: device.id, at: Date.now() };
    if (device && this.devices.emulatorsInside && !device.physical && device.state !== 'online') {
      this.devices.startingDevices = new Set(this.devices.startingDevices).add(device.id);
    }
    this.devices.watchDevices();
  }
}
