/**
 * Whether something was less than so long (ms) ago by the clock, which goes on while the machine sleeps. It may also be
 * set back: what lies ahead by then is old.
 */
export function isRecent(at: number, ms: number, now = Date.now()): boolean {
  return at <= now && now - at < ms;
}
