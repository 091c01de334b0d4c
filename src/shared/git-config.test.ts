import { expect, test } from 'vitest';
import { safeGitConfig } from './git-config.ts';

test('settings handed to git go behind those that are there', () => {
  expect(safeGitConfig({})).toMatchObject({ GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'core.fsmonitor' });
  const inherited = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'user.name', GIT_CONFIG_VALUE_0: 'Ada' };
  expect(safeGitConfig(inherited)).toEqual({
    ...inherited,
    GIT_CONFIG_COUNT: '2',
    GIT_CONFIG_KEY_1: 'core.fsmonitor',
    GIT_CONFIG_VALUE_1: 'false',
  });
  expect(safeGitConfig({ GIT_CONFIG_COUNT: 'many' })).toMatchObject({ GIT_CONFIG_COUNT: '1' });
});
