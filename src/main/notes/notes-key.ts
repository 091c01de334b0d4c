/**
 * The key of the notes: 32 bytes that no disk holds in the clear. A new one is made only while there are no notes, for
 * it would make those that are there unreadable.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type Keyring, KeyringError } from '../../desktop/keyring.ts';

/** Answers the key. It fails, rather than make a new one, where there are notes. */
export type KeySource = (hasAnyNotes: () => Promise<boolean>) => Promise<Buffer>;

const SERVICE = 'Tarvik Notes';
const ACCOUNT = 'notes-key';
const HEX = /^[0-9a-f]{64}$/;
const CIPHER = 'aes-256-gcm';
const IV_LENGTH = 12;
const TAG_LENGTH = 16;

const decoded = (text: string | null): Buffer | null =>
  text !== null && HEX.test(text) ? Buffer.from(text, 'hex') : null;

/** The keychain of macOS keeps the key itself. */
export function keychainKey(keychain: Keyring): KeySource {
  return async (hasAnyNotes) => {
    const known = decoded(await keychain.get(SERVICE, ACCOUNT).catch(() => null));
    if (known) return known;
    if (await hasAnyNotes()) {
      throw new Error('The key your notes are encrypted with could not be read from the keychain.');
    }
    const key = randomBytes(32);
    await keychain.set(SERVICE, ACCOUNT, key.toString('hex')).catch(() => {
      throw new Error('Could not store the notes key in the keychain.');
    });
    return key;
  };
}

/** Elsewhere the key lies in a file beside the notes, sealed with a secret that the desktop's keyring keeps. */
export function sealedFileKey(folder: string, keyring: Keyring): KeySource {
  const file = join(folder, 'key.bin');
  return async (hasAnyNotes) => {
    let isOpen = true;
    const refused = (error: KeyringError) => {
      if (error.absent) throw new Error('This system has no secure storage to keep the notes key in.');
      isOpen = false;
      return null;
    };
    let secret = decoded(await keyring.get(SERVICE, ACCOUNT).catch(refused));
    const sealed = secret && (await readFile(file).catch(() => null));
    const known = sealed && decoded(open(sealed, secret!));
    if (known) return known;
    if (await hasAnyNotes()) throw new Error('The key your notes are encrypted with could not be read.');
    if (!secret && isOpen) {
      secret = randomBytes(32);
      await keyring.set(SERVICE, ACCOUNT, secret.toString('hex')).catch(refused);
    }
    if (!secret || !isOpen) throw new Error('Could not store the notes key in the keyring.');
    const key = randomBytes(32);
    await writeFile(file, close(key.toString('hex'), secret), { mode: 0o600, flush: true });
    return key;
  };
}

function close(text: string, key: Buffer): Buffer {
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv(CIPHER, key, iv, { authTagLength: TAG_LENGTH });
  const sealed = Buffer.concat([cipher.update(text), cipher.final()]);
  return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
}

/** Null: it was changed, or closed with another key. */
function open(sealed: Buffer, key: Buffer): string | null {
  try {
    const decipher = createDecipheriv(CIPHER, key, sealed.subarray(0, IV_LENGTH), { authTagLength: TAG_LENGTH });
    decipher.setAuthTag(sealed.subarray(IV_LENGTH, IV_LENGTH + TAG_LENGTH));
    const text = decipher.update(sealed.subarray(IV_LENGTH + TAG_LENGTH));
    return Buffer.concat([text, decipher.final()]).toString();
  } catch {
    return null;
  }
}
