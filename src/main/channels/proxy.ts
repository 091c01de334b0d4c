import type { proxy } from '../../shared/channels/proxy.ts';
import type { ProxyStatus } from '../../shared/proxy.ts';
import { cannotYet, type Handlers, notYet } from './handlers.ts';

export function proxyHandlers(): Handlers<typeof proxy> {
  const resting: ProxyStatus = { running: false, port: null, recording: true, targets: [] };
  return {
    status: notYet(resting),
    start: notYet({ ...resting, error: 'This version of Tarvik has no proxy yet.' }),
    stop: notYet(resting),
    setTargets: notYet(resting),
    setRecording: notYet(resting),
    settings: notYet({ decryptAll: true, hosts: [], rules: [] }),
    saveSettings: cannotYet('keep proxy rules'),
    detail: notYet(null),
    flows: notYet([]),
    search: notYet([]),
    replay: cannotYet('send requests'),
    send: cannotYet('send requests'),
    resume: cannotYet('hold requests'),
    installCertificate: cannotYet('install a certificate'),
    confirmInstalled: notYet(undefined),
    appTrust: notYet(null),
    exportHar: notYet(null),
    importHar: notYet(null),
    revealCertificate: notYet(undefined),
    clear: notYet(undefined),
    remove: notYet(undefined),
    retryRefused: notYet(undefined),
  };
}
