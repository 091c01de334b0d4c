import { mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import * as http from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, onTestFinished, vi } from 'vitest';
import { scratchFolder, scratchRepository } from '../../core/git/scratch-repository.ts';
import { fromHar } from '../../hosts/proxy/har.ts';
import { writeHar } from '../../hosts/proxy/har-file.ts';
import { ProxyEngine } from '../../hosts/proxy/proxy-engine.ts';
import type { Flow, ProxyRule, ProxySettings, ProxyStatus } from '../../shared/proxy.ts';
import { JsonFile } from '../profile/json-file.ts';
import type { DeviceRoutes } from './device-routes.ts';
import { FlowBook } from './flow-book.ts';
import { moveProxyFolder } from './move-proxy-folder.ts';
import { normalizeSettings, readStored } from './proxy-settings.ts';
import { ProxyService } from './proxy-service.ts';
import { RootCertificate } from './root-certificate.ts';
import { ScriptRules } from './scripts/script-rules.ts';

const folder = mkdtempSync(join(tmpdir(), 'tarvik-proxy-'));
const server = http.createServer((request, response) => response.end(`for ${request.url}`));
let origin = '';
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());

const rule = (id: string, url: string): ProxyRule => ({
  ...{ id, name: ' ', enabled: true, method: null, url, regex: false },
  action: { type: 'mock', status: 200, headers: [], body: id },
});

function open({ place = folder, point = async () => {}, engine = new ProxyEngine(0, writeHar) } = {}) {
  const statuses: ProxyStatus[] = [];
  const told: Flow[] = [];
  let project = '/one';
  const service = new ProxyService({
    core: engine,
    settings: new JsonFile(join(place, 'settings.json'), readStored),
    certificate: new RootCertificate(place, null, () => engine.proxyCreateCa()),
    // No device is led here: the requests are the composer's.
    routes: {
      ...{ targets: [], trouble: null },
      ...{ point, putAllBack: async () => {}, leave: async () => {} },
    } as Partial<DeviceRoutes> as DeviceRoutes,
    folder: () => project,
    loopbackDevice: true,
    publish: (status) => statuses.push(status),
    tellFlows: async (flows) => told.push(...flows),
    tellSettings: () => {},
    log: () => {},
    scripts: new ScriptRules(() => ({ run: async () => null, end: async () => {} })),
  });
  return { service, statuses, told, moveTo: (root: string) => ((project = root), service.projectChanged()) };
}

