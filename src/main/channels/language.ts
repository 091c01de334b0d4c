import type { language } from '../../shared/channels/language.ts';
import { type Handlers, notYet } from './handlers.ts';

export function languageHandlers(): Handlers<typeof language> {
  return {
    ensure: notYet({ state: 'unsupported' }),
    installed: notYet(false),
    offerInstall: notYet('cancel'),
    didOpen: notYet(false),
    didChange: notYet(false),
    didSave: notYet(false),
    didClose: notYet(false),
    request: notYet(null),
  };
}
