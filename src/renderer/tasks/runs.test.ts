import { expect, test } from 'vitest';
import type { AppState } from '../state/app-state.svelte.ts';
import { newApp } from '../state/testing.ts';

test('Run waits for the window that is on its way, and runs nothing where that never comes', async () => {
  const ran: string[] = [];
  const root = () => app.folder.workspace!.rootPath;
  const app: AppState = newApp({
    getTasks: async () => [{ id: root(), name: 'dev', group: 'run', providerId: 'npm' }],
    runTask: async (id: string) => (ran.push(id), { ok: true }),
  });
  const come = (rootPath: string) => app.folder.moveTo({ rootPath } as AppState['folder']['workspace']);
  const setOut = (to: string) => {
    const target = { root: `/p/${to}`, name: to, row: `/p/${to}` };
    app.folder.setOut(target);
    return target;
  };
  come('/p/one');

  setOut('two');
  const first = app.runs.runPrimaryTask();
  expect(ran).toEqual([]);
  come('/p/two');
  await first;
  expect(ran).toEqual(['/p/two']);

  // It cannot be opened, or the window is sent elsewhere in between.
  for (const go of [(target: ReturnType<typeof setOut>) => app.folder.endMove(target), () => setOut('four')]) {
    const target = setOut('three');
    const run = app.runs.runPrimaryTask();
    go(target);
    await run;
    expect(app.notice.statusMessage).toBe('Nothing was started: the window is not in three.');
  }
  expect(ran).toEqual(['/p/two']);
});
