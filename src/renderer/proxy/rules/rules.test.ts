import { expect, test, vi } from 'vitest';
import type { Outcome } from '../../../shared/outcome.ts';
import type { ProxySettings } from '../../../shared/proxy.ts';
import { readText } from '../../state/storage.ts';
import { newApp } from '../../state/testing.ts';

/** A window over a main process that keeps each project's rules, unless its disk is full. */
function open() {
  const kept = new Map<string, ProxySettings>();
  const disk = { full: false };
  let root = '';
  let tell: (project: string, settings: ProxySettings) => void;
  const proxy = {
    project: async () => root,
    settings: async () => kept.get(root) ?? { decryptAll: true, hosts: [], rules: [] },
    async saveSettings(settings: ProxySettings): Promise<Outcome> {
      await null;
      if (disk.full) return { ok: false, error: 'The disk is full.' };
      kept.set(root, settings);
      tell(root, settings);
      return { ok: true };
    },
    onSettings: (listener: typeof tell) => (tell = listener),
  };
  const start = () => {
    const app = newApp({ proxy });
    app.rules.start();
    const moveTo = async (next: string) => {
      root = next;
      app.folder.moveTo({ rootPath: next, name: next, projects: [], detectionMs: 0, taskPrefix: next });
      await vi.waitFor(() => expect(`/${app.rules.here.name}`).toBe(next));
    };
    return { app, moveTo };
  };
  return { start, disk };
}

test('what is typed of a rule stays with it: in its project, for its kind, and over its removal', async () => {
  const { start } = open();
  const { app, moveTo } = start();
  await moveTo('/shop');
  const shop = app.rules.here;
  await shop.begin('mock');
  const draft = shop.draft!;
  draft.rule.url = '*/pay';
  draft.mockHeaders = 'X-Half: ty';
  draft.touch();
  // A slip on the row of kinds, and back.
  draft.setKind('block');
  draft.setKind('headers');
  draft.requestEdits = 'Cookie';
  draft.setKind('mock');
  expect(draft.finished().action).toMatchObject({ status: 200, headers: [{ name: 'X-Half', value: 'ty' }] });
  draft.setKind('headers');
  expect(draft.finished().action).toMatchObject({ request: [{ name: 'Cookie', value: null }] });

  await moveTo('/bank');
  expect([app.rules.here.draft, app.rules.here.rules]).toEqual([null, []]);
  await moveTo('/shop');
  expect(app.rules.here.draft).toBe(draft);

  await shop.remove(draft.rule.id);
  expect([shop.draft, shop.rules]).toEqual([null, []]);
  expect(app.composer.prepareToClose()).toBe(true);
  await app.history.undo();
  expect([shop.draft, shop.rules.length]).toEqual([draft, 1]);
  await shop.saveDraft();
  expect(shop.rules).toMatchObject([{ url: '*/pay', enabled: true, action: { type: 'headers' } }]);
  // It is called by its address, until it has a name of its own.
  draft.rule.name = '*/pay';
  draft.setUrl('*/buy');
  expect(draft.finished()).toMatchObject({ name: '*/buy', url: '*/buy' });
  draft.rule.name = 'Buy';
  draft.setUrl('*/pay');
  expect(draft.finished()).toMatchObject({ name: 'Buy', url: '*/pay' });

  app.rules.open();
  shop.typeHosts('api.example');
  app.rules.close();
  await vi.waitFor(() => expect([shop.settings.hosts, shop.typedHosts]).toEqual([['api.example'], null]));
});

test('what cannot be saved says why and loses nothing', async () => {
  const { start, disk } = open();
  const { app, moveTo } = start();
  await moveTo('/shop');
  const { here } = app.rules;
  await here.begin('block');
  const draft = here.draft!;
  draft.rule.url = '*/pay';
  draft.touch();
  disk.full = true;
  for (const act of [
    () => here.saveDraft(),
    () => here.remove(draft.rule.id),
    () => here.setEnabled(here.rules[0]!, true),
  ]) {
    here.error = null;
    await act();
    expect([here.error, here.draft, draft.touched, draft.rule.enabled]).toEqual([
      'The disk is full.',
      draft,
      true,
      false,
    ]);
  }
  expect(app.notice.statusMessage).toBe('The disk is full.');
});

test('a window that closes asks for what was written, and a page that begins anew has it', async () => {
  const { start } = open();
  const { app, moveTo } = start();
  await moveTo('/shop');
  app.composer.start();
  expect(app.composer.prepareToClose()).toBe(true);
  await app.rules.here.begin('block');
  app.rules.here.draft!.rule.name = 'half a na';
  app.rules.here.draft!.touch();
  await app.composer.open();
  app.composer.written!.text.body = 'half a bo';
  app.composer.discard(app.composer.written!);
  expect(app.composer.unsent).toEqual([]);
  await app.history.undo();
  expect(app.composer.prepareToClose()).toBe(false);
  expect(app.notice.closeQuestion?.question.detail).toMatch(/^You wrote 1 request and 1 proxy rule and neither/);
  app.rules.here.typeHosts('api.exam');

  dispatchEvent(new Event('pagehide'));
  const next = start();
  next.app.composer.start();
  expect(next.app.composer.unsent.map(({ text }) => text.body)).toEqual(['half a bo']);
  expect(next.app.composer.prepareToClose()).toBe(false);
  await next.moveTo('/shop');
  const { here } = next.app.rules;
  here.edit(here.rules[0]!.id);
  expect(here.draft!.rule.name).toBe('half a na');
  expect(here.typedHosts?.text).toBe('api.exam');
  await here.saveHosts();
  expect([here.settings.hosts, readText('tarvik.proxy.hosts:/shop')]).toEqual([['api.exam'], null]);

  // Tarvik is killed a moment after the last letter.
  const stored = () => readText('tarvik.proxy.rules') ?? '';
  await vi.waitFor(() => expect(stored()).toContain('half a na'));
  expect(JSON.stringify({ ...localStorage })).not.toContain('half a bo');
  sessionStorage.clear();
  const last = start();
  await last.moveTo('/shop');
  const rules = last.app.rules.here;
  expect(rules.unsaved.map(({ rule }) => rule.name)).toEqual(['half a na']);
  // It was begun before, and is on from its first save.
  rules.edit(rules.rules[0]!.id);
  rules.draft!.setUrl('*/pay');
  await rules.saveDraft();
  expect(rules.rules).toMatchObject([{ name: 'half a na', url: '*/pay', enabled: true }]);
});

test('a rule goes as far as its key was pressed, however fast', async () => {
  const { app, moveTo } = open().start();
  await moveTo('/shop');
  const { here } = app.rules;
  for (const kind of ['mock', 'block', 'delay'] as const) await here.begin(kind);
  const { id } = here.rules[0]!;
  await Promise.all([here.move(id, 1), here.move(id, 1), here.move(id, 1)]);
  expect(here.rules.map(({ action }) => action.type)).toEqual(['block', 'delay', 'mock']);
});
