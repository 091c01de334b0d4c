import type { Note, NoteSummary } from '../notes.ts';
import { request } from './kinds.ts';

export const notes = {
  list: request<() => NoteSummary[]>('notes:list'),
  read: request<(id: string) => Note | null>('notes:read'),
  create: request<(body: string) => Note>('notes:create'),
  save: request<(id: string, body: string) => NoteSummary | null>('notes:save'),
  remove: request<(id: string) => void>('notes:remove'),
};
