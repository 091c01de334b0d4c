/** Says once a day that Tarvik is in use: its version and a random number, and nothing else. */
import { randomUUID, webcrypto } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const HOUR_MS = 3_600_000;

interface TelemetryOptions {
  /** Names the program to the service; without one nothing is ever sent. */
  appID: string;
  packaged: boolean;
  /** A run that only proves something. */
  smoke: boolean;
  file: string;
  version: string;
  disabled: boolean;
  /** Another server than the service's. */
  target?: string;
}

type Client = { signal(type: string, payload: object): Promise<{ ok: boolean }> };

export class UsageTelemetry {
  #client: Client | null = null;
  #lastDay = '';
  #isSending = false;
  #isStopped = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(private options: TelemetryOptions) {}

  start(): void {
    void this.tick();
    this.#timer = setInterval(() => void this.tick(), HOUR_MS).unref();
  }

  stop(): void {
    this.#isStopped = true;
    clearInterval(this.#timer);
  }

  /** Never fails: what does not get through is tried again an hour later. */
  async tick(now = new Date()): Promise<void> {
    const { appID, packaged, smoke, disabled, version } = this.options;
    const day = now.toISOString().slice(0, 10);
    const isOff = !packaged || smoke || disabled || !UUID.test(appID);
    if (isOff || this.#isStopped || this.#isSending || day === this.#lastDay) return;
    this.#isSending = true;
    try {
      this.#client ??= await this.#connect();
      if (this.#isStopped) return;
      const answer = await this.#client.signal('Tarvik.App.active', { 'TelemetryDeck.AppInfo.version': version });
      if (answer.ok) this.#lastDay = day;
    } catch {
      // Nobody is bothered with it.
    } finally {
      this.#isSending = false;
    }
  }

  async #connect(): Promise<Client> {
    const { appID, file, target } = this.options;
    const clientUser = await installationID(file);
    const { default: TelemetryDeck } = await import('@telemetrydeck/sdk');
    const subtleCrypto = webcrypto.subtle as never;
    return new TelemetryDeck({ appID, clientUser, salt: appID, subtleCrypto, ...(target && { target }) }) as never;
  }
}

/** One that cannot be read is never written over: it may be somebody's. */
async function installationID(file: string): Promise<string> {
  try {
    const id = (await readFile(file, 'utf8')).trim();
    if (UUID.test(id)) return id;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    await mkdir(dirname(file), { recursive: true });
    const id = randomUUID();
    try {
      await writeFile(file, id, { flag: 'wx', mode: 0o600 });
      return id;
    } catch (failure) {
      // Another window was first.
      if ((failure as NodeJS.ErrnoException).code === 'EEXIST') return installationID(file);
      throw failure;
    }
  }
  throw new Error('Invalid installation ID');
}