test('each project has its own rules, whichever is in the window when they are saved', async () => {
  const { service, statuses, told, moveTo } = open();
  const settings = (...rules: ProxyRule[]): ProxySettings => ({ decryptAll: true, hosts: [], rules });
  expect(await service.saveSettings('/two', settings(rule('second', `${origin}/*`)))).toEqual({ ok: true });
  await service.start([]);
  expect(statuses.at(-1)).toMatchObject({ running: true, port: expect.any(Number) });
  const ask = async () => {
    const sent = await service.send({ method: 'GET', url: `${origin}/a`, headers: [], body: null });
    if (!sent.ok) throw new Error(sent.error);
    await expect.poll(() => service.flows.get(sent.id)?.state).toBe('done');
    return (await service.detail(sent.id))!.response!.text;
  };
  expect(await ask()).toBe('for /a');
  await moveTo('/two');
  expect(await ask()).toBe('second');
  expect(told.at(-1)).toMatchObject({ mocked: true, rules: [`${origin}/*`], remote: null });

  const broken: [Partial<ProxyRule>, RegExp][] = [
    [{ url: '(', regex: true }, /expression/],
    [{ action: { type: 'mock', status: 101, headers: [], body: '' } }, /^An answer’s status/],
    [{ action: { type: 'mock', status: 200, headers: [{ name: 'a b', value: '' }], body: '' } }, /^“a b” cannot/],
    [{ action: { type: 'headers', request: [{ name: 'a', value: '☃' }], response: [] } }, /^The header a holds/],
    [{ action: { type: 'mapRemote', url: 'http://' } }, /no web address/],
  ];
  for (const [part, error] of broken) {
    const saved = await service.saveSettings('/two', settings({ ...rule('x', '*'), ...part }));
    expect(saved).toEqual({ ok: false, error: expect.stringMatching(error) });
  }
  expect((await service.settings('/two')).rules.map(({ id }) => id)).toEqual(['second']);

  // A project's worktree goes by the same rules.
  const shop = scratchRepository();
  shop.commit('first', { a: '' });
  const worktree = join(scratchFolder(), 'fix');
  shop.git('worktree', 'add', '--quiet', worktree);
  // What an older version kept for it alone holds for a project that has nothing, and else waits there.
  const stored = new JsonFile(join(folder, 'settings.json'), readStored);
  const rulesOf = async (root: string) => (await service.settings(root)).rules.map(({ id }) => id);
  const keepOld = (old: ProxySettings) =>
    stored.update(({ projects }) => ({ projects: { ...projects, [worktree]: old } }));
  await keepOld({ ...settings(rule('old', '*')), decryptAll: false, hosts: ['a.example'] });
  expect(await rulesOf(worktree)).toEqual(['old']);
  await keepOld(settings(rule('older', '*'), rule('old', 'again')));
  await service.settings(worktree);
  expect(await service.settings(shop.root)).toEqual({
    decryptAll: false,
    hosts: ['a.example'],
    rules: [rule('old', '*'), { ...rule('older', '*'), enabled: false }],
  });
  await service.saveSettings(worktree, settings());
  expect(await rulesOf(worktree)).toEqual([]);
  await moveTo(worktree);
  await service.saveSettings(shop.root, settings({ ...rule('shop', `${origin}/*`), name: 'Shop ' }));
  expect(await rulesOf(worktree)).toEqual(['shop']);
  expect(await ask()).toBe('shop');
  expect(told.at(-1)!.rules).toEqual(['Shop']);

  const file = join(folder, 'saved.har');
  const ids = service.flows.list().flows.map(({ id }) => id);
  expect(await service.saveHar([...ids, 999], file, '1.0.0')).toBe(3);
  // It is full of tokens.
  expect(statSync(file).mode & 0o077).toBe(0);
  const { log } = JSON.parse(readFileSync(file, 'utf8'));
  expect(log.entries[1]).toMatchObject({
    request: { url: `${origin}/a` },
    response: { status: 200, content: { text: 'second' } },
  });
  expect(fromHar(readFileSync(file, 'utf8'))).toMatchObject([
    { responseBody: 'for /a' },
    { responseBody: 'second' },
    { responseBody: 'shop' },
  ]);
  expect(() => fromHar('{"log":{}}')).toThrow('This is not a HAR file');
  await service.dispose();

  // Somebody renames that folder.
  const { rules } = await service.settings('/two');
  await service.projectMoved('/two', '/three');
  expect([(await service.settings('/three')).rules, (await service.settings('/two')).rules]).toEqual([rules, []]);
});

test('a start that fails late leaves nothing running behind a window that says so', async () => {
  const { service, statuses } = open({
    async point() {
      throw new Error('No room.');
    },
  });
  expect(await service.start([])).toMatchObject({ running: false, port: null, error: 'No room.' });
  const { port } = statuses.find(({ running }) => running)!;
  await expect(fetch(`http://127.0.0.1:${port}`)).rejects.toThrow('fetch failed');
});

test('no rule holds that is in no list, and of those that end with the project in the window one hears', async () => {
  const place = mkdtempSync(join(tmpdir(), 'tarvik-proxy-'));
  const { service, statuses, moveTo } = open({ place });
  const settings = (...rules: ProxyRule[]): ProxySettings => ({ decryptAll: true, hosts: [], rules });
  const broken = { ...rule('odd', '('), regex: true };
  const projects = { '/two': settings(broken), '/three': settings({ ...rule('off', '*'), enabled: false }) };
  writeFileSync(join(place, 'settings.json'), JSON.stringify({ projects }));
  await service.start([]);
  const ask = async () => {
    const sent = await service.send({ method: 'GET', url: `${origin}/a`, headers: [], body: null });
    await expect.poll(() => sent.ok && service.flows.get(sent.id)?.state).toBe('done');
    return (await service.detail(sent.ok ? sent.id : 0))!.response!.text;
  };
  await service.saveSettings('/one', settings(rule('kept', '*/a')));
  const obstacle = join(place, `settings.json.${process.pid}`);
  mkdirSync(obstacle);
  const refused = await service.saveSettings('/one', settings(rule('unwritten', '*')));
  expect(refused).toEqual({ ok: false, error: expect.stringMatching(/^The rules could not be saved: /) });
  expect(await ask()).toBe('kept');

  await moveTo('/two');
  expect(statuses.at(-1)?.said).toMatch(/^The rules of two do not hold: .*expression/);
  expect(await ask()).toBe('for /a');
  await moveTo('/one');
  expect(statuses.at(-1)?.said).toBe('The rule of one holds now.');
  await moveTo('/three');
  expect(statuses.at(-1)?.said).toBe('The rule of one no longer holds. three has none on.');
  await service.dispose();
});

