/** Run and Build: the project's own way where it has one, a task of its tools otherwise. */
import type { Outcome } from '../../shared/outcome.ts';
import { clearConsole } from '../consoles/consoles.ts';
import { DeviceState } from './devices.svelte.ts';

export class RunState extends DeviceState {
  /** Where the app was last sent, and when. */
  lastRun = $state.raw<{ deviceId: string; at: number } | null>(null);

  readonly primaryTask = $derived(
    this.tasks.find((task) => task.group === 'run') ??
      this.tasks.find((task) => task.group === 'build') ??
      this.tasks[0] ??
      null,
  );
  readonly buildTask = $derived(this.tasks.find((task) => task.group === 'build') ?? this.primaryTask);

  async runPrimaryTask(): Promise<void> {
    if (this.gradleStale && !(await this.syncGradle())) return;
    if (this.canRunProject) await this.runProject();
    else if (this.primaryTask) await this.runTask(this.primaryTask.id);
    else this.flash('No runnable task in this workspace.');
  }

  async runBuildTask(): Promise<void> {
    if (this.gradleStale && !(await this.syncGradle())) return;
    if (this.canBuildProject) await this.runProject('build');
    else if (this.buildTask) await this.runTask(this.buildTask.id);
    else this.flash('No build task in this workspace.');
  }

  async runProject(mode: 'run' | 'build' = 'run'): Promise<Outcome> {
    const session = this.runSessionId;
    if (this.isTaskRunning(session)) return this.#refuse('A run is already in progress.');
    this.showRunConsole();
    clearConsole(session);
    this.consoleChars = { ...this.consoleChars, [session]: 0 };
    this.runningTaskIds = [...this.runningTaskIds, session];

    const started = await tarvik.runProject(mode);
    if (!started.ok) {
      this.runningTaskIds = this.runningTaskIds.filter((id) => id !== session);
      const error = started.error || (mode === 'build' ? 'The build could not start.' : 'The run could not start.');
      this.appendOutput(session, `${error}\n`);
      return this.#refuse(error);
    }
    if (mode === 'run') this.#followRunDevice();
    return { ok: true };
  }

  #refuse(error: string): Outcome {
    this.flash(error);
    return { ok: false, error };
  }

  /** The run starts its device when it must; the lists show it on its way. */
  #followRunDevice(): void {
    const device = this.selectedDevice;
    if (device) this.lastRun = { deviceId: device.id, at: Date.now() };
    if (device && this.emulatorsInside && !device.physical && device.state !== 'online') {
      this.startingDevices = new Set(this.startingDevices).add(device.id);
    }
    this.watchDevices();
  }
}
