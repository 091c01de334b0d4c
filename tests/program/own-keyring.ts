import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Message, sessionBus } from '@jellybrick/dbus-next';
import { expect, onTestFinished } from 'vitest';
import { startBus } from '../../src/desktop/fake-tray.ts';

/** The desktop's own keyring on a bus of the test's. Programs find it by `env`. */
export class OwnKeyring {
  readonly #home = mkdtempSync(join(tmpdir(), 'tarvik-keyring-'));
  readonly #seen: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    HOME: this.#home,
    XDG_RUNTIME_DIR: join(this.#home, 'run'),
  };
  #address = '';
  #endBus = async () => {};
  #lock = async () => {};

  /** On its bus a keyring starts by itself, which nobody has set up until it was `open` once. */
  static async start(): Promise<OwnKeyring> {
    const keyring = new OwnKeyring();
    mkdirSync(keyring.#seen.XDG_RUNTIME_DIR!);
    const { address, end } = await startBus(keyring.#seen);
    keyring.#address = address;
    keyring.#endBus = end;
    return keyring;
  }

  get env() {
    return { DBUS_SESSION_BUS_ADDRESS: this.#address };
  }

  async open(): Promise<void> {
    const args = ['--foreground', '--replace', '--unlock', '--components=secrets'];
    const daemon = spawn('gnome-keyring-daemon', args, { env: { ...this.#seen, ...this.env } });
    onTestFinished(() => void daemon.kill());
    daemon.stdin.end('password');
    this.#lock = async () => {
      daemon.kill();
      await once(daemon, 'exit');
    };
    // Whoever asks before it is there gets another one, which is locked.
    const bus = sessionBus({ busAddress: this.#address });
    const question = {
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member: 'GetConnectionUnixProcessID',
      signature: 's',
      body: ['org.freedesktop.secrets'],
    };
    const owner = () =>
      bus.call(new Message(question)).then(
        (reply) => reply?.body[0],
        () => null,
      );
    await expect.poll(owner).toBe(daemon.pid);
    bus.disconnect();
  }

  /** Nobody is there to open it again: whoever asks is declined. */
  lock(): Promise<void> {
    return this.#lock();
  }

  end(): Promise<void> {
    return this.#endBus();
  }
}
