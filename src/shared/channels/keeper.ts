import type { Place } from '../keeper.ts';
import { request } from './kinds.ts';

/** What is being written and stored nowhere else (see renderer/state/keeper.ts). */
export const keeper = {
  /** All that is kept. `brought`: what an earlier version left in this browser. */
  texts: request<(brought: Record<string, string>) => Record<string, string>>('keeper:texts'),
  /** Done once it is on disk. */
  keep: request<(place: Place, text: string) => void>('keeper:keep'),
  drop: request<(place: Place) => void>('keeper:drop'),
};
