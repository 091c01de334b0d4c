import { expect, test } from 'vitest';
import type { Docks } from './docks.svelte.ts';
import type { AppState } from '../state/app-state.svelte.ts';
import { newApp } from '../state/testing.ts';

/** What is open, as one word: docks with their views, the panel with its view and size. */
function look(app: AppState): string {
  const left = app.docks.leftVisible ? app.docks.leftView : '-';
  const right = app.docks.rightVisible ? app.docks.rightView : '-';
  return `${left} ${right} ${app.sections.panelVisible ? `${app.sections.bottomView}:${app.docks.panelZoom}` : '-'}`;
}

const side = (view: Parameters<Docks['toggleSide']>[0]) => (app: AppState) => app.docks.toggleSide(view);
const bottom = (view: Parameters<Docks['toggleBottom']>[0]) => (app: AppState) => app.docks.toggleBottom(view);
const zoom = (size: Parameters<Docks['setPanelZoom']>[0]) => (app: AppState) => app.docks.setPanelZoom(size);
const hide = (app: AppState) => app.docks.hideActiveToolWindow();

test.each<[string, ((app: AppState) => unknown)[], string]>([
  ['a button shows its view', [side('files')], 'worktrees files -'],
  ['and hides it', [side('files'), side('files')], 'worktrees - -'],
  ['another view of the dock takes its place', [side('files'), side('commit')], 'worktrees commit -'],
  ['a full panel hides the docks', [side('files'), bottom('run'), zoom('full')], '- - run:full'],
  ['and gives them back', [side('files'), bottom('run'), zoom('full'), zoom('split')], 'worktrees files run:split'],
  ['closing it does too', [bottom('run'), zoom('full'), bottom('run')], 'worktrees - -'],
  ['it comes back small', [bottom('run'), zoom('full'), bottom('run'), bottom('git')], 'worktrees - git:split'],
  ['a view asked for shrinks it', [bottom('run'), zoom('full'), side('files')], 'worktrees files run:center'],
  ['and is never hidden by that', [bottom('run'), zoom('full'), side('worktrees')], 'worktrees - run:center'],
  ['hide: the panel used last', [side('files'), bottom('run'), hide], 'worktrees files -'],
  ['hide: the dock used last', [bottom('run'), side('files'), hide], 'worktrees - run:split'],
  ['hide: then the other dock', [side('files'), hide, hide], '- - -'],
  ['hide: after the panel only the right dock', [side('files'), bottom('run'), hide, hide, hide], 'worktrees - -'],
  ['an agent brings its view up', [bottom('git'), (app) => app.docks.openLedgraForAgent()], 'worktrees - run:split'],
])('%s', (_, steps, expected) => {
  localStorage.clear();
  const app = newApp();
  for (const step of steps) step(app);
  expect(look(app)).toBe(expected);
});

test('an agent leaves a log that the developer holds still as it is', () => {
  const app = newApp();
  app.docks.toggleBottom('run');
  app.appLog.paused = true;
  app.docks.openLedgraForAgent();
  expect(app.appLog.paused).toBe(true);
  app.docks.toggleBottom('git');
  app.docks.toggleBottom('run');
  expect(app.appLog.paused).toBe(false);
});
