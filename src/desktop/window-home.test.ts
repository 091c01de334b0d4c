import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { type Whereabouts, WindowHome } from './window-home.ts';

const at = (root: string): Whereabouts => ({ root, name: root, project: root.split('-')[0]! });

test('a start finds the tabs of its project, in whichever order windows are opened', async () => {
  const place = join(mkdtempSync(join(tmpdir(), 'home-')), 'browser');
  const start = (root?: string) => new WindowHome(place, root === undefined ? null : at(root));
  const one = start('/a');
  const two = start('/b');
  await one.note(Promise.resolve(at('/a')), true);
  await two.note(Promise.resolve(at('/b')), true);
  await two.note(Promise.resolve(at('/a')), false);
  await one.note(Promise.resolve(at('/c')), false);
  await two.note(Promise.resolve(at('/d-topic')), true);
  // Back in front.
  await one.note(Promise.resolve(at('/c')), false);
  for (const home of [one, two]) home.release();

  const days: [opened: (string | undefined)[], homes: string[], shown: (string | null)[]][] = [
    [
      ['/b', '/a'],
      ['browser-2', 'browser'],
      [null, null],
    ],
    // It had tabs in the first one only, whoever had it open last.
    [
      ['/a', '/b'],
      ['browser', 'browser-2'],
      [null, null],
    ],
    // What is new, or open already, takes nobody's tabs: those may be wanted next.
    [
      ['/a', '/a', '/new', '/b'],
      ['browser', 'browser-3', 'browser-4', 'browser-2'],
      [null, null, null, null],
    ],
    [
      ['/d', '/a'],
      ['browser-2', 'browser'],
      [null, null],
    ],
    [
      [undefined, undefined, undefined],
      ['browser', 'browser-2', 'browser-3'],
      [null, null, null],
    ],
  ];
  for (const [opened, homes, shown] of days) {
    const windows = opened.map(start);
    expect(windows.map(({ folder }) => basename(folder))).toEqual(homes);
    expect(windows.map(({ root }) => root)).toEqual(shown);
    for (const home of windows) home.release();
  }

  // The last project had its tabs elsewhere: that window has to be told.
  const next = start('/d-topic');
  await next.note(Promise.resolve(at('/a')), false);
  next.release();
  const last = start();
  expect([basename(last.folder), last.root]).toEqual(['browser', '/a']);
  last.release();

  // Each new one with a folder of its own, but not for ever.
  const homes = new Set<string>();
  for (let number = 0; number < 40; number++) {
    const one = start(`/project${number}`);
    await one.note(Promise.resolve(at(`/project${number}`)), true);
    one.release();
    homes.add(one.folder);
  }
  expect(homes.size).toBe(16);

  // Half a list, as a full disk leaves it.
  writeFileSync(`${place}-projects.json`, readFileSync(`${place}-projects.json`, 'utf8').slice(0, 40));
  expect(basename(start('/b').folder)).toBe('browser');
});
