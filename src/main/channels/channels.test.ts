import { expect, test } from 'vitest';
import { tarvikOver } from '../../bridge/tarvik.ts';
import type { Desktop } from '../../desktop/desktop.ts';
import { behindTheObject, channels } from '../../shared/channels.ts';
import { declarationsOf } from '../../shared/channels/kinds.ts';
import { buildRoot } from '../root.ts';
import { handlersOver, registerChannels } from './channels.ts';
import { isUnfinished } from './handlers.ts';
import { memoryPair } from './memory-pair.ts';

const root = buildRoot({ page: null, folders: { profile: '/nowhere' } } as unknown as Desktop);

test('every channel is there once, and the object reaches them all', () => {
  const { channels: registry, wire, handlers, receivers } = memoryPair();
  registerChannels(registry, root);
  expect([handlers.size, receivers.size]).toEqual([195, 47]);

  const members = [...declarationsOf(channels)].map(([member]) => member);
  const object = tarvikOver(wire, 'linux');
  expect(functionsOf(object).sort()).toEqual(members.sort());
  expect([...functionsOf(object), 'platform']).toHaveLength(276);

  const sendable = [...declarationsOf({ ...channels, ...behindTheObject })].flatMap(([, entry]) =>
    entry.kind === 'request' || entry.kind === 'message' ? [entry.channel] : [],
  );
  expect(sendable.sort()).toEqual([...handlers.keys(), ...receivers.keys()].sort());
});

test('channels whose service is still to come', () => {
  const waiting = functionsOf(handlersOver(root), isUnfinished);
  if (waiting.length) console.log(`${waiting.length} channels wait for their service: ${waiting.join(', ')}`);
});

function functionsOf(tree: object, wanted: (member: object) => boolean = () => true, path = ''): string[] {
  return Object.entries(tree).flatMap(([name, member]) => {
    if (typeof member === 'function') return wanted(member) ? [path + name] : [];
    return typeof member === 'object' ? functionsOf(member, wanted, `${path}${name}.`) : [];
  });
}
