import type { notes } from '../../shared/channels/notes.ts';
import { failsYet, type Handlers, notYet } from './handlers.ts';

export function noteHandlers(): Handlers<typeof notes> {
  return {
    list: notYet([]),
    read: notYet(null),
    create: failsYet('keep notes'),
    save: notYet(null),
    remove: notYet(undefined),
  };
}
