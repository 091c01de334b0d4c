/** Polls go on at a slower pace while the window is not the one being worked in. */
const BACKGROUND_MS = 15_000;
const ranAt = new Map<string, number>();

/** Whether a poll should let this turn pass; asked once per turn. */
export function outOfSight(poll: string): boolean {
  const now = performance.now();
  if (!document.hasFocus() && now - (ranAt.get(poll) ?? -Infinity) < BACKGROUND_MS) return true;
  ranAt.set(poll, now);
  return false;
}
