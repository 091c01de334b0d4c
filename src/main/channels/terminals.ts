import type { terminal, terminalLine } from '../../shared/channels/terminals.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function terminalHandlers(): Handlers<typeof terminal> {
  return {
    create: cannotYet('start a shell'),
    list: notYet([]),
    activity: notYet([]),
    kill: notYet(undefined),
  };
}

export function terminalLineHandlers(): Handlers<typeof terminalLine> {
  return { connect: notYet(undefined) };
}
