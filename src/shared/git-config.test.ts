import { expect, test } from 'vitest';
import { configPairs, configVariables } from './git-config.ts';

test('settings handed to git go behind those that are there', () => {
  const inherited = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'user.name', GIT_CONFIG_VALUE_0: 'Ada' };
  expect(configVariables([...configPairs(inherited), ['core.fsmonitor', 'false']])).toEqual({
    ...inherited,
    GIT_CONFIG_COUNT: '2',
    GIT_CONFIG_KEY_1: 'core.fsmonitor',
    GIT_CONFIG_VALUE_1: 'false',
  });
  expect(configPairs({ GIT_CONFIG_COUNT: 'many' })).toEqual([]);
});
