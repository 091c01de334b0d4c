/** Reads in the kernel's lists of connections whose program holds the other end of one within this machine. */

/** As a socket names them; undefined once it is closed. */
type Ends = {
  readonly remoteAddress?: string | undefined;
  readonly remotePort?: number | undefined;
  readonly localAddress?: string | undefined;
  readonly localPort?: number | undefined;
};
/** The second one is missing where nobody speaks IPv6, both where the system does not tell. */
export const LISTS = ['/proc/net/tcp', '/proc/net/tcp6'] as const;
/** Which of them has the other end, and how that is written there. */
type Listed = { file: (typeof LISTS)[number]; ends: string };

/** An IPv4 address in a socket for both kinds. */
const MAPPED = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255];
const IPV6_LOOPBACK = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1];

/** Where to look, in this order; nowhere for a connection that is closed. */
export function listingsOf({ remoteAddress, remotePort, localAddress, localPort }: Ends): Listed[] {
  if (!remoteAddress || !remotePort || !localAddress || !localPort) return [];
  const [theirs, ours] = [bytesOf(remoteAddress), bytesOf(localAddress)];
  const within = (file: Listed['file'], prefix: number[]) => {
    const ends = [asListed([...prefix, ...theirs], remotePort), asListed([...prefix, ...ours], localPort)];
    return { file, ends: `${ends.join(' ')} ` };
  };
  const [ipv4, ipv6] = LISTS;
  return theirs.length === 4 ? [within(ipv4, []), within(ipv6, MAPPED)] : [within(ipv6, [])];
}

/** Null: nobody holds it, or not any more. */
export function userIn(list: string, { ends }: Listed): number | null {
  const at = list.indexOf(ends);
  if (at === -1) return null;
  const rest = list.slice(at + ends.length, list.indexOf('\n', at));
  const [user, , socketNumber] = rest.split(/\s+/).slice(4);
  return Number(socketNumber) ? Number(user) : null;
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
