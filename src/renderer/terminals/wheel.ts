import type { Terminal } from '@xterm/xterm';

const PIXELS_PER_LINE = 20;

/** With Alt held the wheel scrolls the lines above, also when the program in the terminal has taken the mouse. */
export function attachWheel(terminal: Terminal): void {
  terminal.attachCustomWheelEventHandler((event) => {
    if (!event.altKey || terminal.modes.mouseTrackingMode === 'none') return true;
    const lines =
      event.deltaMode === WheelEvent.DOM_DELTA_LINE
        ? Math.round(event.deltaY)
        : Math.round(event.deltaY / PIXELS_PER_LINE) || Math.sign(event.deltaY);
    if (lines) terminal.scrollLines(lines);
    event.preventDefault();
    return false;
  });
}
