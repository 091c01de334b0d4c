import type { keeper } from '../../shared/channels/keeper.ts';
import { isPlace } from '../../shared/keeper.ts';
import type { Root } from '../root.ts';
import type { Handlers } from './handlers.ts';

export function keeperHandlers({ keeper: service }: Root): Handlers<typeof keeper> {
  return {
    async texts(brought: unknown) {
      for (const [place, text] of Object.entries(brought ?? {})) {
        if (isPlace(place) && typeof text === 'string') await service.add(place, text);
      }
      return service.texts;
    },
    async keep(place: unknown, text: unknown) {
      if (isPlace(place) && typeof text === 'string') await service.keep(place, text);
    },
    async drop(place: unknown) {
      if (isPlace(place)) await service.drop(place);
    },
  };
}
