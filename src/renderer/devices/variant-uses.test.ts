import { expect, test } from 'vitest';
import type { VariantInfo } from '../../shared/devices.ts';
import { countUse, variantDetail, variantGroups, variantLabel } from './variant-uses.ts';

const variant = (id: string, more: Partial<VariantInfo>): VariantInfo => ({
  id,
  name: id,
  providerId: 'android',
  providerLabel: 'Android',
  runnable: true,
  ...more,
});
const ALL = [
  variant('freeDebug', { module: 'app', flavor: 'free', buildType: 'debug' }),
  variant('paidDebug', { module: 'app', flavor: 'paid', buildType: 'debug' }),
  variant('debug', { module: 'wear', buildType: 'debug' }),
  variant('Harbor', { providerId: 'apple', providerLabel: 'Apple', scheme: 'Harbor', configuration: 'Release' }),
];

test.each([
  ['', {}, ['app: freeDebug paidDebug', 'wear: debug', 'Harbor: Harbor']],
  ['', { debug: 3, paidDebug: 1 }, ['wear: debug', 'app: paidDebug freeDebug', 'Harbor: Harbor']],
  ['DEBUG  app', {}, ['app: freeDebug paidDebug']],
  ['release paid', {}, []],
])('the menu for "%s" after %j', (query, uses, groups) => {
  const found = variantGroups(ALL, uses, query);
  expect(found.map(({ title, rows }) => `${title}: ${rows.map(({ id }) => id).join(' ')}`)).toEqual(groups);
});

test('a variant is named as its tools name it', () => {
  const labels = (variants: VariantInfo[]) => variants.map((each) => variantLabel(each, variants));
  expect(labels(ALL)).toEqual(['freeDebug', 'paidDebug', 'debug', 'Harbor / Release']);
  const named = (module: string, runnable = true) => variant('debug', { module, runnable });
  expect(labels([named('app'), named('core', false)])).toEqual(['debug', 'core: debug']);
  expect(labels([named('app'), named('wear')])).toEqual(['app: debug', 'wear: debug']);
  expect(ALL.map(variantDetail)).toEqual(['free · debug', 'paid · debug', 'debug', 'Release']);
});

test('a variant picked for the first time counts, however many others do', () => {
  const full = Object.fromEntries(Array.from({ length: 50 }, (_, at) => [`v${at}`, 50 - at]));
  const once = countUse(full, 'new');
  expect([Object.keys(once).length, once['new'], once['v49']]).toEqual([50, 1, undefined]);
  expect(countUse(countUse(once, 'new'), 'new')['new']).toBe(3);
});
