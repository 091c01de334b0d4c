/**
 * The root that devices trust. Its certificate is a file that people install; its key lies in the system's keyring. Where
 * that does not answer, this run has a root of its own, and the old one is there the next time.
 */
import { createHash } from 'node:crypto';
import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Keyring } from '../../desktop/keyring.ts';

const SERVICE = 'Tarvik Proxy';
/** A keyring that takes longer (ms) waits for the person to open it. */
const USUAL_MS = 2_000;

type Authority = { cert: string; key: string };

export const rootPrint = (cert: string): string => createHash('sha256').update(cert).digest('hex').slice(0, 16);

const accountOf = (cert: string) => `proxy-root-${rootPrint(cert)}`;

export class RootCertificate {
  #authority: Promise<Authority> | null = null;
  #path: string;
  #isKept = false;
  /** Told when the keyring waits for the person, and when that is over. */
  waits = (_isWaiting: boolean): void => {};

  /** @param keyring null: this run keeps its root to itself */
  constructor(
    private folder: string,
    private keyring: Keyring | null,
    private create: () => Promise<Authority>,
  ) {
    this.#path = join(folder, 'tarvik-proxy.crt');
  }

  /** The file to install. */
  get path(): string {
    return this.#path;
  }

  /** Whether the next start has the same one. */
  get isKept(): boolean {
    return this.#isKept;
  }

  authority(): Promise<Authority> {
    return (this.#authority ??= this.#open().catch((error) => {
      this.#authority = null;
      throw error;
    }));
  }

  async #open(): Promise<Authority> {
    const file = await readFile(this.#path, 'utf8').catch(() => null);
    // Devices and the keyring know it by the text without its last line feed.
    const cert = file && file.trimEnd();
    try {
      const key = cert && this.keyring && (await this.#opened(this.keyring.get(SERVICE, accountOf(cert))));
      if (cert && key) {
        this.#isKept = true;
        // Older versions left it out, and other programs miss it.
        if (cert === file) await appendFile(this.#path, '\n').catch(() => {});
        return { cert, key: Buffer.from(key, 'base64url').toString() };
      }
      const made = await this.create();
      const secret = Buffer.from(made.key).toString('base64url');
      if (this.keyring) await this.#opened(this.keyring.set(SERVICE, accountOf(made.cert), secret));
      const written = await this.#write(made);
      this.#isKept = this.keyring !== null;
      return written;
    } catch {
      // Its key is out of reach for now: another certificate in its place could never be trusted again.
      if (cert) this.#path = join(this.folder, 'tarvik-proxy-today.crt');
      return this.#write(await this.create());
    }
  }

  async #opened<Answer>(answer: Promise<Answer>): Promise<Answer> {
    let isWaiting = false;
    const timer = setTimeout(() => this.waits((isWaiting = true)), USUAL_MS);
    try {
      return await answer;
    } finally {
      clearTimeout(timer);
      if (isWaiting) this.waits(false);
    }
  }

  async #write(authority: Authority): Promise<Authority> {
    await mkdir(this.folder, { recursive: true });
    await writeFile(this.#path, `${authority.cert}\n`);
    return authority;
  }
}
