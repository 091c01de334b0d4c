import type { Outcome } from '../outcome.ts';
import type { HarRead } from '../proxy-engine.ts';
import type {
  AppTrust,
  Flow,
  FlowDetail,
  ProxyLogEntry,
  ProxySettings,
  ProxyStatus,
  ResumeAction,
  SendRequest,
} from '../proxy.ts';
import { event, message, request } from './kinds.ts';

export const proxy = {
  status: request<() => ProxyStatus>('proxy:status'),
  start: request<(deviceIds: Iterable<string>) => ProxyStatus>('proxy:start', (deviceIds) => [[...deviceIds]]),
  stop: request<() => ProxyStatus>('proxy:stop'),
  setTargets: request<(deviceIds: Iterable<string>) => ProxyStatus>('proxy:setTargets', (deviceIds) => [
    [...deviceIds],
  ]),
  setRecording: request<(on: boolean) => ProxyStatus>('proxy:setRecording'),
  /** Whose rules a folder goes by: all worktrees of a project share them. */
  project: request<() => string>('proxy:project'),
  settings: request<() => ProxySettings>('proxy:settings'),
  /** What they were made from comes along: what an agent changed meanwhile stays. */
  saveSettings: request<(settings: ProxySettings, from?: ProxySettings) => Outcome>('proxy:saveSettings'),
  detail: request<(id: number) => FlowDetail | null>('proxy:detail'),
  flows: request<() => Flow[]>('proxy:flows'),
  search: request<(query: string) => number[]>('proxy:search'),
  replay: request<(id: number) => Outcome<{ id: number }>>('proxy:replay'),
  send: request<(request: SendRequest) => Outcome<{ id: number }>>('proxy:send'),
  resume: request<(id: number, resume: ResumeAction) => Outcome>('proxy:resume'),
  installCertificate:
    request<(deviceId: string) => Outcome<{ trust: 'system' | 'manual' }>>('proxy:installCertificate'),
  confirmInstalled: request<(deviceId: string) => void>('proxy:confirmInstalled'),
  appTrust: request<() => AppTrust | null>('proxy:appTrust'),
  exportHar: request<(ids: Iterable<number>) => Outcome<{ path: string; count: number }> | null>(
    'proxy:exportHar',
    (ids) => [[...ids]],
  ),
  importHar: request<() => Outcome<HarRead> | null>('proxy:importHar'),
  revealCertificate: request<() => void>('proxy:revealCertificate'),
  /** Answers which are held: they stay. */
  clear: request<() => number[]>('proxy:clear'),
  remove: request<(ids: Iterable<number>) => void>('proxy:remove', (ids) => [[...ids]]),
  /** Takes back that requests were cleared or removed; answers how many are there again. */
  restore: request<(ids: Iterable<number>) => number>('proxy:restore', (ids) => [[...ids]]),
  retryRefused: message<() => void>('proxy:retryRefused'),
  onFlows: event<(flows: Flow[]) => void>('proxy:flows'),
  onStatus: event<(status: ProxyStatus) => void>('proxy:status'),
  onLog: event<(entry: ProxyLogEntry) => void>('proxy:log'),
  onSettings: event<(project: string, settings: ProxySettings) => void, [{ project: string; settings: ProxySettings }]>(
    'proxy:settings',
    ({ project, settings }) => [project, settings],
  ),
};
