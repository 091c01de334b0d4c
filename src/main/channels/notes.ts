import type { notes } from '../../shared/channels/notes.ts';
import type { Root } from '../root.ts';
import { textOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function noteHandlers({ notes: service }: Root): Handlers<typeof notes> {
  return {
    list: () => service.list(),
    read: async (id: unknown) => (typeof id === 'string' ? service.read(id) : null),
    create: (body: unknown, id: unknown) => service.create(textOf(body) ?? '', textOf(id) ?? undefined),
    async save(id: unknown, body: unknown, over: unknown) {
      if (typeof id !== 'string' || typeof body !== 'string') return null;
      return service.save(id, body, typeof over === 'number' ? over : undefined);
    },
    async remove(id: unknown) {
      if (typeof id === 'string') await service.remove(id);
    },
  };
}
