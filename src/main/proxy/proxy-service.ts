/** The debugging proxy as the window and the agents use it: everything around the engine that reads the traffic. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Outcome } from '../../shared/outcome.ts';
import type { EngineRequest, FlowRow, ProxyCore } from '../../shared/proxy-engine.ts';
import type { Flow, FlowDetail, ProxySettings, ProxyStatus, ResumeAction } from '../../shared/proxy.ts';
import { Turns } from '../../shared/turns.ts';
import type { JsonFile } from '../profile/json-file.ts';
import { FlowBook } from './flow-book.ts';
import { coreRules, DEFAULTS, normalizeSettings, type StoredProxySettings } from './proxy-settings.ts';
import type { DeviceRoutes } from './device-routes.ts';
import type { RootCertificate } from './root-certificate.ts';

const USUAL_PORT = 9090;
const POLL_MS = 500;
const AFTER_FAILURE_MS = 1_000;
/** A page that does not answer must not keep the engine waiting for ever. */
const PATIENCE_MS = 1_000;

export interface ProxyHost {
  core: ProxyCore;
  settings: JsonFile<StoredProxySettings>;
  certificate: RootCertificate;
  routes: DeviceRoutes;
  /** The folder in the window. */
  project(): string | null;
  /** Requests of this machine count like a device's: for a run that proves something. */
  loopbackDevice: boolean;
  publish(status: ProxyStatus): void;
  /** Settles when the page has heard it. */
  tellFlows(flows: Flow[]): Promise<unknown>;
  tellSettings(project: string, settings: ProxySettings): void;
}

export class ProxyService {
  readonly flows = new FlowBook();
  /** Starting, stopping and pointing devices follow each other: else one could be pointed at a proxy that is gone. */
  readonly turns = new Turns();
  #status: ProxyStatus = { running: false, port: null, recording: true, targets: [] };
  #pumping: Promise<void> | null = null;
  #isOver = false;

  constructor(private host: ProxyHost) {}

  getStatus(): ProxyStatus {
    return this.#status;
  }

  /** An error is said once: the next news is without it. */
  publish(news: Partial<ProxyStatus>): ProxyStatus {
    const { error: _, ...status } = this.#status;
    this.#status = { ...status, targets: this.host.routes.targets, ...news };
    this.host.publish(this.#status);
    return this.#status;
  }

  // Settings

  async settings(project: string | null): Promise<ProxySettings> {
    return (await this.host.settings.read()).projects[project ?? ''] ?? DEFAULTS;
  }

  /** The engine looks first: what it does not understand is not kept. */
  async saveSettings(project: string | null, given: unknown): Promise<Outcome> {
    const settings = normalizeSettings(given);
    try {
      const isHere = (project ?? '') === (this.host.project() ?? '');
      if (isHere) await this.#apply(settings);
      await this.host.settings.update(({ projects, ...others }) => ({
        ...others,
        projects: { ...projects, [project ?? '']: settings },
      }));
    } catch (error) {
      return failure(error);
    }
    this.host.tellSettings(project ?? '', settings);
    return { ok: true };
  }

  async #apply({ rules, decryptAll, hosts }: ProxySettings): Promise<void> {
    await this.host.core.proxySetRules(coreRules(rules));
    if (this.#status.running) await this.host.core.proxySetDecrypt(decryptAll, [...hosts]);
  }

  /** Another folder is in the window: its rules hold now. */
  async projectChanged(): Promise<void> {
    if (!this.#status.running) return;
    await this.#apply(await this.settings(this.host.project())).catch(() => {});
  }

  // Running

  start(deviceIds: readonly string[]): Promise<ProxyStatus> {
    return this.turns.next(async () => {
      const { core, settings, certificate, routes, loopbackDevice } = this.host;
      await routes.putAllBack();
      try {
        const [{ rules, decryptAll, hosts }, stored, root] = await Promise.all([
          this.settings(this.host.project()),
          settings.read(),
          certificate.authority(),
        ]);
        const { port } = await core.proxyStart({
          ...root,
          ...{
            port: this.#status.port ?? stored.port ?? USUAL_PORT,
            devices: [],
            decryptAll,
            hosts,
            rules: coreRules(rules),
          },
          ...(loopbackDevice && { loopbackDevice }),
        });
        this.#pump();
        this.publish({ running: true, port });
        await routes.point(deviceIds, port);
        return this.publish({});
      } catch (error) {
        return this.publish({ running: false, port: null, error: (error as Error).message });
      }
    });
  }

  stop(): Promise<ProxyStatus> {
    return this.turns.next(async () => {
      await this.host.routes.putAllBack();
      await this.host.core.proxyStop();
      return this.publish({ running: false, port: null });
    });
  }

  /** Changes which devices are led here while it runs. */
  setTargets(deviceIds: readonly string[]): Promise<ProxyStatus> {
    return this.turns.next(async () => {
      const { running, port } = this.#status;
      if (!running || port === null) return this.#status;
      await this.host.routes.point(deviceIds, port);
      return this.publish({});
    });
  }

  /** What a run before this one left behind when it was killed. */
  recover(): Promise<void> {
    return this.turns.next(() => this.host.routes.putAllBack());
  }

  /** The engine had to be started again by itself. */
  restarted(port: number | null): void {
    if (port === null)
      this.publish({ running: false, port, error: 'The proxy has stopped and could not be started again.' });
    else this.publish({ running: true, port, error: 'The proxy had stopped and was started again.' });
  }

  async setRecording(on: boolean): Promise<ProxyStatus> {
    await this.host.core.proxySetRecording(on);
    return this.publish({ recording: on });
  }

  /** One loop from the first start on. It waits for the page, which draws what it hears. */
  #pump(): void {
    this.#pumping ??= (async () => {
      while (!this.#isOver) {
        const rows = await this.host.core.proxyNext(POLL_MS).catch(() => null);
        if (rows === null) await sleep(AFTER_FAILURE_MS, undefined, { ref: false });
        if (!rows?.length || this.#isOver) continue;
        const flows = rows.map(toFlow);
        this.flows.update(flows);
        await Promise.race([this.host.tellFlows(flows), sleep(PATIENCE_MS, undefined, { ref: false })]);
      }
    })();
  }

