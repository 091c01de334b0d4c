/** Where the project can run: toolchains, devices with their screens, and build variants. */
import { TaskState } from './tasks.svelte.ts';

export class DeviceState extends TaskState {
  /** The device column, at the right of the panes. */
  readonly deviceSectionShown = false;

  setDeviceWidth(width: number): void {
    this.deviceWidth = Math.max(220, Math.round(width));
  }

  /** The next screen shown fits the column again. */
  resetDeviceWidth(): void {
    this.deviceWidth = null;
    this.persistLayout();
  }

  /**
   * The window arrives at a root: its own choice of device and variant, or within one repository the choice
   * that was made before.
   */
  enterDevices(root: string, sameRepository: boolean): void {}

  /** The window leaves for the welcome screen. */
  leaveDevices(): void {}

  /** Reads toolchains, devices and variants, and then the tasks, which depend on the variant. */
  async refreshProject(): Promise<void> {
    await this.refreshTasks();
  }
}
