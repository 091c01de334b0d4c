import { execFile, spawn } from 'node:child_process';
import { type Keyring, KeyringError } from './keyring.ts';

const SECURITY = '/usr/bin/security';
const TIME_LIMIT = 10_000;
/** How the tool ends when there is no such item. */
const NOT_FOUND = 44;
/** What needs no quotes in the tool's own language. */
const SAFE = /^[\w.-]+$/;

/** The keychain of macOS, through its own tool. */
export class Keychain implements Keyring {
  constructor(private security = SECURITY) {}

  async exists(): Promise<boolean> {
    return true;
  }

  async get(service: string, account: string): Promise<string | null> {
    return (await this.#run('find-generic-password', '-s', service, '-a', account, '-w'))?.trim() || null;
  }

  /** The secret stands in no program's arguments, where others could read it. */
  async set(service: string, account: string, secret: string): Promise<void> {
    const refused = new KeyringError('The keychain did not take it.', false);
    if (!SAFE.test(secret) || !SAFE.test(account) || /["\n]/.test(service)) throw refused;
    const tool = spawn(this.security, ['-i'], { stdio: ['pipe', 'ignore', 'ignore'] });
    // It may end before it has read everything.
    tool.stdin.on('error', () => {});
    tool.stdin.end(`add-generic-password -U -s "${service}" -a "${account}" -l "${service}" -w ${secret}\n`);
    const code = await new Promise((resolve) => tool.on('close', resolve).on('error', resolve));
    if (code !== 0) throw refused;
  }

  async delete(service: string, account: string): Promise<void> {
    await this.#run('delete-generic-password', '-s', service, '-a', account);
  }

  /** What the tool printed; null when there is no such item. */
  #run(...args: string[]): Promise<string | null> {
    return new Promise((resolve, reject) => {
      execFile(this.security, args, { timeout: TIME_LIMIT }, (error, printed) => {
        if (!error) resolve(printed);
        else if (error.code === NOT_FOUND) resolve(null);
        else reject(new KeyringError('The keychain did not answer.', false));
      });
    });
  }
}
