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

const press = (view: Parameters<Docks['toggle']>[0]) => (app: AppState) => app.docks.toggle(view);
const zoom = (size: Parameters<Docks['setPanelZoom']>[0]) => (app: AppState) => app.docks.setPanelZoom(size);
const at = (view: string) => (app: AppState) => (app.keyboard.at = view);
const hide = (app: AppState) => app.docks.hideActiveToolWindow();

test.each<[string, ((app: AppState) => unknown)[], string]>([
  ['a button shows its view', [press('files')], 'worktrees files -'],
  ['and hides it', [press('files'), press('files')], 'worktrees - -'],
  ['another view of the dock takes its place', [press('files'), press('commit')], 'worktrees commit -'],
  ['a full panel hides the docks', [press('files'), press('run'), zoom('full')], '- - run:full'],
  ['and gives them back', [press('files'), press('run'), zoom('full'), zoom('split')], 'worktrees files run:split'],
  ['closing it does too', [press('run'), zoom('full'), press('run')], 'worktrees - -'],
  ['it comes back small', [press('run'), zoom('full'), press('run'), press('git')], 'worktrees - git:split'],
  ['a view asked for shrinks it', [press('run'), zoom('full'), press('files')], 'worktrees files run:center'],
  ['and is never hidden by that', [press('run'), zoom('full'), press('worktrees')], 'worktrees - run:center'],
  ['hide: the panel used last', [press('files'), press('run'), hide], 'worktrees files -'],
  ['hide: the dock used last', [press('run'), press('files'), hide], 'worktrees - run:split'],
  ['hide: where the keyboard is', [press('files'), press('run'), at('files'), hide], 'worktrees - run:split'],
  ['hide: then the other dock', [press('files'), hide, hide], '- - -'],
  ['hide: after the panel only the right dock', [press('files'), press('run'), hide, hide, hide], 'worktrees - -'],
  ['an agent brings its view up', [press('git'), (app) => app.docks.showForAgent('run')], 'worktrees - run:split'],
])('%s', (_, steps, expected) => {
  localStorage.clear();
  const app = newApp();
  for (const step of steps) step(app);
  expect(look(app)).toBe(expected);
});
