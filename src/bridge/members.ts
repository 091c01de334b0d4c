import {
  type Answers,
  type Declaration,
  type Declarations,
  isDeclaration,
  type PageSide,
} from '../shared/channels/kinds.ts';
import type { Wire } from '../shared/wire.ts';

type Given = unknown[];

/** The functions of all declarations. Those of direct lines are made by hand and put beside these. */
export function membersOver<D extends Declarations>(wire: Wire, declarations: D): PageSide<D> {
  const members = Object.entries(declarations).flatMap(([name, entry]) => {
    const member = isDeclaration(entry) ? memberOf(wire, entry) : membersOver(wire, entry);
    return member ? [[name, member]] : [];
  });
  return Object.fromEntries(members) as PageSide<D>;
}

function memberOf(wire: Wire, entry: Declaration): unknown {
  switch (entry.kind) {
    case 'request':
      return (...given: Given) => wire.request(entry.channel, entry.pack ? entry.pack(...given) : given);
    case 'message':
      return (...given: Given) => wire.tell(entry.channel, entry.pack ? entry.pack(...given) : given);
    case 'event':
      return (listener: (...args: Given) => void) =>
        wire.listen(entry.channel, (...payload) => listener(...(entry.unpack ? entry.unpack(...payload) : payload)));
    case 'question':
      return (listener: (...args: Given) => Promise<unknown>) =>
        wire.listen(entry.channel, (id, ...args) => void answer(wire, entry, listener, id, args));
    case 'direct':
      return null;
  }
}

async function answer(
  wire: Wire,
  { reply, unpack, failed }: Answers,
  listener: (...args: Given) => Promise<unknown>,
  id: unknown,
  args: Given,
): Promise<void> {
  let value: unknown;
  try {
    value = await listener(...(unpack ? unpack(...args) : args));
  } catch (error) {
    value = failed(error instanceof Error ? error.message : null);
  }
  wire.tell(reply.channel, [id, value]);
}
