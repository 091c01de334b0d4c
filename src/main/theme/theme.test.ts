import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Desktop } from '../../desktop/desktop.ts';
import { Theme } from './theme.ts';

test('the window opens in the stored theme, and in dark colours where none is to be had', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'theme-'));
  const file = join(profile, 'theme.json');
  const open = async () => {
    const desktop = { folders: { profile }, theme: '' };
    const theme = new Theme(desktop as unknown as Desktop);
    await theme.restore();
    return { desktop, theme };
  };

  expect((await open()).desktop).toMatchObject({ theme: 'dark' });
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
  expect((await open()).desktop.theme).toBe('system');
});
