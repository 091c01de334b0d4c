/** What each project wants read, and its rules: as they are kept, and as the engine takes them. */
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

/** One without a name is known by its address. */
export const coreRules = (rules: readonly ProxyRule[]): EngineRule[] =>
  rules.map(({ method, ...rule }) => ({
    ...rule,
    name: String(rule.name ?? '').trim() === '' ? rule.url : rule.name,
    ...(method?.trim() && { method }),
  }));
