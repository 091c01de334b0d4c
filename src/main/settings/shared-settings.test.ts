import { mkdirSync, mkdtempSync, rmdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Desktop } from '../../desktop/desktop.ts';
import { SharedSettings } from './shared-settings.ts';

const newProfile = () => mkdtempSync(join(tmpdir(), 'settings-'));

async function start(profile: string) {
  let offered = '';
  const desktop = { folders: { profile }, setFact: (_name: string, text: string) => (offered = text) };
  const settings = new SharedSettings(desktop as unknown as Desktop);
  await settings.restore();
  return { settings, offered: () => JSON.parse(offered) };
}

test('two programs on one profile lose none of their settings, and take nothing else', async () => {
  const profile = newProfile();
  const [one, other] = [await start(profile), await start(profile)];
  await one.settings.change({ 'tarvik.theme': 'light', 'tarvik.keymap': '{}', 'tarvik.layout': 'x', 'tarvik.skin': 7 });
  await other.settings.change({ 'tarvik.autosave': 'off', 'tarvik.keymap': null });
  expect(one.offered()).toEqual({ 'tarvik.theme': 'light', 'tarvik.keymap': '{}' });
  expect((await start(profile)).offered()).toEqual({ 'tarvik.theme': 'light', 'tarvik.autosave': 'off' });

  for (const nonsense of ['', '[]', '"x"', 'null']) {
    writeFileSync(join(profile, 'settings.json'), nonsense);
    expect((await start(profile)).offered(), nonsense).toEqual({});
  }
  await one.settings.change('nonsense');
});

test('what was changed while the disk took nothing is written down later, and nothing else with it', async () => {
  const profile = newProfile();
  const [one, other] = [await start(profile), await start(profile)];
  await one.settings.change({ 'tarvik.theme': 'dark', 'tarvik.skin': 'panels', 'tarvik.autosave': 'on' });
  // Where the new content is written first.
  const inTheWay = join(profile, `settings.json.${process.pid}`);
  mkdirSync(inTheWay);
  const refused = [{ 'tarvik.theme': 'system' }, { 'tarvik.theme': 'light', 'tarvik.autosave': null }].map((changes) =>
    one.settings.change(changes),
  );
  expect((await Promise.allSettled(refused)).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  rmdirSync(inTheWay);
  await other.settings.change({ 'tarvik.skin': 'terminal' });
  await one.settings.stop();
  expect((await start(profile)).offered()).toEqual({ 'tarvik.theme': 'light', 'tarvik.skin': 'terminal' });
});
