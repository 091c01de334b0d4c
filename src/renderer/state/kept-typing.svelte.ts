import type { Place } from '../../shared/keeper.ts';
import { removeText, writeText } from './storage.ts';

/** So long (ms) after a letter what is typed is put together. */
const PAUSE_MS = 500;

/**
 * Keeps what is typed and neither sent nor saved, for the next page and the next start.
 * @param typed reads all that a letter may change
 * @param packed null: nothing is typed there
 */
export function keepTyping(place: Place, typed: () => unknown, packed: () => unknown): void {
  let pause: ReturnType<typeof setTimeout> | undefined;
  const keep = () => {
    pause = undefined;
    const value = packed();
    if (value === null) removeText(place);
    else writeText(place, JSON.stringify(value));
  };
  $effect.root(() => {
    $effect(() => {
      typed();
      pause ??= setTimeout(keep, PAUSE_MS);
    });
  });
  addEventListener('pagehide', keep);
}
