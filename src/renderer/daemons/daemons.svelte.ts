/** What builds left behind on this machine, and what may be done about it. */
import type { DaemonState } from '../../shared/runs.ts';
import { counted } from '../../shared/words.ts';
import type { Notice } from '../frame/notice.svelte.ts';
import { readText, writeText } from '../state/storage.ts';

const STOP_ON_QUIT_KEY = 'tarvik.daemons.stopOnQuit';
const MB = 1024 * 1024;

export class Daemons {
  buildJvms = $state.raw<DaemonState>({
    jvms: [],
    memoryBytes: 0,
    stopOnQuit: readText(STOP_ON_QUIT_KEY) !== 'off',
    surveying: false,
  });
  /** What may be stopped from here: others wait for somebody else's builds. */
  readonly ownBuildJvms = $derived(this.buildJvms.jvms.filter((jvm) => jvm.own && jvm.stoppable));
  readonly ownMemory = $derived(this.ownBuildJvms.reduce((sum, jvm) => sum + jvm.memoryBytes, 0));

  constructor(private notice: Notice) {}

  start(): void {
    tarvik.daemons.onState((state) => (this.buildJvms = state));
    tarvik.daemons.setStopOnQuit(this.buildJvms.stopOnQuit);
    void this.#take(tarvik.daemons.state);
  }

  async #take(ask: () => Promise<DaemonState>): Promise<void> {
    try {
      this.buildJvms = await ask();
    } catch {
      // What was known stays on screen.
    }
  }

  watchBuildJvms(on: boolean): void {
    tarvik.daemons.watch(on);
    if (on) void this.#take(tarvik.daemons.refresh);
  }

  async stopBuildJvm(pid: number): Promise<void> {
    const stopped = await tarvik.daemons.stop([pid]);
    this.notice.flash(stopped > 0 ? 'Stopped' : 'It had already gone');
  }

  async stopOwnBuildJvms(): Promise<void> {
    const freed = this.ownMemory;
    const stopped = await tarvik.daemons.stopOwn();
    const count = counted(stopped, 'process', 'processes');
    this.notice.flash(stopped > 0 ? `Stopped ${count}, ${Math.round(freed / MB)} MB` : 'Nothing to stop');
  }

  setStopDaemonsOnQuit(on: boolean): void {
    tarvik.daemons.setStopOnQuit(on);
    writeText(STOP_ON_QUIT_KEY, on ? 'on' : 'off');
  }
}
