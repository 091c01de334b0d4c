import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { failure, refusalOf } from '../../core/files/failure.ts';
import type { proxy as declared } from '../../shared/channels/proxy.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { projectOf } from '../proxy/proxy-service.ts';
import type { Root } from '../root.ts';
import { absolutePath, textOf, textsOf } from './arguments.ts';
import type { Handlers } from './handlers.ts';

const idsOf = (ids: unknown): number[] => (Array.isArray(ids) ? ids.map(Number).filter(Number.isInteger) : []);

export function proxyHandlers({ desktop, proxy, proxyCertificate, proxyRoutes }: Root): Handlers<typeof declared> {
  const downloads = () => {
    const folder = join(desktop.folders.home, 'Downloads');
    return existsSync(folder) ? folder : desktop.folders.home;
  };

  /** Null: the person thought better of it. */
  async function placeForHar(): Promise<string | null> {
    const stamp = new Date().toISOString().slice(0, 16).replace('T', ' ').replace(':', '.');
    const box = { title: 'Export HAR', button: 'Save', pick: 'new file', endings: ['.har'] } as const;
    const chosen = await desktop.dialogs.files({
      ...box,
      endings: [...box.endings],
      folder: downloads(),
      name: `Proxy ${stamp}.har`,
    });
    const [path] = chosen ?? [];
    if (!path || !existsSync(path)) return path ?? null;
    const detail = 'What it holds will be gone.';
    const question = {
      message: `${path} exists already`,
      detail,
      buttons: ['Replace', 'Cancel'],
      standard: 1,
      cancel: 1,
    };
    return (await desktop.dialogs.message(question)) === 0 ? path : null;
  }

  return {
    status: () => proxy.getStatus(),
    start: (deviceIds: unknown) => proxy.start(textsOf(deviceIds)),
    stop: () => proxy.stop(),
    setTargets: (deviceIds: unknown) => proxy.setTargets(textsOf(deviceIds)),
    setRecording: (on: unknown) => proxy.setRecording(on === true),
    project() {
      return projectOf(absolutePath(this.folder));
    },
    settings() {
      return proxy.settings(absolutePath(this.folder));
    },
    saveSettings(settings: unknown, from?: unknown) {
      return proxy.saveSettings(absolutePath(this.folder), settings, from);
    },
    detail: (id: unknown) => proxy.detail(Number(id)),
    flows: () => proxy.flows.list().flows,
    search: (query: unknown) => proxy.search(textOf(query) ?? ''),
    replay: (id: unknown) => proxy.replay(Number(id)),
    send: (request) => proxy.send(request),
    resume: (id: unknown, action) => proxy.resume(Number(id), action),
    installCertificate: (deviceId: unknown) => proxyRoutes.installCertificate(textOf(deviceId) ?? ''),
    async confirmInstalled(deviceId: unknown) {
      if (typeof deviceId === 'string') await proxyRoutes.markInstalled(deviceId);
    },
    appTrust() {
      return proxyRoutes.appTrust(absolutePath(this.folder));
    },
    async exportHar(ids: unknown) {
      const path = await placeForHar();
      if (path === null) return null;
      return done(path, 'saved', async () => ({ path, count: await proxy.saveHar(idsOf(ids), path, desktop.version) }));
    },
    async importHar() {
      const folder = absolutePath(this.folder);
      const ask = { title: 'Import HAR', button: 'Import', pick: 'file', folder: downloads() } as const;
      const [path] = (await desktop.dialogs.files({ ...ask, endings: ['.har', '.json'] })) ?? [];
      return path === undefined ? null : done(path, 'read', () => proxy.loadHar(path, folder));
    },
    async revealCertificate() {
      if (existsSync(proxyCertificate.path)) await desktop.reveal(proxyCertificate.path);
    },
    clear: () => proxy.clear(),
    remove: (ids: unknown) => proxy.remove(idsOf(ids)),
    restore: (ids: unknown) => proxy.restore(idsOf(ids)),
    retryRefused: () => void proxy.forgetRefusals(),
  };
}

async function done<Told extends object>(
  path: string,
  undone: string,
  work: () => Promise<Told>,
): Promise<Outcome<Told>> {
  try {
    return { ok: true, ...(await work()) };
  } catch (error) {
    const { message } = error as Error;
    return { ok: false, error: refusalOf(message) ? failure(path, undone, error) : message };
  }
}
