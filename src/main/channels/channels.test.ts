import { expect, test } from 'vitest';
import { tarvikOver } from '../../bridge/tarvik.ts';
import type { Desktop } from '../../desktop/desktop.ts';
import { behindTheObject, channels } from '../../shared/channels.ts';
import { declarationsOf } from '../../shared/channels/kinds.ts';
import { WindowSketch } from '../frame/window-sketch.ts';
import { buildRoot } from '../root.ts';
import { Theme } from '../theme/theme.ts';
import { handlersOver, registerChannels } from './channels.ts';
import { fakeWire } from './fake-wire.ts';

const desktop = { page: null, on() {}, folders: { profile: '/nowhere', home: '/nowhere' } } as unknown as Desktop;
const root = buildRoot(desktop, { theme: new Theme(desktop), sketch: new WindowSketch(desktop) });

test('every channel is there once, and the object reaches them all', () => {
  const { channels: registry, wire, handlers, receivers } = fakeWire();
  registerChannels(registry, root);

  const members = [...declarationsOf(channels)].map(([member]) => member);
  const object = tarvikOver(wire, 'linux');
  expect(functionsOf(object).sort()).toEqual([...members, 'at'].sort());

  const sendable = [...declarationsOf({ ...channels, ...behindTheObject })].flatMap(([, entry]) =>
    entry.kind === 'request' || entry.kind === 'message' ? [entry.channel] : [],
  );
  expect(sendable.sort()).toEqual([...handlers.keys(), ...receivers.keys()].sort());
});

test('what is asked at a folder says so, beside its arguments', async () => {
  const { channels: registry, wire } = fakeWire();
  const asked: unknown[][] = [];
  registry.handle('git:checkout', ({ folder }, ...args) => void asked.push([folder, ...args]));
  const object = tarvikOver(wire, 'linux');
  await object.git.checkout('main');
  await object.at('/a').at('/b').git.checkout('main');
  await object.at('/a').git.checkout('main');
  expect(asked).toEqual([
    [undefined, 'main'],
    ['/b', 'main'],
    ['/a', 'main'],
  ]);
});

const NAMES = Array.from({ length: 100 }, (_, index) => `${index}.ts`);

test.each<[member: string, sent: unknown[], reached: unknown[] | null]>([
  ['startDevice', ['android:1', 'true'], ['devices.startDevice', 'android:1', false]],
  ['setEmulatorsInside', [1], ['devices.setEmulatorsInside', false]],
  ['selectVariant', [7], ['workspace.setSelectedVariant', null]],
  ['setFavourite', ['/a', 'false'], ['folderLists.setFavourite', '/a', false]],
  ['setFavourite', ['a', true], ['folderLists.favourites']],
  ['readFile', ['/a', 'yes', '/b'], ['native.readFile', '/a', false, undefined]],
  ['files.paste', [['/a'], '/b', true], ['native.paste', ['/a'], '/b', true]],
  ['findFilesNamed', [[3, null, ...NAMES]], ['native.findFilesNamed', [expect.anything()], NAMES.slice(0, 64), 5]],
  ['terminal.create', ['src', {}], ['terminals.create', expect.anything(), undefined]],
  ['setTheme', ['Dark'], null],
  ['edit.fallback', ['undo'], null],
  ['openLink', [{}], ['desktop.openLink', '']],
])('%s takes %j for what it is worth', async (member, sent, reached) => {
  const calls: unknown[][] = [];
  const handler = member.split('.').reduce<any>((group, name) => group[name], handlersOver(recorder(calls)));
  await handler.apply({ page: recorder([]) }, sent);
  expect(calls[0] ?? null).toEqual(reached);
});

/** Services that do nothing but note how they are called. */
function recorder(calls: unknown[][], path = ''): any {
  return new Proxy(() => {}, {
    get: (_, name) => (name === 'then' ? undefined : recorder(calls, path ? `${path}.${String(name)}` : String(name))),
    apply: (_, __, args) => {
      if (path !== 'native') calls.push([path, ...args]);
      return recorder(calls, path);
    },
  });
}

function functionsOf(tree: object, path = ''): string[] {
  return Object.entries(tree).flatMap(([name, member]) => {
    if (typeof member === 'function') return [path + name];
    return typeof member === 'object' ? functionsOf(member, `${path}${name}.`) : [];
  });
}
