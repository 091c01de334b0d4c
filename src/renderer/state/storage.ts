/**
 * What the page remembers between launches. Storage may be full, refused or hold nonsense: reading then answers
 * null, and writing changes nothing on screen.
 */
export { isRecord } from '../../shared/is-record.ts';

export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Answers whether the text is stored now. */
export function writeText(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function removeText(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // It is read again at the next launch, no worse than before.
  }
}

/** The stored value, or null when there is none or its text is not JSON. */
export function readJson(key: string): unknown {
  try {
    return JSON.parse(readText(key) ?? 'null');
  } catch {
    return null;
  }
}

export function readFlag(key: string): boolean {
  return readText(key) === 'on';
}

export function writeFlag(key: string, on: boolean): void {
  writeText(key, on ? 'on' : 'off');
}

/** One of a few words; anything else reads as the first. */
export function readChoice<Choice extends string>(key: string, choices: readonly [Choice, ...Choice[]]): Choice {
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
