/**
 * What the page remembers between launches. Storage may be full, refused or hold nonsense: reading then answers
 * null, and writing changes nothing on screen. What is being written is no matter of the browser's: the main process
 * keeps it (keeper.ts).
 */
import { isPlace } from '../../shared/keeper.ts';
import type { StoredName } from '../../shared/settings.ts';
import { drop, keep, kept } from './keeper.ts';

export { isRecord } from '../../shared/is-record.ts';

export function readText(key: StoredName): string | null {
  if (isPlace(key)) return kept(key);
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Answers whether the text is stored now. */
export function writeText(key: StoredName, text: string): boolean {
  if (isPlace(key)) return (keep(key, text), true);
  try {
    localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function removeText(key: StoredName): void {
  if (isPlace(key)) return drop(key);
  try {
    localStorage.removeItem(key);
  } catch {
    // It is read again at the next launch, no worse than before.
  }
}

/** The stored value, or null when there is none or its text is not JSON. */
export function readJson(key: StoredName): unknown {
  try {
    return JSON.parse(readText(key) ?? 'null');
  } catch {
    return null;
  }
}

export function readFlag(key: StoredName): boolean {
  return readText(key) === 'on';
}

export function writeFlag(key: StoredName, on: boolean): void {
  writeText(key, on ? 'on' : 'off');
}

/** One of a few words; anything else reads as the first. */
export function readChoice<Choice extends string>(key: StoredName, choices: readonly [Choice, ...Choice[]]): Choice {
  const stored = readText(key);
  return choices.find((choice) => choice === stored) ?? choices[0];
}

/** The same for what only a reload is to outlive. */
export function readSession(key: string): unknown {
  try {
    return JSON.parse(sessionStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
}

export function writeSession(key: string, value: unknown): void {
  try {
    sessionStorage.setItem(key, JSON.stringify(value));
  } catch {
    // The next page begins without it.
  }
}
