import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Desktop } from '../../desktop/desktop.ts';
import { Theme } from './theme.ts';

class Window extends EventEmitter {
  folders: { profile: string };
  theme = '';
  background = '';

  constructor(
    profile: string,
    private systemIsDark: boolean,
  ) {
    super();
    this.folders = { profile };
  }

  get dark(): boolean {
    return this.theme === 'system' ? this.systemIsDark : this.theme === 'dark';
  }
}

test('the window opens on the ground of the stored theme, and follows the system where that is the choice', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'theme-'));
  const file = join(profile, 'theme.json');
  const open = async (systemIsDark = false) => {
    const desktop = new Window(profile, systemIsDark);
    const theme = new Theme(desktop as unknown as Desktop);
    await theme.restore();
    return { desktop, theme };
  };

  expect((await open()).desktop).toMatchObject({ theme: 'dark', background: '#090a0b' });
  for (const broken of ['', '{"mode":"Dark"}', '[]', 'null']) {
    writeFileSync(file, broken);
    expect((await open()).desktop.theme, broken).toBe('dark');
  }
  rmSync(file);
  const { theme } = await open();
  await theme.choose('dark');
  expect(existsSync(file)).toBe(false);
  await theme.choose('system');
  expect(readFileSync(file, 'utf8')).toBe('{\n  "mode": "system"\n}');
  expect((await open(true)).desktop.background).toBe('#090a0b');
  expect((await open(false)).desktop.background).toBe('#eef0f3');
});
