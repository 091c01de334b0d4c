import { rm, stat } from 'node:fs/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { SimulatorTarget } from '../devices/device-targets.ts';
import type { CaptureFolder } from './capture-folder.ts';
import { firstLine, Recorder, type Recording } from './recorder.ts';

/** It mostly says when it has begun; one that says nothing is believed after this long (ms). */
const ACCEPTED_MS = 6_000;
/** What simctl says in any case. */
const CHATTER = /^(?:note:|recording (?:started|completed))/i;

/** A video of a simulator, which its tool writes where it belongs. */
export class SimulatorRecording implements Recording {
  #recorder: Recorder | null = null;
  #path = '';
  #end!: () => void;
  readonly done = new Promise<void>((resolve) => (this.#end = resolve));

  constructor(
    private target: SimulatorTarget,
    private folder: CaptureFolder,
    private xcrun: string,
  ) {}

  async start(): Promise<Outcome> {
    const { udid, name } = this.target;
    try {
      this.#path = await this.folder.reserve('Recording');
    } catch (error) {
      this.#end();
      return { ok: false, error: (error as Error).message };
    }
    const args = ['simctl', 'io', udid, 'recordVideo', '--codec=h264', '--force', this.#path];
    const recorder = (this.#recorder = new Recorder(this.xcrun, args));
    void recorder.ended.then(this.#end);
    const started = await recorder.accepted(
      ACCEPTED_MS,
      () => this.#complaint() ?? `${name} could not record its screen.`,
      /recording started/i,
    );
    if (!started.ok) await rm(this.#path, { force: true });
    return started;
  }

  async finish(requested: boolean): Promise<Outcome<{ path: string }>> {
    if (requested) this.#recorder?.interrupt();
    await this.#recorder?.finished();
    if ((await stat(this.#path).catch(() => null))?.size) return { ok: true, path: this.#path };
    await rm(this.#path, { force: true });
    return {
      ok: false,
      error: this.#complaint() ?? `The recording of ${this.target.name} could not be saved.`,
    };
  }

  #complaint(): string | undefined {
    const lines = (this.#recorder?.said ?? '').split('\n').filter((line) => !CHATTER.test(line.trim()));
    return firstLine(lines.join('\n'));
  }
}
