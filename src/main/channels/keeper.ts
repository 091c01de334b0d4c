import type { keeper } from '../../shared/channels/keeper.ts';
import { isPlace } from '../../shared/keeper.ts';
import { isTyped, type Typed } from '../../shared/typed-text.ts';
import type { Root } from '../root.ts';
import { absolutePath, placeIn, textOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

export function keeperHandlers({ keeper: service }: Root): Handlers<typeof keeper> {
  return {
    async texts(brought: unknown, mine: unknown) {
      for (const [place, text] of Object.entries(brought ?? {})) {
        if (isPlace(place) && typeof text === 'string') await service.add(place, text);
      }
      await service.bring(Array.isArray(mine) ? mine.filter(isPlace) : []);
      return service.texts;
    },
    async comeTo(root: unknown) {
      const folder = absolutePath(root);
      return folder === null ? {} : service.comeTo(folder);
    },
    async keep(place: unknown, text: unknown) {
      if (isPlace(place) && typeof text === 'string') await service.keep(place, text);
    },
    async drop(place: unknown) {
      if (isPlace(place)) await service.drop(place);
    },
    refusal: () => service.refusal(),
    beginTyped: (path: unknown, hash: unknown, typed: unknown, baseline: unknown, place: unknown) =>
      typeof path === 'string' &&
      service.files.begin(path, textOf(hash) ?? '', typedOf(typed), textOf(baseline), placeIn(place)),
    addTyped: (path: unknown, hash: unknown, after: unknown, typed: unknown) =>
      typeof path === 'string' && service.files.add(path, textOf(hash) ?? '', Number(after), typedOf(typed)),
    async dropTyped(path: unknown) {
      if (typeof path === 'string') await service.files.drop(path);
    },
    typedFiles: (root: unknown) => service.typedFiles(textOf(root) ?? ''),
    versions: (path: unknown) => (typeof path === 'string' ? service.versions(path) : []),
    async moved(from: unknown, to: unknown) {
      if (typeof from === 'string' && typeof to === 'string') await service.moved(from, to);
    },
  };
}

const typedOf = (value: unknown): Typed[] => (Array.isArray(value) ? value.filter(isTyped) : []);
