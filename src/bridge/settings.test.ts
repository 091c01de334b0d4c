import { beforeEach, expect, test } from 'vitest';
import type { SettingChanges } from '../shared/settings.ts';
import { shareSettings } from './settings.ts';

let isHeard = true;

beforeEach(() => localStorage.clear());

/** Loads a page with these settings of the main process; answers what it told. */
function load(settings: Record<string, string>, open?: string): SettingChanges[] {
  const told: SettingChanges[] = [];
  shareSettings({ settings: JSON.stringify(settings), open }, (changes) => isHeard && told.push(changes) > 0);
  return told;
}

test('a new browser takes the settings and the open folder, and tells what is changed in it', () => {
  const told = load({ 'tarvik.daemons.stopOnQuit': 'off', 'tarvik.other': 'x' }, '/work');
  expect(['daemons.stopOnQuit', 'other', 'root.last'].map((name) => localStorage.getItem(`tarvik.${name}`))).toEqual([
    'off',
    null,
    '/work',
  ]);
  localStorage.setItem('tarvik.skin', 'terminal');
  dispatchEvent(new Event('blur'));
  dispatchEvent(new Event('blur'));
  expect(told).toEqual([{ 'tarvik.skin': 'terminal' }]);
});

test('what was changed here and not told yet stays, and what was changed elsewhere comes', () => {
  load({ 'tarvik.theme': 'light', 'tarvik.skin': 'terminal', 'tarvik.autosave': 'off' });
  localStorage.setItem('tarvik.theme', 'dark');
  localStorage.removeItem('tarvik.skin');
  const told = load({ 'tarvik.theme': 'light', 'tarvik.skin': 'terminal', 'tarvik.autosave': 'on' }, '/work');
  expect(told).toEqual([{ 'tarvik.theme': 'dark', 'tarvik.skin': null }]);
  const now = ['theme', 'skin', 'autosave', 'root.last'].map((name) => localStorage.getItem(`tarvik.${name}`));
  expect(now).toEqual(['dark', null, 'on', null]);
});

test('what was changed when nobody heard of it any more is told at the next start', () => {
  load({ 'tarvik.theme': 'light' });
  isHeard = false;
  localStorage.setItem('tarvik.theme', 'dark');
  dispatchEvent(new Event('blur'));
  isHeard = true;
  expect(load({ 'tarvik.theme': 'light' })).toEqual([{ 'tarvik.theme': 'dark' }]);
  expect(localStorage.getItem('tarvik.theme')).toBe('dark');
});

test('a page begins also where its memory of that is damaged', () => {
  for (const agreed of ['null', '{', '[]']) {
    localStorage.setItem('tarvik.settings.agreed', agreed);
    load({ 'tarvik.theme': 'light' });
    expect(localStorage.getItem('tarvik.theme')).toBe('light');
  }
});
