import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { adoptProfile } from './adopt-profile.ts';

test('an old profile is moved once, and used where it lies beside a new one', () => {
  const data = mkdtempSync(join(tmpdir(), 'data-'));
  const current = join(data, 'Tarvik');
  const previous = join(data, '@tarvik', 'desktop');
  expect(adoptProfile(data, current)).toBe(current);

  mkdirSync(previous, { recursive: true });
  writeFileSync(join(previous, 'theme.json'), '{}');
  expect(adoptProfile(data, current)).toBe(current);
  expect(existsSync(join(current, 'theme.json'))).toBe(true);
  expect(existsSync(join(data, '@tarvik'))).toBe(false);

  mkdirSync(previous, { recursive: true });
  expect(adoptProfile(data, current)).toBe(previous);
  expect(existsSync(current)).toBe(true);
});
