import { randomUUID } from 'node:crypto';
import type { Page } from '../../desktop/channels.ts';
import { Host } from '../../desktop/host.ts';
import { MIRROR_LINE } from '../../shared/channels/devices.ts';

/**
 * The screens of Android emulators: their host sends them straight to the page. A stream lasts as long as its line, which
 * the page closes, or its end, or that of the host.
 */
export class EmulatorStreams {
  #host: Host | null = null;

  constructor(private script: string) {}

  /** @param pid the emulator's: where it is now, another one may be a moment later */
  start(pid: number, page: Page): string {
    const mirrorId = randomUUID();
    const host = (this.#host ??= this.#start());
    const pictures = page.streamFrom(host, MIRROR_LINE, { mirrorId });
    page.introduce(host, MIRROR_LINE, { mirrorId, pid, pictures });
    return mirrorId;
  }

  #start(): Host {
    const host: Host = new Host(this.script, {
      exit: () => {
        if (this.#host === host) this.#host = null;
      },
    });
    return host;
  }
}
