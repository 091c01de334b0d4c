import { existsSync, readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { LISTS, listingsOf, userIn } from '../shared/other-end.ts';

const known = new WeakMap<Socket, number | null | undefined>();

/**
 * The user whose program holds the other end of a connection within this machine: null when nobody does any more,
 * undefined where the system does not tell.
 */
export function userAtOtherEnd(socket: Socket): number | null | undefined {
  if (!known.has(socket)) known.set(socket, lookUp(socket));
  return known.get(socket);
}

function lookUp(socket: Socket): number | null | undefined {
  if (!existsSync(LISTS[0])) return undefined;
  // Who hangs up at once may still have sent something.
  for (const listed of listingsOf(socket)) {
    const user = existsSync(listed.file) ? userIn(readFileSync(listed.file, 'latin1'), listed) : null;
    if (user !== null) return user;
  }
  return null;
}
