/** What a device still needs before its HTTPS can be read, and what its traffic proves of that. */
import type { AppTrust, Flow, ProxyTarget } from '../../../shared/proxy.ts';
import { isTunnel } from '../flow-list.ts';

export interface Evidence {
  /** How many of its HTTPS requests could be read. */
  decrypted: number;
  /** Hosts whose connections did not take the proxy's certificate. */
  refused: readonly string[];
}
export interface SetupStep {
  id: 'proxy' | 'certificate' | 'app' | 'traffic';
  state: 'done' | 'todo' | 'failed' | 'waiting';
}

export const isFrom = ({ client }: Flow, { clientId }: ProxyTarget): boolean =>
  client !== null && clientId !== undefined && client.id === clientId;

/** @param settled refusals up to that request no longer count: something has been done about them */
export function evidenceFor(flows: readonly Flow[], target: ProxyTarget, settled = 0): Evidence {
  let decrypted = 0;
  const refused = new Set<string>();
  for (const flow of flows) {
    if (!isFrom(flow, target)) continue;
    const host = flow.host.toLowerCase();
    if (flow.untrusted) {
      if (flow.id <= settled) continue;
      // The latest comes last.
      refused.delete(host);
      refused.add(host);
    } else if (flow.scheme === 'https' && !isTunnel(flow)) {
      decrypted++;
      refused.delete(host);
    }
  }
  return { decrypted, refused: [...refused] };
}

export function setupSteps(target: ProxyTarget, { decrypted, refused }: Evidence, app: AppTrust | null): SetupStep[] {
  const isRead = decrypted > 0;
  const isTrusted = isRead || target.trust === 'system' || target.trust === 'installed';
  // An app takes what the system itself trusts.
  const asksApp = target.kind === 'android' && target.trust !== 'system';
  return [
    { id: 'proxy', state: target.error === undefined ? 'done' : 'failed' },
    { id: 'certificate', state: isTrusted ? 'done' : 'todo' },
    ...(asksApp ? [{ id: 'app', state: isRead || app?.state === 'user' ? 'done' : 'todo' } as const] : []),
    { id: 'traffic', state: refused.length > 0 ? 'failed' : isRead ? 'done' : 'waiting' },
  ];
}

export const needsSetup = (steps: readonly SetupStep[]): boolean =>
  steps.some(({ state }) => state === 'todo' || state === 'failed');

/** Lets debug builds trust what a person has installed; for an app that has such a file already. */
export const DEBUG_OVERRIDES = `<debug-overrides>
    <trust-anchors>
        <certificates src="user" />
    </trust-anchors>
</debug-overrides>`;

export const NETWORK_CONFIG = `<?xml version="1.0" encoding="utf-8"?>
<network-security-config>
${DEBUG_OVERRIDES.replace(/^/gm, '    ')}
</network-security-config>
`;

export const MANIFEST_ATTRIBUTE = 'android:networkSecurityConfig="@xml/network_security_config"';
