import { setTimeout as sleep } from 'node:timers/promises';
import type { SignInResult, SignInStart } from '../../shared/github.ts';
import { CANCELLED, type GitHubAccounts } from './accounts.ts';
import { type GitHubApi, Unreachable } from './github-api.ts';
import { numberIn, type Reply, textIn } from './reply.ts';

const SCOPES = 'repo read:user user:email read:org';
const INTERVAL = 5;
const LIFETIME = 900;
const EXPIRED = 'The code expired. Start again.';

type Pending = { deviceCode: string; interval: number; expiresAt: number; stop: AbortSignal };

/** Signs in by a code that the developer enters on GitHub's own pages. There is one at a time. */
export class DeviceSignIn {
  #stopper = new AbortController();
  #pending: Pending | null = null;

  constructor(
    private api: GitHubApi,
    private accounts: GitHubAccounts,
  ) {}

  /** Read when it is asked for: the login shell may name it. */
  get #client(): string {
    return process.env['TARVIK_GITHUB_CLIENT_ID'] ?? '';
  }

  get isPossible(): boolean {
    return this.#client !== '';
  }

  async begin(): Promise<SignInStart> {
    if (!this.isPossible) {
      const error =
        'Sign in with GitHub needs an OAuth app client ID, and this build has none (set TARVIK_GITHUB_CLIENT_ID). Add a personal access token instead.';
      return { error };
    }
    this.cancel();
    const { signal: stop } = (this.#stopper = new AbortController());
    try {
      const reply = await this.api.form('/login/device/code', { client_id: this.#client, scope: SCOPES }, stop);
      const [deviceCode, userCode, verificationUri] = ['device_code', 'user_code', 'verification_uri'].map((key) =>
        textIn(reply[key]),
      );
      if (!deviceCode || !userCode || !verificationUri)
        return { error: complaintIn(reply) ?? 'GitHub did not issue a code.' };
      const expiresAt = Date.now() + (numberIn(reply['expires_in']) ?? LIFETIME) * 1_000;
      if (stop.aborted) return { error: CANCELLED.error };
      this.#pending = { deviceCode, interval: numberIn(reply['interval']) ?? INTERVAL, expiresAt, stop };
      return { userCode, verificationUri, expiresAt };
    } catch (error) {
      if (stop.aborted) return { error: CANCELLED.error };
      if (error instanceof Unreachable) return { error: error.message };
      throw error;
    }
  }

  /** Answers once the code was used, refused or cancelled, or has expired. */
  async complete(): Promise<SignInResult> {
    const pending = this.#pending;
    if (!pending) return { ok: false, error: 'No sign-in is in progress.' };
    try {
      return await this.#poll(pending);
    } catch (error) {
      // Whatever was under way when it was cancelled.
      if (pending.stop.aborted) return CANCELLED;
      if (error instanceof Unreachable) return { ok: false, error: error.message };
      throw error;
    } finally {
      if (this.#pending === pending) this.#pending = null;
    }
  }

  async #poll({ deviceCode, interval, expiresAt, stop }: Pending): Promise<SignInResult> {
    for (;;) {
      await sleep(interval * 1_000, undefined, { signal: stop });
      if (Date.now() > expiresAt) return { ok: false, error: EXPIRED };
      const fields = {
        client_id: this.#client,
        device_code: deviceCode,
        grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
      };
      const reply = await this.api.form('/login/oauth/access_token', fields, stop);
      stop.throwIfAborted();
      const token = textIn(reply['access_token']);
      if (token !== null) return this.accounts.adopt(token, stop);
      switch (reply['error']) {
        case 'authorization_pending':
          break;
        case 'slow_down':
          // Whoever goes on as before is refused for good.
          interval = numberIn(reply['interval']) ?? interval + INTERVAL;
          break;
        case 'expired_token':
          return { ok: false, error: EXPIRED };
        case 'access_denied':
          return { ok: false, error: 'Sign-in was cancelled on GitHub.', cancelled: true };
        default:
          return { ok: false, error: complaintIn(reply) ?? 'GitHub refused the sign-in.' };
      }
    }
  }

  cancel(): void {
    this.#stopper.abort();
  }
}

const complaintIn = (reply: Reply) => textIn(reply['error_description']) ?? textIn(reply['error']);
