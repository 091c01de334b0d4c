import { expect, test } from 'vitest';
import type { AppTrust, Flow, ProxyTarget } from '../../../shared/proxy.ts';
import { evidenceFor, needsSetup, NETWORK_CONFIG, setupSteps } from './setup-steps.ts';

const target: ProxyTarget = { deviceId: 'd', name: 'Pixel 9', kind: 'android', trust: 'manual', clientId: 'phone' };
const flow = (id: number, host: string, given: Partial<Flow> = {}) =>
  ({ id, host, scheme: 'https', method: 'GET', state: 'done', client: { id: 'phone' }, ...given }) as Flow;
const refused = { untrusted: true, method: 'CONNECT', state: 'tunnel' };

test('a host counts as refused until it is read, or something has been done about it', () => {
  const flows = [
    flow(1, 'old.example', refused),
    flow(5, 'Pinned.example', refused),
    flow(6, 'api.example', refused),
    flow(7, 'api.example'),
    flow(8, 'plain.example', { scheme: 'http' }),
    flow(9, 'other.example', { ...refused, client: null }),
  ];
  expect(evidenceFor(flows, target, 3)).toEqual({ decrypted: 1, refused: ['pinned.example'] });
  expect(evidenceFor(flows, { ...target, clientId: undefined })).toEqual({ decrypted: 0, refused: [] });
});

test.each<[string, Partial<ProxyTarget>, number, string[], AppTrust['state'] | null, string[], boolean]>([
  ['a new phone', {}, 0, [], null, ['done', 'todo', 'todo', 'waiting'], true],
  ['one that was set up by hand', { trust: 'installed' }, 0, [], 'user', ['done', 'done', 'done', 'waiting'], false],
  ['an emulator that was set up for you', { trust: 'system' }, 0, [], null, ['done', 'done', 'waiting'], false],
  ['a simulator', { kind: 'simulator' }, 0, [], null, ['done', 'todo', 'waiting'], true],
  ['an app that pins one host', {}, 3, ['a'], null, ['done', 'done', 'done', 'failed'], true],
  ['one that cannot be reached', { error: 'offline' }, 0, [], 'user', ['failed', 'todo', 'done', 'waiting'], true],
])('%s', (_, given, decrypted, hosts, state, states, needs) => {
  const trust = state && { state, manifest: 'app/src/main/AndroidManifest.xml' };
  const steps = setupSteps({ ...target, ...given }, { decrypted, refused: hosts }, trust);
  expect([steps.map((step) => step.state), needsSetup(steps)]).toEqual([states, needs]);
});

test('the file for the app can be pasted as it stands', () => {
  const parsed = new DOMParser().parseFromString(NETWORK_CONFIG, 'text/xml');
  expect(parsed.querySelector('network-security-config > debug-overrides certificates')?.getAttribute('src')).toBe(
    'user',
  );
});
