/** The log of the app that is chosen in the toolbar, followed while nothing runs, also when it was opened by hand. */
import { untrack } from 'svelte';
import { isRunSession } from '../../shared/consoles.ts';
import type { Devices } from '../devices/devices.svelte.ts';
import type { Git } from '../git/git.svelte.ts';
import type { Folder } from '../state/folder.svelte.ts';
import { followedApp, rememberFollowed, resumeStep } from './followed-apps.ts';
import type { Tasks } from './tasks.svelte.ts';

export class AppLog {
  constructor(
    private folder: Folder,
    private git: Git,
    private tasks: Tasks,
    private devices: Devices,
  ) {
    folder.moved.add(() => {
      this.detach();
      this.paused = false;
    });
    devices.chosen.add(() => (this.paused = false));
    tasks.followers.add(() => this.app !== null || this.wanted !== null || tasks.runningHere.some(isRunSession));
  }

  start(): void {
    $effect.root(() => {
      $effect(() => this.#resume());
    });
  }

  /** The app whose log is followed while nothing runs. */
  app = $state.raw<string | null>(null);
  /** Stopped by hand: it does not begin again by itself. */
  paused = $state(false);
  /** Counts the wishes: an answer to an older one is dropped. */
  #wishes = 0;

  /** The app that could be followed: a device and a variant. */
  readonly #target = $derived.by(() => {
    const { selectedDevice: device, builtVariant: variant } = this.devices;
    const isThere = device?.providerId === 'android' && device.state === 'online';
    return isThere && variant?.providerId === 'android' && variant.runnable ? `${device.id}\n${variant.id}` : null;
  });
  /** The same while it is wanted. */
  readonly wanted = $derived.by(() =>
    this.paused || this.tasks.isTaskRunning(this.tasks.runSessionId) ? null : this.#target,
  );

  async attach(): Promise<void> {
    const { wanted } = this;
    const wish = (this.#wishes += 1);
    const answer = await this.folder.here.attachAppLog().catch(() => null);
    if (wish !== this.#wishes) return;
    this.app = answer?.ok ? answer.app : null;
    if (answer?.ok && wanted !== null) this.#remember(wanted);
  }

  /**
   * Also ends what has been asked for and is not yet answered.
   * @param dropped what the app says until it is followed again is not wanted
   */
  detach(dropped = false): void {
    this.#wishes += 1;
    tarvik.detachAppLog(dropped);
    this.app = null;
  }

  /** Stopped by hand: it begins again with another device, variant or folder. */
  pause(): void {
    this.detach(true);
    this.paused = true;
    this.#remember(null);
  }

  /** Gives the folder the log back that it was following before the page was loaded, whether or not a view shows it. */
  #resume(): void {
    const { here } = this.git;
    if (here.root === null) return;
    const running = this.tasks.runningHere.some(isRunSession);
    // A run follows its app too.
    if (running && this.#target !== null) this.#remember(this.#target);
    if (here.hasLogBack) return;
    // A page that comes into a run shows what it says, as the run itself did.
    if (running) untrack(() => this.tasks.showRunConsole());
    const step = resumeStep({
      running,
      attached: this.app !== null,
      remembered: followedApp(here.root),
      app: this.wanted,
    });
    if (step === 'wait') return;
    here.hasLogBack = true;
    if (step === 'attach') void this.attach();
  }

  #remember(app: string | null): void {
    const { root } = this.git.here;
    if (root !== null && followedApp(root) !== app) rememberFollowed(root, app);
  }
}
