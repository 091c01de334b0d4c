/** Reads GitHub's replies: what is missing on the way to a field reads as nothing. */
import type { GitHubPerson } from '../../shared/github.ts';
import { isRecord } from '../../shared/is-record.ts';

export type Reply = Record<string, unknown>;

export const objectIn = (value: unknown): Reply => (isRecord(value) ? value : {});
export const textIn = (value: unknown): string | null => (typeof value === 'string' && value !== '' ? value : null);
export const numberIn = (value: unknown): number | null => (typeof value === 'number' ? value : null);

export function nodesIn(connection: unknown): Reply[] {
  const { nodes } = objectIn(connection);
  return Array.isArray(nodes) ? nodes.map(objectIn) : [];
}

export function personIn(value: unknown): GitHubPerson | null {
  const { login, avatarUrl } = objectIn(value);
  const name = textIn(login);
  return name === null ? null : { login: name, avatarUrl: textIn(avatarUrl) ?? '' };
}
