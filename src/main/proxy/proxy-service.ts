/** The debugging proxy as the window and the agents use it: everything around the engine that reads the traffic. */
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failure } from '../../core/files/failure.ts';
import type { Outcome } from '../../shared/outcome.ts';
import type { FlowRow, HarRead, ProxyCore } from '../../shared/proxy-engine.ts';
import type {
  Flow,
  FlowDetail,
  ProxyLogEntry,
  ProxyRule,
  ProxySettings,
  ProxyStatus,
  ResumeAction,
  SendRequest,
} from '../../shared/proxy.ts';
import { Turns } from '../../shared/turns.ts';
import { ownerOf, repositoryOf } from '../folder/repository-of.ts';
import type { JsonFile } from '../profile/json-file.ts';
import { FlowBook } from './flow-book.ts';
import {
  coreRules,
  DEFAULTS,
  faultOfRules,
  joined,
  merged,
  normalizeSettings,
  type StoredProxySettings,
} from './proxy-settings.ts';
import type { DeviceRoutes } from './device-routes.ts';
import type { RootCertificate } from './root-certificate.ts';
import type { ScriptRules } from './scripts/script-rules.ts';

const USUAL_PORT = 9090;
const POLL_MS = 500;
/** News is read once a frame; what a script waits for is read at once. */
const FRAME_MS = 16;
const AFTER_FAILURE_MS = 1_000;
/** A page that does not answer must not keep the engine waiting for ever. */
const PATIENCE_MS = 1_000;

interface ProxyHost {
  core: ProxyCore;
  settings: JsonFile<StoredProxySettings>;
  certificate: RootCertificate;
  routes: DeviceRoutes;
  scripts: ScriptRules;
  /** The folder in the window. */
  folder(): string | null;
  /** Requests of this machine count like a device's: for a run that proves something. */
  loopbackDevice: boolean;
  publish(status: ProxyStatus): void;
  /** Settles when the page has heard it. */
  tellFlows(flows: Flow[]): Promise<unknown>;
  tellSettings(project: string, settings: ProxySettings): void;
  log(entry: ProxyLogEntry): void;
}

/** Its worktrees share a project's rules: whoever goes to another one still has the same app on the phone. */
export async function projectOf(folder: string | null): Promise<string> {
  return folder === null ? '' : ((await repositoryOf(folder))?.repository ?? folder);
}

export class ProxyService {
  readonly flows = new FlowBook();
  /** Starting, stopping and pointing devices follow each other: else one could be pointed at a proxy that is gone. */
  readonly turns = new Turns();
  #status: ProxyStatus = { running: false, port: null, recording: true, targets: [] };
  #pumping: Promise<void> | null = null;
  #saves = new Turns();
  /** The rules that hold now, and whose they are. */
  #holding: Holding = { project: '', rules: [] };
  /** By request, side and rule: holds whose script runs. The next one may come before the last has ended here. */
  #scripting = new Set<string>();
  /** What the page has not heard yet, and the telling that goes on. */
  #news = new Map<number, Flow>();
  #telling: Promise<void> | null = null;
  #isOver = false;

  constructor(private host: ProxyHost) {
    host.certificate.waits = (isWaiting) =>
      void this.publish(isWaiting ? { awaits: 'Unlock your keyring: the certificate’s key is in it.' } : {});
  }

  getStatus(): ProxyStatus {
    return this.#status;
  }

