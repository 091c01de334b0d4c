/** The column of device screens: which it shows, in which order, and how wide it is. Nothing here changes its arguments. */
import { DEVICE_WIDTH_DEFAULT, DEVICE_WIDTH_MIN } from '../panes/stored-layout.ts';

export interface ScreenColumn {
  /** Of devices, by their ids; a closed column keeps them. */
  readonly screens: readonly string[];
  readonly open: boolean;
}

const without = (screens: readonly string[], id: string) => screens.filter((other) => other !== id);

export const showScreen = ({ screens }: ScreenColumn, id: string): ScreenColumn => ({
  screens: screens.includes(id) ? screens : [...screens, id],
  open: true,
});

/** Its device has stopped, or it is shown elsewhere now. */
export function removeScreen({ screens, open }: ScreenColumn, id: string): ScreenColumn {
  const left = without(screens, id);
  return { screens: left, open: open && left.length > 0 };
}

/** Somebody closed it while its device runs: the last one closes the column and is there when that opens again. */
export function hideScreen(column: ScreenColumn, id: string): ScreenColumn {
  if (!column.screens.includes(id)) return column;
  return column.screens.length === 1 ? { ...column, open: false } : removeScreen(column, id);
}

/** What a column shows that opens again: what it had, as far as that runs, and then what nobody sees otherwise. */
export function reopened(
  screens: readonly string[],
  running: ReadonlySet<string>,
  hidden: readonly string[],
): string[] {
  return [...new Set([...screens.filter((id) => running.has(id)), ...hidden])];
}

/** Each screen keeps the width it had. Null: nobody has sized the column yet. */
export function widthFor(width: number | null, before: number, after: number): number | null {
  if (width === null || before === 0 || after === 0 || before === after) return width;
  return Math.max(DEVICE_WIDTH_MIN, Math.round((width * after) / before));
}

/** As wide as a picture is that fills the height. */
export function fittedWidth(
  picture: { width: number; height: number },
  room: { height: number; chrome: number; most: number },
): number {
  if (picture.width <= 0 || picture.height <= 0 || room.height <= 0) return DEVICE_WIDTH_DEFAULT;
  const fitted = (room.height * picture.width) / picture.height + room.chrome;
  return Math.round(Math.min(Math.max(fitted, DEVICE_WIDTH_MIN), Math.max(room.most, DEVICE_WIDTH_MIN)));
}
