import { DEVICE_WIDTH_DEFAULT, DEVICE_WIDTH_MIN, PANEL_HEIGHT_MIN, SIDEBAR_WIDTH_MIN } from '../panes/stored-layout.ts';

/** What the panes keep, however far the regions around them are pulled open. */
const EDITOR_MIN_WIDTH = 320;
const EDITOR_MIN_HEIGHT = 140;

type FrameSizes = {
  leftWidth: number;
  rightWidth: number;
  /** Null: as wide as usual, for each device. */
  deviceWidth: number | null;
  /** Null: half the canvas. */
  panelHeight: number | null;
};
/** A size as it is drawn, and the most that its seam may make of it. */
type Fitted = { size: number; max: number };

/**
 * Cuts the chosen sizes down to the room there is. The choices themselves stay: a wider window gives them back.
 * @param docked of devices how many stand side by side
 */
export function fitFrame(
  canvas: { width: number; height: number },
  docked: { left: boolean; right: boolean; devices: number },
  chosen: FrameSizes,
): { left: Fitted; right: Fitted; device: Fitted; panel: Fitted } {
  const fit = (size: number, max: number): Fitted => ({ size: Math.min(size, max), max });
  const beside = canvas.width - EDITOR_MIN_WIDTH;
  const forDocks = beside - (docked.devices > 0 ? DEVICE_WIDTH_MIN : 0);
  const dock = (width: number, other: boolean) =>
    fit(width, Math.max(SIDEBAR_WIDTH_MIN, other ? Math.floor(forDocks / 2) : forDocks));
  const left = dock(chosen.leftWidth, docked.right);
  const right = dock(chosen.rightWidth, docked.left);
  const taken = (docked.left ? left.size : 0) + (docked.right ? right.size : 0);
  return {
    left,
    right,
    device: fit(
      chosen.deviceWidth ?? DEVICE_WIDTH_DEFAULT * Math.max(1, docked.devices),
      Math.max(DEVICE_WIDTH_MIN, beside - taken),
    ),
    panel: fit(
      chosen.panelHeight ?? Math.round(canvas.height / 2),
      Math.max(PANEL_HEIGHT_MIN, canvas.height - EDITOR_MIN_HEIGHT),
    ),
  };
}
