import type { FilePlace } from '../files.ts';
import type { Place } from '../keeper.ts';
import type { KeptVersion, Typed } from '../typed-text.ts';
import { request } from './kinds.ts';

/** What is being written and stored nowhere else (see renderer/state/keeper.ts). */
export const keeper = {
  /**
   * All that is kept. `brought`: what an earlier version left in this browser; `mine`: the places of the shells that this
   * window has, in which another program may have left something.
   */
  texts: request<(brought: Record<string, string>, mine?: Place[]) => Record<string, string>>('keeper:texts'),
  /** The window comes to a folder: answers what others, which have ended, had begun in that checkout. */
  comeTo: request<(root: string) => Record<string, string>>('keeper:comeTo'),
  /** Done once it is on disk. */
  keep: request<(place: Place, text: string) => void>('keeper:keep'),
  drop: request<(place: Place) => void>('keeper:drop'),

  /** Offers the disk once more what it has refused: answers in one sentence why it still does, or null. */
  refusal: request<() => string | null>('keeper:refusal'),

  // What fails here is in memory, as long as Tarvik runs, and offered to the disk again and again.
  /**
   * All that was typed into the text of a file with that hash. False: send the text itself too, nobody else has it.
   */
  beginTyped:
    request<(path: string, hash: string, typed: Typed[], baseline?: string, place?: FilePlace) => boolean>(
      'keeper:beginTyped',
    ),
  /** What was typed since, after so many entries. False: it does not follow on what is kept, begin anew with all. */
  addTyped: request<(path: string, hash: string, after: number, typed: Typed[]) => boolean>('keeper:addTyped'),
  dropTyped: request<(path: string) => void>('keeper:dropTyped'),
  /**
   * The files into which something was typed that is not in them. What windows that have ended left in this checkout, or
   * where no folder is any more, is among them from then on.
   */
  typedFiles: request<(root: string) => string[]>('keeper:typedFiles'),
  /** What is kept of a file, the oldest first: several windows may have left something. */
  versions: request<(path: string) => KeptVersion[]>('keeper:versions'),
  /** A file or folder has another path now. */
  moved: request<(from: string, to: string) => void>('keeper:moved'),
};
