import '../state/testing.ts';
import { expect, test, vi } from 'vitest';
import { app } from '../state/app.ts';
import { runGlobalAction } from './global-actions.ts';

test('a key that is held takes back one step, and stops one task', () => {
  const acts = [vi.spyOn(app.history, 'undo'), vi.spyOn(app.runs, 'stopRunningTask')];
  for (const act of acts) act.mockResolvedValue();
  for (const repeat of [false, true, true]) {
    dispatchEvent(new KeyboardEvent('keydown', { key: 'z', repeat }));
    runGlobalAction('edit.undo');
    runGlobalAction('run.stop');
  }
  for (const act of acts) expect(act).toHaveBeenCalledOnce();
});
