import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Desktop } from '../../desktop/desktop.ts';
import { SharedSettings } from './shared-settings.ts';

test('two programs on one profile lose none of their settings, and take nothing else', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'settings-'));
  const start = async () => {
    let offered = '';
    const desktop = { folders: { profile }, setFact: (_name: string, text: string) => (offered = text) };
    const settings = new SharedSettings(desktop as unknown as Desktop);
    await settings.restore();
    return { settings, offered: () => JSON.parse(offered) };
  };
  const [one, other] = [await start(), await start()];
  await one.settings.change({ 'tarvik.theme': 'light', 'tarvik.keymap': '{}', 'tarvik.layout': 'x', 'tarvik.skin': 7 });
  await other.settings.change({ 'tarvik.autosave': 'off', 'tarvik.keymap': null });
  expect(one.offered()).toEqual({ 'tarvik.theme': 'light', 'tarvik.keymap': '{}' });
  expect((await start()).offered()).toEqual({ 'tarvik.theme': 'light', 'tarvik.autosave': 'off' });

  for (const nonsense of ['', '[]', '"x"', 'null']) {
    writeFileSync(join(profile, 'settings.json'), nonsense);
    expect((await start()).offered(), nonsense).toEqual({});
  }
  await one.settings.change('nonsense');
});
