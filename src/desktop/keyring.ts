/** Where the system keeps secrets for the person who is logged in: by the name of a service, and an account in it. */
export interface Keyring {
  /** Whether there is one. Nobody is asked anything for it. */
  exists(): Promise<boolean>;
  /** Null: it answered, and has none. */
  get(service: string, account: string): Promise<string | null>;
  set(service: string, account: string, secret: string): Promise<void>;
  delete(service: string, account: string): Promise<void>;
}

/** Why a keyring did not answer: its message is one sentence. */
export class KeyringError extends Error {
  constructor(
    message: string,
    /** There is none here, or nobody has set it up. Otherwise it was locked, say, and the person declined to open it. */
    readonly absent: boolean,
  ) {
    super(message);
  }
}
