import { readFileSync } from 'node:fs';
import type { Socket } from 'node:net';

/** An IPv4 address in a socket for both kinds. */
const MAPPED = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255];
const IPV6_LOOPBACK = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1];

const known = new WeakMap<Socket, number | null | undefined>();

/**
 * The user whose program holds the other end of a connection within this machine: null when nobody does any more,
 * undefined where the system does not tell.
 */
export function userAtOtherEnd(socket: Socket): number | null | undefined {
  if (!known.has(socket)) known.set(socket, lookUp(socket));
  return known.get(socket);
}

function lookUp({ remoteAddress, remotePort, localAddress, localPort }: Socket): number | null | undefined {
  // Who hangs up at once may still have sent something.
  if (!remoteAddress || !remotePort || !localAddress || !localPort) return null;
  const [theirs, ours] = [bytesOf(remoteAddress), bytesOf(localAddress)];
  const tables: [string, number[]][] =
    theirs.length === 4
      ? [
          ['tcp', []],
          ['tcp6', MAPPED],
        ]
      : [['tcp6', []]];
  for (const [table, prefix] of tables) {
    let text: string;
    try {
      text = readFileSync(`/proc/net/${table}`, 'utf8');
    } catch {
      return undefined;
    }
    const ends = `${asListed([...prefix, ...theirs], remotePort)} ${asListed([...prefix, ...ours], localPort)} `;
    const row = text.split('\n').find((line) => line.includes(ends));
    const [user, , socketNumber] = row?.trim().split(/\s+/).slice(7) ?? [];
    if (Number(socketNumber)) return Number(user);
  }
  return null;
}

function bytesOf(address: string): number[] {
  return address.includes(':') ? IPV6_LOOPBACK : address.split('.').map(Number);
}

/** The kernel lists addresses as numbers of four bytes, in the order of the machine. */
function asListed(address: number[], port: number): string {
  const hex = (number: number, digits: number) => number.toString(16).toUpperCase().padStart(digits, '0');
  const words = new Uint32Array(Uint8Array.from(address).buffer);
  return `${[...words].map((word) => hex(word, 8)).join('')}:${hex(port, 4)}`;
}
