import type { Desktop } from '../desktop/desktop.ts';
import { native } from './native.ts';

/**
 * Builds every service of the main process, each once and after those it is given. What a service needs of the
 * others comes through its constructor; nothing runs before `start`.
 */
export function buildRoot(desktop: Desktop) {
  /** Pushes one event to the main window's page; without a page it is dropped. */
  const send = (channel: string, payload: unknown) => desktop.page?.send(channel, payload);

  return { desktop, native, send };
}

export type Root = ReturnType<typeof buildRoot>;