  // Requests

  async detail(id: number): Promise<FlowDetail | null> {
    const detail = await this.host.core.proxyDetail(id);
    return detail && { ...detail, summary: toFlow(detail.summary) };
  }

  async clear(): Promise<void> {
    await this.host.core.proxyClear();
    this.flows.clear();
  }

  async remove(ids: number[]): Promise<void> {
    await this.host.core.proxyRemove(ids);
    this.flows.remove(ids);
  }

  /** Hosts whose certificate an app refused are read again. */
  forgetRefusals(): Promise<void> {
    return this.host.core.proxyForgetRefusals();
  }

  search(text: string): Promise<number[]> {
    return this.host.core.proxySearch(text);
  }

  replay(id: number): Promise<Outcome<{ id: number }>> {
    return this.#sent(() => this.host.core.proxyReplay(id));
  }

  send(request: EngineRequest): Promise<Outcome<{ id: number }>> {
    return this.#sent(() => this.host.core.proxySend(request));
  }

  async #sent(send: () => Promise<number>): Promise<Outcome<{ id: number }>> {
    try {
      const id = await send();
      this.#pump();
      return { ok: true, id };
    } catch (error) {
      return failure(error);
    }
  }

  async resume(id: number, action: ResumeAction): Promise<Outcome> {
    try {
      await this.host.core.proxyResume(id, action);
      return { ok: true };
    } catch (error) {
      return failure(error);
    }
  }

  /** Answers how many requests the file holds. */
  saveHar(ids: number[], path: string, version: string): Promise<number> {
    return this.host.core.proxySaveHar(ids, path, version);
  }

  async loadHar(path: string): Promise<number> {
    this.#pump();
    return this.host.core.proxyLoadHar(path);
  }

  async dispose(): Promise<void> {
    this.#isOver = true;
    await this.turns.next(async () => {
      await this.host.routes.putAllBack({ quits: true });
      if (this.#status.running) await this.host.core.proxyStop();
    });
  }
}

const failure = (error: unknown) => ({ ok: false, error: (error as Error).message }) as const;

/** Fields that the engine leaves out have a value here. */
export function toFlow(row: FlowRow): Flow {
  const { client } = row;
  return {
    ...row,
    status: row.status ?? null,
    durationMs: row.durationMs ?? null,
    ttfbMs: row.ttfbMs ?? null,
    contentType: row.contentType ?? null,
    error: row.error ?? null,
    mocked: row.mocked === true,
    client: client ? { ...client, id: client.id ?? null } : null,
    graphql: row.graphql ?? null,
    paused: row.paused ?? null,
    pausedBy: row.pausedBy ?? null,
    edited: row.edited === true,
    messages: row.messages ?? 0,
    remote: row.remote ?? null,
    untrusted: row.untrusted === true,
  };
}
