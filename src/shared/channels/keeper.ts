import type { Place } from '../keeper.ts';
import type { Typed, Version } from '../typed-text.ts';
import { request } from './kinds.ts';

/** What is being written and stored nowhere else (see renderer/state/keeper.ts). */
export const keeper = {
  /** All that is kept. `brought`: what an earlier version left in this browser. */
  texts: request<(brought: Record<string, string>) => Record<string, string>>('keeper:texts'),
  /** Done once it is on disk. */
  keep: request<(place: Place, text: string) => void>('keeper:keep'),
  drop: request<(place: Place) => void>('keeper:drop'),

  /** What was typed into the text of a file with that hash. False: send the text itself too, nobody else has it. */
  beginTyped: request<(path: string, hash: string, typed: Typed[], baseline?: string) => boolean>('keeper:beginTyped'),
  addTyped: request<(path: string, typed: Typed[]) => void>('keeper:addTyped'),
  dropTyped: request<(path: string) => void>('keeper:dropTyped'),
  /** What is kept of a file, the oldest first: several windows may have left something. */
  versions: request<(path: string) => Version[]>('keeper:versions'),
  /** A file or folder has another path now. */
  moved: request<(from: string, to: string) => void>('keeper:moved'),
};
