import { expect, test } from 'vitest';
import type { AppState } from './app-state.svelte.ts';
import { newApp } from './testing.ts';

/** What is open, as one word: docks with their views, the panel with its view and size. */
function look(app: AppState): string {
  const left = app.leftVisible ? app.leftView : '-';
  const right = app.rightVisible ? app.rightView : '-';
  return `${left} ${right} ${app.panelVisible ? `${app.bottomView}:${app.panelZoom}` : '-'}`;
}

const side = (view: Parameters<AppState['toggleSide']>[0]) => (app: AppState) => app.toggleSide(view);
const bottom = (view: Parameters<AppState['toggleBottom']>[0]) => (app: AppState) => app.toggleBottom(view);
const zoom = (size: Parameters<AppState['setPanelZoom']>[0]) => (app: AppState) => app.setPanelZoom(size);
const hide = (app: AppState) => app.hideActiveToolWindow();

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
  ['an agent brings its view up', [bottom('git'), (app) => app.openLedgraForAgent()], 'worktrees - run:split'],
])('%s', (_, steps, expected) => {
  localStorage.clear();
  const app = newApp();
  for (const step of steps) step(app);
  expect(look(app)).toBe(expected);
});

test('an agent leaves a log that the developer holds still as it is', () => {
  const app = newApp();
  app.toggleBottom('run');
  app.appLogPaused = true;
  app.openLedgraForAgent();
  expect(app.appLogPaused).toBe(true);
  app.toggleBottom('git');
  app.toggleBottom('run');
  expect(app.appLogPaused).toBe(false);
});
