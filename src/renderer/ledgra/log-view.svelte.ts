/** What the head of the log's tool window and its body share. */
import type { HeadAction } from '../docks/head-actions.ts';
import { keys } from '../keymap/keys.ts';
import { app } from '../state/app.ts';
import { logTools } from './log-tools.svelte.ts';

type Bar = 'find' | 'filter';

/** The checkout whose bars these are. */
export const logKey = () => app.folder.workspace?.rootPath ?? '';

let wanted = $state<Bar | null>(null);

/** The bar that was just asked for, once: its field takes the keyboard. */
export function takeWanted(bar: Bar): boolean {
  if (wanted !== bar) return false;
  wanted = null;
  return true;
}

export function openBar(bar: Bar): void {
  logTools.set(logKey(), bar === 'find' ? { finding: true } : { filtering: true });
  wanted = bar;
}

export function closeBar(bar: Bar): void {
  logTools.set(logKey(), bar === 'find' ? { finding: false } : { filtering: false });
}

export function logActions(): HeadAction[] {
  const { finding, filtering } = logTools.of(logKey());
  const empty = app.tasks.activeConsoleEmpty;
  const { stoppable } = app.tasks;
  const stop: HeadAction[] = [];
  const ending = (id: string) => ({ label: `Stop ${app.tasks.nameOf(id)}`, run: () => app.tasks.cancelTask(id) });
  if (stoppable.length === 1) {
    stop.push({ icon: 'stop', key: 'stop', tone: 'danger', ...ending(stoppable[0]!) });
  } else if (stoppable.length > 1) {
    const menu = () => app.tasks.stoppable.map(ending);
    stop.push({ icon: 'stop', key: 'stop', tone: 'danger', label: 'Stop…', menu });
  } else if (app.appLog.app !== null) {
    const label = `Stop following ${app.appLog.app}`;
    // Not red: nothing of the developer's would end.
    stop.push({ icon: 'stop', key: 'stop', label, run: () => app.appLog.pause() });
  }
  return [
    {
      icon: 'search',
      label: 'Find in output',
      shortcut: keys('mod+f'),
      pressed: finding,
      disabled: empty,
      run: () => (finding ? closeBar('find') : openBar('find')),
    },
    {
      icon: 'filter',
      label: 'Show only lines containing',
      pressed: filtering,
      disabled: empty && !filtering,
      run: () => (filtering ? closeBar('filter') : openBar('filter')),
    },
    ...stop,
    { icon: 'to-end', label: 'Scroll to end', disabled: empty, run: () => app.tasks.followActiveConsole() },
    { icon: 'clear', label: 'Clear console', disabled: empty, run: () => app.tasks.clearActiveConsole() },
  ];
}
