/** What the main process asks of the program that speaks with the system's keyring. */
export type KeyringRequest =
  | { act: 'look' }
  | { act: 'get' | 'delete'; service: string; account: string }
  | { act: 'set'; service: string; account: string; secret: string };

/** `absent`: there is no keyring, or nobody has set it up. */
export type KeyringAnswer = { secret: string | null } | { error: string; absent: boolean };
