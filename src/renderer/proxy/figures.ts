/** How the traffic's numbers read, and how its two halves share their width. */

export function formatDuration(ms: number | null): string {
  if (ms === null) return '';
  if (ms < 1000) return `${Math.round(ms)} ms`;
  return `${(ms / 1000).toFixed(ms < 10_000 ? 2 : 1)} s`;
}

/** The time of day, to the millisecond. */
export function formatTime(at: number): string {
  const date = new Date(at);
  const two = (part: number) => String(part).padStart(2, '0');
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':');
  return `${clock}.${String(date.getMilliseconds()).padStart(3, '0')}`;
}

export const LIST_MIN = 360;
export const DETAIL_MIN = 280;

/** Where there is no room for both, the detail has a little less than half, whatever it was given. */
export function detailWidth(total: number, wanted: number): number {
  if (total < LIST_MIN + DETAIL_MIN) return Math.max(0, Math.round(total * 0.45));
  return Math.round(Math.min(Math.max(wanted, DETAIL_MIN), total - LIST_MIN));
}
