import { spawnSync } from 'node:child_process';

/** Where windows can be drawn; `silent` names a display that was meant but does not answer. */
export function findDisplay(): { usable: boolean; silent?: string } {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === 'darwin' || WAYLAND_DISPLAY) return { usable: true };
  if (!DISPLAY) return { usable: false };
  const { error, status } = spawnSync('xprop', ['-root', '_NET_SUPPORTING_WM_CHECK'], { timeout: 5_000 });
  // Without the program that asks, only trying can tell.
  const answers = status === 0 || (error as NodeJS.ErrnoException | undefined)?.code === 'ENOENT';
  return answers ? { usable: true } : { usable: false, silent: DISPLAY };
}