  /** An error is said once, and so is what has changed or is waited for: the next news is without it. */
  publish(news: Partial<ProxyStatus>): ProxyStatus {
    const { error: _, said: __, awaits: ___, ...status } = this.#status;
    const { targets, trouble } = this.host.routes;
    this.#status = { ...status, targets, ...(trouble !== null && { error: trouble }), ...news };
    this.host.publish(this.#status);
    return this.#status;
  }

  // Settings

  async settings(folder: string | null): Promise<ProxySettings> {
    const [project, stored] = await Promise.all([projectOf(folder), this.host.settings.read()]);
    const take = (stored: StoredProxySettings) => joined(stored, folder ?? '', project);
    const now = take(stored);
    // On a full disk they are joined again at the next look.
    if (now !== stored) await this.host.settings.update(take).catch(() => {});
    return now.projects[project] ?? DEFAULTS;
  }

  /** Somebody has renamed its folder. */
  projectMoved(from: string, to: string): Promise<unknown> {
    return this.#saves.next(() => this.host.settings.update((stored) => joined(stored, from, to)));
  }

  /** @param from what the settings were made from: what somebody else changed since then stays */
  saveSettings(folder: string | null, given: unknown, from?: unknown): Promise<Outcome> {
    const wanted = normalizeSettings(given);
    return this.changeSettings(folder, (now) =>
      from === undefined ? wanted : merged(now, wanted, normalizeSettings(from)),
    );
  }

  /** The engine looks first: what it does not understand is not kept. */
  changeSettings(folder: string | null, change: (now: ProxySettings) => ProxySettings): Promise<Outcome> {
    return this.#saves.next(async () => {
      try {
        const now = await this.settings(folder);
        const settings = change(now);
        if (settings === now) return { ok: true };
        const fault = faultOfRules(settings.rules, now.rules);
        if (fault) return { ok: false, error: fault };
        const project = await projectOf(folder);
        const here = this.host.folder();
        if (project === (await projectOf(here))) await this.#apply(here, settings);
        try {
          await this.host.settings.update(({ projects, ...others }) => ({
            ...others,
            projects: { ...projects, [project]: settings },
          }));
        } catch (error) {
          // What no list shows must not hold. The window may have gone to another project meanwhile.
          await this.#applyHere();
          return { ok: false, error: failure('The rules', 'saved', error) };
        }
        this.host.tellSettings(project, settings);
        return { ok: true };
      } catch (error) {
        return failed(error);
      }
    });
  }

  async #apply(folder: string | null, { rules, decryptAll, hosts }: ProxySettings): Promise<void> {
    const [project, owner] = await Promise.all([projectOf(folder), ownerOf(folder)]);
    await this.host.core.proxySetRules(coreRules(rules), owner);
    this.#holding = { project, rules };
    if (this.#status.running) await this.host.core.proxySetDecrypt(decryptAll, [...hosts]);
  }

  async #applyHere(): Promise<void> {
    const folder = this.host.folder();
    await this.#apply(folder, await this.settings(folder));
  }

  /** Another folder is in the window: its rules hold now, and whoever counted on others hears of it. */
  projectChanged(): Promise<void> {
    return this.#saves.next(async () => {
      if (!this.#status.running) return;
      const before = this.#holding;
      const refused = await this.#applyHere().catch(async (error: Error) => {
        const folder = this.host.folder();
        const project = await projectOf(folder);
        // Those of the project that was left would hold on, in no list.
        await this.#apply(folder, { ...(await this.settings(folder)), rules: [] }).catch(() => {});
        return `The rules of ${nameOf(project)} do not hold: ${error.message}`;
      });
      const error = refused ?? this.#status.error;
      const said = refused ?? handedOver(before, this.#holding);
      if (said !== null) this.publish({ said, ...(error !== undefined && { error }) });
    });
  }

  // Running

  start(deviceIds: readonly string[]): Promise<ProxyStatus> {
    return this.turns.next(async () => {
      const { core, settings, certificate, routes, loopbackDevice } = this.host;
      await routes.putAllBack();
      if (this.#isOver) return this.#status;
      try {
        const folder = this.host.folder();
        const [project, repository, { rules, decryptAll, hosts }, stored, root] = await Promise.all([
          projectOf(folder),
          ownerOf(folder),
          this.settings(folder),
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
            repository,
          },
          ...(loopbackDevice && { loopbackDevice }),
        });
        this.#holding = { project, rules };
        this.#pump();
        this.publish({ running: true, port });
        // The window may have gone elsewhere, or a rule been saved, while it started.
        await this.projectChanged();
        await routes.point(deviceIds, port);
        return this.publish({});
      } catch (error) {
        // It may have got far: a device would be led to nobody.
        await routes.putAllBack().catch(() => {});
        await core.proxyStop().catch(() => {});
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
    return this.turns.next(async () => {
      await this.host.routes.putAllBack();
      if (this.host.routes.trouble !== null) this.publish({});
    });
  }

  /** A device that is about to be switched off gets its own settings back first: it would keep ours. */
  letGo(deviceId: string): Promise<void> {
    return this.turns.next(async () => {
      await this.host.routes.letGo(deviceId);
      this.publish({});
    });
  }

  /** The engine had to be started again by itself. What was under way has ended with the one before. */
  restarted(port: number | null): void {
    const lost = this.flows
      .list()
      .flows.filter(
        ({ state, durationMs, client }) => state !== 'failed' && durationMs === null && client?.kind !== 'import',
      );
    this.#hear(lost.map((flow) => ({ ...flow, state: 'failed', error: LOST, paused: null, pausedBy: null })));
    if (port === null) {
      const error = 'The proxy has stopped and could not be started again.';
      // Devices led to it would have no internet.
      void this.recover().then(() => this.publish({ running: false, port, error }));
    } else this.publish({ running: true, port, error: 'The proxy had stopped and was started again.' });
  }

  async setRecording(on: boolean): Promise<ProxyStatus> {
    await this.host.core.proxySetRecording(on);
    return this.publish({ recording: on });
  }

  /** One loop from the first start on. */
  #pump(): void {
    this.#pumping ??= (async () => {
      while (!this.#isOver) {
        const rows = await this.host.core.proxyNext(POLL_MS).catch(() => null);
        if (rows === null) await sleep(AFTER_FAILURE_MS, undefined, { ref: false });
        if (!rows?.length || this.#isOver) continue;
        this.#hear(rows.filter(({ unlisted }) => !unlisted).map(toFlow));
        for (const row of rows) void this.#answerScript(row);
        const awaited = this.#holding.rules.some(({ enabled, action }) => enabled && action.type === 'script');
        if (!awaited) await sleep(FRAME_MS, undefined, { ref: false });
      }
    })();
  }

  #hear(flows: readonly Flow[]): void {
    if (flows.length === 0) return;
    this.flows.update(flows);
    this.#tell(flows);
  }

  /** The page hears as fast as it draws; what changes several times meanwhile is told once. */
  #tell(flows: readonly Flow[]): void {
    for (const flow of flows) this.#news.set(flow.id, flow);
    this.#telling ??= (async () => {
      while (this.#news.size > 0 && !this.#isOver) {
        const news = [...this.#news.values()];
        this.#news.clear();
        await Promise.race([this.host.tellFlows(news), sleep(PATIENCE_MS, undefined, { ref: false })]);
      }
      this.#telling = null;
    })();
  }

  /** A request that a script's rule holds goes on as the script leaves it; others wait for a person or an agent. */
  async #answerScript({ id, paused, pausedBy, scripted }: FlowRow): Promise<void> {
    const hold = `${id} ${paused} ${pausedBy}`;
    if (!paused || !scripted || this.#scripting.has(hold)) return;
    this.#scripting.add(hold);
    try {
      // The engine may know a rule a moment earlier.
      const script = this.#scriptOf(pausedBy) ?? (await this.#saves.next(async () => this.#scriptOf(pausedBy)));
      const detail = script && (await this.detail(id));
      // Deleted meanwhile, or of the project that was left: the app would wait for nobody.
      if (!detail) return void (await this.resume(id, { type: 'continue' }));
      const say = (level: ProxyLogEntry['level'], text: string) =>
        this.host.log({ ruleId: script.id, flowId: id, level, text, at: Date.now() });
      const made = await this.host.scripts.runScript(script, paused, detail, say);
      const resumed = await this.resume(id, made);
      if (resumed.ok || made.type === 'continue') return;
      say('error', resumed.error);
      await this.resume(id, { type: 'continue' });
    } finally {
      this.#scripting.delete(hold);
    }
  }

  #scriptOf(ruleId: string | undefined): { id: string; code: string } | null {
    const rule = this.#holding.rules.find(({ id }) => id === ruleId);
    return rule?.action.type === 'script' ? { id: rule.id, code: rule.action.code } : null;
  }

  // Requests

  async detail(id: number): Promise<FlowDetail | null> {
    const detail = await this.host.core.proxyDetail(id);
    return detail && { ...detail, summary: toFlow(detail.summary) };
  }

  /** Answers which are held, and stay. */
  async clear(): Promise<number[]> {
    // An engine that has died holds none.
    const ids = await this.host.core.proxyClear().catch(() => []);
    const held = new Set(ids);
    for (const id of this.#news.keys()) if (!held.has(id)) this.#news.delete(id);
    this.flows.clear(held);
    return ids;
  }

  async remove(ids: number[]): Promise<void> {
    await this.host.core.proxyRemove(ids).catch(() => {});
    for (const id of ids) this.#news.delete(id);
    this.flows.remove(ids);
  }

  restore(ids: number[]): Promise<number> {
    return this.host.core.proxyRestore(ids);
  }

  /** Hosts whose certificate an app refused are read again. */
  forgetRefusals(): Promise<void> {
    return this.host.core.proxyForgetRefusals();
  }

  search(text: string): Promise<number[]> {
    return this.host.core.proxySearch(text);
  }

  /** @param repository of the agent that asks; without a word, that of the window */
  replay(id: number, repository?: string): Promise<Outcome<{ id: number }>> {
    return this.#sent(() => this.host.core.proxyReplay(id, repository));
  }

  send(request: SendRequest, repository?: string): Promise<Outcome<{ id: number }>> {
    return this.#sent(() => this.host.core.proxySend(request, repository));
  }

  async #sent(send: () => Promise<number>): Promise<Outcome<{ id: number }>> {
    try {
      // Nobody tells a proxy that rests which folder is in the window.
      if (!this.#status.running) await this.#applyHere();
      const id = await send();
      this.#pump();
      return { ok: true, id };
    } catch (error) {
      return failed(error);
    }
  }

  async resume(id: number, action: ResumeAction): Promise<Outcome> {
    try {
      await this.host.core.proxyResume(id, action);
      return { ok: true };
    } catch (error) {
      return failed(error);
    }
  }

  /** Answers how many requests the file holds. */
  saveHar(ids: number[], path: string, version: string): Promise<number> {
    return this.host.core.proxySaveHar(ids, path, version);
  }

  async loadHar(path: string, folder: string | null): Promise<HarRead> {
    this.#pump();
    return this.host.core.proxyLoadHar(path, await ownerOf(folder));
  }

  async dispose(): Promise<void> {
    this.#isOver = true;
    void this.host.routes.leave().catch(() => {});
    await this.turns.next(async () => {
      await this.host.routes.putAllBack({ quits: true });
      if (this.#status.running) await this.host.core.proxyStop();
    });
  }
}

const LOST = 'The proxy stopped while it was under way.';

const failed = (error: unknown) => ({ ok: false, error: (error as Error).message }) as const;

type Holding = { project: string; rules: readonly ProxyRule[] };

const nameOf = (project: string) => basename(project) || 'no project';

/** What to say when one project's rules make way for another's; null when nobody could miss any. */
function handedOver(before: Holding, now: Holding): string | null {
  if (before.project === now.project) return null;
  const [lost, won] = [before, now].map(({ rules }) => rules.filter(({ enabled }) => enabled).length) as [
    number,
    number,
  ];
  const counted = (count: number) => (count === 1 ? 'The rule' : `The ${count} rules`);
  const holds = `${counted(won)} of ${nameOf(now.project)} ${won === 1 ? 'holds' : 'hold'} now.`;
  if (lost === 0) return won === 0 ? null : holds;
  const ended = `${counted(lost)} of ${nameOf(before.project)} no longer ${lost === 1 ? 'holds' : 'hold'}.`;
  return `${ended} ${won === 0 ? `${nameOf(now.project)} has none on.` : holds}`;
}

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
