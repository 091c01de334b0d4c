/** What each project wants read, and its rules: as they are kept, and as the engine takes them. */
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../shared/is-record.ts';
import type { EngineRule } from '../../shared/proxy-engine.ts';
import type { ProxyRule, ProxySettings } from '../../shared/proxy.ts';

export type StoredProxySettings = { projects: Record<string, ProxySettings>; port?: number };

export const DEFAULTS: ProxySettings = { decryptAll: true, hosts: [], rules: [] };

export function normalizeSettings(value: unknown): ProxySettings {
  if (!isRecord(value)) return DEFAULTS;
  const { decryptAll, hosts, rules } = value;
  const known = new Map<string, ProxyRule>();
  for (const rule of Array.isArray(rules) ? rules : []) {
    const isRule = isRecord(rule) && typeof rule['url'] === 'string' && isRecord(rule['action']);
    if (isRule && typeof rule['id'] === 'string' && !known.has(rule['id'])) known.set(rule['id'], rule as ProxyRule);
  }
  return {
    decryptAll: decryptAll !== false,
    hosts: (Array.isArray(hosts) ? hosts : []).filter((host) => typeof host === 'string'),
    rules: [...known.values()],
  };
}

export function readStored(found: unknown): StoredProxySettings {
  const { projects, port } = isRecord(found) ? found : {};
  const entries = Object.entries(isRecord(projects) ? projects : {});
  return {
    projects: Object.fromEntries(entries.map(([root, settings]) => [root, normalizeSettings(settings)])),
    ...(typeof port === 'number' && { port }),
  };
}

/**
 * What somebody wants who changed `from`, while others may have changed it too: of each rule and host the side that
 * changed it holds. Where both did, it is the one who saves now.
 */
export function merged(now: ProxySettings, wanted: ProxySettings, from: ProxySettings): ProxySettings {
  const before = new Map(from.rules.map((rule) => [rule.id, rule]));
  const there = new Map(now.rules.map((rule) => [rule.id, rule]));
  const rules = wanted.rules.flatMap((rule) =>
    isDeepStrictEqual(rule, before.get(rule.id)) ? (there.get(rule.id) ?? []) : rule,
  );
  const named = new Set(wanted.rules.map(({ id }) => id));
  const added = now.rules.filter(({ id }) => !before.has(id) && !named.has(id));
  const hosts = new Set(wanted.hosts.filter((host) => now.hosts.includes(host) || !from.hosts.includes(host)));
  for (const host of now.hosts) if (!from.hosts.includes(host)) hosts.add(host);
  return {
    decryptAll: wanted.decryptAll === from.decryptAll ? now.decryptAll : wanted.decryptAll,
    hosts: [...hosts],
    rules: [...rules, ...added],
  };
}

/** One without a name is known by its address. */
export const coreRules = (rules: readonly ProxyRule[]): EngineRule[] =>
  rules.map(({ method, ...rule }) => ({
    ...rule,
    name: String(rule.name ?? '').trim() === '' ? rule.url : rule.name,
    ...(method?.trim() && { method }),
  }));
