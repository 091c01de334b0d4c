import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { TerminalPlace } from './terminal-place.ts';

test('a shell hears the size of its terminal again after a picture of it came late', () => {
  let see = () => {};
  const observer = class {
    constructor(told: (entries: { isIntersecting: boolean }[]) => void) {
      see = () => told([{ isIntersecting: true }]);
    }
    observe() {}
    disconnect() {}
  };
  vi.stubGlobal('ResizeObserver', observer);
  vi.stubGlobal('IntersectionObserver', observer);
  const room = { cols: 80, rows: 30 };
  const terminal = new Terminal({ cols: 80, rows: 24 });
  // Nothing has a size here.
  vi.spyOn(FitAddon.prototype, 'proposeDimensions').mockImplementation(() => room);
  vi.spyOn(FitAddon.prototype, 'fit').mockImplementation(() => terminal.resize(room.cols, room.rows));
  onTestFinished(() => (vi.restoreAllMocks(), void vi.unstubAllGlobals()));

  const shell = { rows: 12 };
  const place = new TerminalPlace(terminal, () => (shell.rows = terminal.rows));
  place.show(document.createElement('div'));
  see();
  expect(shell.rows).toBe(30);
  // The picture is of the time before, and by now there is no more room than there was then.
  terminal.resize(80, 12);
  room.rows = 12;
  place.fitAnew();
  expect(shell.rows).toBe(12);
});
