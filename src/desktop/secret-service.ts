import type { KeyringAnswer, KeyringRequest } from '../shared/keyring.ts';
import { Host } from './host.ts';
import { type Keyring, KeyringError } from './keyring.ts';
import { addressOfBus } from './session-bus.ts';

/** The keyring of a Linux desktop. A locked one asks the person: each answer may take minutes. */
export class SecretService implements Keyring {
  #last: Promise<unknown> = Promise.resolve();

  /** @param script the built keyring host */
  constructor(private script: string) {}

  async exists(): Promise<boolean> {
    return this.#ask({ act: 'look' }).then(
      () => true,
      () => false,
    );
  }

  get(service: string, account: string): Promise<string | null> {
    return this.#ask({ act: 'get', service, account });
  }

  async set(service: string, account: string, secret: string): Promise<void> {
    await this.#ask({ act: 'set', service, account, secret });
  }

  async delete(service: string, account: string): Promise<void> {
    await this.#ask({ act: 'delete', service, account });
  }

  /** One after another: whoever opens it for the first is not asked again for the next. */
  #ask(request: KeyringRequest): Promise<string | null> {
    const answer = this.#last.then(() => this.#answer(request));
    this.#last = answer.catch(() => {});
    return answer;
  }

  #answer(request: KeyringRequest): Promise<string | null> {
    const address = addressOfBus();
    if (!address) return Promise.reject(new KeyringError('There is no keyring on this system.', true));
    const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: address };
    return new Promise((resolve, reject) => {
      const message = (answer: KeyringAnswer) => {
        if ('secret' in answer) resolve(answer.secret);
        else reject(new KeyringError(answer.error, answer.absent));
        void host.end();
      };
      const exit = () => reject(new KeyringError('The keyring did not answer.', false));
      const host = new Host(this.script, { message, exit }, { env });
      host.post(request);
    });
  }
}
