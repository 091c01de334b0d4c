import type { Repository } from './repository.ts';

/** Where each remote is fetched from, with the developer's own short forms written out. */
export async function remoteAddresses(repository: Repository): Promise<[remote: string, address: string][]> {
  const listed = (await repository.read(['remote', '-v'])).split('\n').filter(Boolean);
  const addresses = new Map<string, string>();
  for (const line of listed) {
    const [remote, address] = line.split(/\s+/) as [string, string];
    if (!addresses.has(remote)) addresses.set(remote, address);
  }
  return [...addresses];
}

/** As whom commits are made here. */
export async function commitEmail(repository: Repository): Promise<string | null> {
  return (await repository.read(['config', '--get', 'user.email'], { none: /^/ })).trim() || null;
}
