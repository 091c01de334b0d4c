import type { TarvikBridge } from '../shared/channels.ts';

declare global {
  /** The page's one way to the rest of the program. */
  var tarvik: TarvikBridge;
}
