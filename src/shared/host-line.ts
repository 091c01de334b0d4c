/**
 * The line in which a request names its server. Load balancers and shared servers go by it alone: with another address
 * it has to change as well.
 */
import type { Flow, HeaderPair } from './proxy.ts';

const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).host : '');

/** In any letter case, with or without the usual port. An address that is half written has no server, and an empty line. */
export function isHostOf(line: string, address: string): boolean {
  if (hostOf(address) === '') return line.trim() === '';
  const { protocol } = new URL(address);
  return hostOf(`${protocol}//${line.trim()}`) === hostOf(address);
}

/** Another name than that of the server before is there because somebody wrote it. */
export const followingHost = (line: string, before: string, now: string): string =>
  isHostOf(line, before) && !isHostOf(line, now) ? hostOf(now) : line;

export const withHostOf = (headers: readonly HeaderPair[], before: string, now: string): HeaderPair[] =>
  headers.map(([name, value]) => [name, name.toLowerCase() === 'host' ? followingHost(value, before, now) : value]);

type Listed = Pick<Flow, 'url' | 'remote'>;

/** Where a request on its way would go: a rule may lead all that is meant for its listed server elsewhere. */
export const reachedBy = (address: string, { url, remote }: Listed): string =>
  remote !== null && hostOf(address) === hostOf(url) ? remote : address;

/** The headers of a request that is held, for another address. */
export const readdressed = (headers: readonly HeaderPair[], flow: Listed, address: string): HeaderPair[] =>
  withHostOf(headers, reachedBy(flow.url, flow), reachedBy(address, flow));
