import type { Note, NoteSummary, UnwrittenNotes } from '../notes.ts';
import { event, request } from './kinds.ts';

export const notes = {
  list: request<() => NoteSummary[]>('notes:list'),
  read: request<(id: string) => Note | null>('notes:read'),
  /** `id`: of a note that was deleted, and that somebody wants back. */
  create: request<(body: string, id?: string) => Note>('notes:create'),
  /** `over`: when the note changed last that the text began with; one that is another by now is not written over, but answered. */
  save: request<(id: string, body: string, over?: number) => NoteSummary | Note | null>('notes:save'),
  remove: request<(id: string) => void>('notes:remove'),
  /** Null: all of them are on disk again. */
  onUnwritten: event<(unwritten: UnwrittenNotes | null) => void>('notes:unwritten'),
};
