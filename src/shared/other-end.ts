/** Reads in the kernel's lists of connections whose program holds the other end of one within this machine. */

/** As a socket names them; undefined once it is closed. */
export type Ends = {
  readonly remoteAddress?: string | undefined;
  readonly remotePort?: number | undefined;
  readonly localAddress?: string | undefined;
  readonly localPort?: number | undefined;
};
/** Which file lists the other end, and how its line begins. */
export type Listed = { file: string; ends: string };

/** An IPv4 address in a socket for both kinds. */
const MAPPED = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255];
const IPV6_LOOPBACK = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1];

/** Where to look, in this order; nowhere for a connection that is closed. */
export function listingsOf({ remoteAddress, remotePort, localAddress, localPort }: Ends): Listed[] {
  if (!remoteAddress || !remotePort || !localAddress || !localPort) return [];
  const [theirs, ours] = [bytesOf(remoteAddress), bytesOf(localAddress)];
  const within = (file: string, prefix: number[]) => {
    const ends = [asListed([...prefix, ...theirs], remotePort), asListed([...prefix, ...ours], localPort)];
    return { file: `/proc/net/${file}`, ends: `${ends.join(' ')} ` };
  };
  return theirs.length === 4 ? [within('tcp', []), within('tcp6', MAPPED)] : [within('tcp6', [])];
}

/** Null: nobody holds it, or not any more. */
export function userIn(list: string, { ends }: Listed): number | null {
  const row = list.split('\n').find((line) => line.includes(ends));
  const [user, , socketNumber] = row?.trim().split(/\s+/).slice(7) ?? [];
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
