import { expect, test } from 'vitest';
import { fileBadge } from './file-badge.ts';
import { iconName, languageIcon } from './language-icon.ts';

test.each([
  ['logo.SVG', 'picture', 'image'],
  ['build.gradle.kts', 'KT', 'gradle'],
  ['Dockerfile', 'D', 'docker'],
  ['Dockerfile.dev', null, 'docker'],
  ['.env', 'E', 'config'],
  ['.env.local', null, null],
  ['.bashrc', null, null],
  ['gradlew', null, 'shell'],
  ['Makefile', 'MK', null],
  ['archive.tar.gz', null, 'archive'],
  ['icon.icns', 'picture', null],
  ['ends.', null, null],
  ['constructor', null, null],
])('%s', (name, badge, picture) => {
  const drawn = fileBadge(name);
  expect([drawn.image ? 'picture' : drawn.text, iconName(name)]).toEqual([badge, picture]);
});

test('a picture missing on light ground is that of the dark set', () => {
  expect(languageIcon('a.kt', 'light')).not.toBe(languageIcon('a.kt', 'dark'));
  expect(languageIcon('.gitignore', 'light')).toBe(languageIcon('.gitignore', 'dark'));
  expect(languageIcon('notes', 'dark')).toBeNull();
});
