import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { listingsOf, userIn } from '../shared/other-end.ts';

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
  // Who hangs up at once may still have sent something.
  for (const listed of listingsOf(socket)) {
    let list: string;
    try {
      list = readFileSync(listed.file, 'utf8');
    } catch {
      return undefined;
    }
    const user = userIn(list, listed);
    if (user !== null) return user;
  }
  return null;
}
