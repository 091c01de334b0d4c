import type { StoredName } from '../../shared/settings.ts';
import { readJson, readSession, removeText, writeSession, writeText } from './storage.ts';

/** So long (ms) after the last letter it is kept. */
const PAUSE_MS = 500;
/** All that the page remembers shares a few million letters. */
const MOST = 500_000;

/**
 * Keeps what is typed and neither sent nor saved: a page that is loaded anew has it whole, and so has the next start,
 * however the last one ended, unless it is too long.
 * @param typed reads all that a letter may change
 */
export function keepTyping(key: StoredName, typed: () => unknown, packed: () => unknown): void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    const value = packed();
    writeSession(key, value);
    const text = JSON.stringify(value);
    // Half a text would be worse than none.
    if (text.length > MOST || !writeText(key, text)) removeText(key);
  };
  $effect.root(() => {
    $effect(() => {
      typed();
      clearTimeout(pause);
      pause = setTimeout(keep, PAUSE_MS);
    });
  });
  addEventListener('pagehide', keep);
}

export const keptTyping = (key: StoredName): unknown => readSession(key) ?? readJson(key);