test("another program's HAR file gives its forms and messages too", () => {
  const request = { method: 'POST', url: 'https://shop.example/a', headers: [{ name: ':path', value: '/a' }] };
  const form = { mimeType: 'application/x-www-form-urlencoded', params: [{ name: 'who', value: 'a b' }] };
  const said = [
    { type: 'send', time: 1.5, opcode: 1, data: 'hi' },
    { type: 'receive', time: 2, opcode: 2, data: 'AAE=' },
    { type: 'receive', time: 1_700_000_000_000, opcode: 1, data: '' },
  ];
  const log = { entries: [{ request: { ...request, postData: form }, _webSocketMessages: said }, null] };
  expect(fromHar(`\uFEFF${JSON.stringify({ log })}`)).toEqual([
    expect.objectContaining({
      requestHeaders: [],
      requestBody: 'who=a+b',
      messages: [
        { outgoing: true, at: 1_500, kind: 'text', text: 'hi', base64: null, size: 2 },
        { outgoing: false, at: 2_000, kind: 'binary', text: null, base64: 'AAE=', size: 2 },
        { outgoing: false, at: 1_700_000_000_000, kind: 'text', text: '', base64: null, size: 0 },
      ],
    }),
  ]);
});

test('what was under way when the engine died has failed', async () => {
  const { service, told } = open();
  await service.start([]);
  const silent = http.createServer((_, response) => void response.write('a')).listen(0, '127.0.0.1');
  await new Promise((resolve) => silent.once('listening', resolve));
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/`;
  const sent = await service.send({ method: 'GET', url, headers: [], body: null });
  await expect.poll(() => told.at(-1)?.status).toBe(200);
  service.restarted(1);
  await expect
    .poll(() => told.at(-1))
    .toMatchObject({ id: sent.ok && sent.id, state: 'failed', error: expect.stringMatching(/stopped/) });
  // Nothing was under way this time; what comes next is told all the same.
  service.restarted(1);
  await service.send({ method: 'GET', url: `${origin}/next`, headers: [], body: null });
  await expect.poll(() => told.at(-1)).toMatchObject({ path: '/next', state: 'done' });
  silent.closeAllConnections();
  silent.close();
  await service.dispose();
});

test('scripts that hold a request one right after the other all let it go', async () => {
  const engine = new ProxyEngine();
  const resume = engine.proxyResume.bind(engine);
  // From its own program the news of the next hold may come before the answer.
  engine.proxyResume = async (...given) => {
    await resume(...given);
    await new Promise((resolve) => setTimeout(resolve, 30));
  };
  const { service } = open({ place: mkdtempSync(join(tmpdir(), 'tarvik-proxy-')), engine });
  const script = (id: string): ProxyRule => ({
    ...rule(id, '*'),
    action: { type: 'script', code: 'onRequest onResponse' },
  });
  const rules = [script('a'), script('b'), rule('answer', '*')];
  expect(await service.saveSettings('/one', { decryptAll: true, hosts: [], rules })).toEqual({ ok: true });
  await service.start([]);
  const sent = await Promise.all(
    Array.from({ length: 20 }, () => service.send({ method: 'GET', url: origin, headers: [], body: null })),
  );
  const states = () => new Set(sent.map((one) => one.ok && service.flows.get(one.id)?.state));
  await expect.poll(states).toEqual(new Set(['done']));
  await service.dispose();
});

test('what is stored may be anything', () => {
  const kept = { ...rule('a', 'x'), name: 'first' };
  expect(
    normalizeSettings({ decryptAll: 'no', hosts: ['a', 3], rules: [kept, { ...kept, name: 'again' }, { id: 'b' }] }),
  ).toEqual({
    ...{ decryptAll: true, hosts: ['a'], rules: [kept] },
  });
  expect(readStored([])).toEqual({ projects: {} });
});

test('the book keeps the newest, and wakes whoever waits', async () => {
  const book = new FlowBook();
  const flow = (id: number, more: Partial<Flow> = {}) =>
    ({ id, method: 'GET', url: `http://a/${id}`, client: null, status: null, error: null, ...more }) as Flow;
  const waits = book.waitFor({ client: 'pixel', failed: true }, 10_000);
  book.update(Array.from({ length: 3_001 }, (_, id) => flow(id + 1)));
  expect([book.get(1), book.list({ after: 3_001 })]).toEqual([null, { flows: [], last: 3_001 }]);
  // Taken back, the oldest are still the first to go.
  book.clear(new Set());
  book.update([flow(5_000)]);
  book.update(Array.from({ length: 3_000 }, (_, id) => flow(id + 1)));
  expect([book.get(1), book.get(5_000)]).toEqual([null, flow(5_000)]);
  book.update([flow(5, { status: 500, client: { kind: 'device', name: 'Pixel 9', id: null } })]);
  expect(await waits).toBe(true);
  expect(book.list({ filter: 'get HTTP://a/5', method: 'get' }).flows.map(({ id }) => id)).toContain(5);
  expect(await book.waitForChange(book.version, 0)).toBe(false);
});

test('a root outlives the run where the keyring keeps its key, and is not given up for a locked one', async () => {
  const place = join(folder, 'root');
  const secrets = new Map<string, string>();
  let isLocked = false;
  const keyring = {
    exists: async () => true,
    get: async (_: string, account: string) => {
      if (isLocked) throw new Error('declined');
      return secrets.get(account) ?? null;
    },
    set: async (_: string, account: string, secret: string) => void secrets.set(account, secret),
    delete: async () => {},
  };
  let made = 0;
  const next = () => new RootCertificate(place, keyring, async () => ({ cert: `cert ${++made}`, key: `key ${made}` }));
  const first = await next().authority();
  expect(await next().authority()).toEqual(first);
  isLocked = true;
  const today = next();
  expect([(await today.authority()).cert, readFileSync(today.path, 'utf8')]).toEqual(['cert 2', 'cert 2\n']);
  isLocked = false;
  expect(await next().authority()).toEqual(first);
});

test('a keyring that waits for the person is waited for, and the window says so', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const place = mkdtempSync(join(tmpdir(), 'tarvik-root-'));
  writeFileSync(join(place, 'tarvik-proxy.crt'), 'cert');
  let unlock = (_key: string) => {};
  const get = () => new Promise<string>((resolve) => (unlock = resolve));
  const keyring = { get, exists: async () => true, set: async () => {}, delete: async () => {} };
  const certificate = new RootCertificate(place, keyring, () => Promise.reject(new Error('It has one.')));
  const told: boolean[] = [];
  certificate.waits = (isWaiting) => told.push(isWaiting);
  const authority = certificate.authority();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toEqual([true]);
  unlock(Buffer.from('key').toString('base64url'));
  expect(await authority).toEqual({ cert: 'cert', key: 'key' });
  expect(readFileSync(certificate.path, 'utf8')).toBe('cert\n');
  expect(told).toEqual([true, false]);
});

test("an earlier version's folder is taken over", async () => {
  const profile = mkdtempSync(join(tmpdir(), 'tarvik-profile-'));
  expect(await moveProxyFolder(profile)).toBeNull();
  mkdirSync(join(profile, 'glimmet'));
  writeFileSync(join(profile, 'glimmet/tarvik-glimmet.crt'), 'x');
  expect(await moveProxyFolder(profile)).toMatch(/^glimmet-root-[0-9a-f]{16}$/);
  expect(await moveProxyFolder(profile)).toBeNull();
});
