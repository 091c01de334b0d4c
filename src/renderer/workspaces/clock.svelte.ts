import { app } from '../state/app.ts';

/** "1:24", from an hour on "1:02:05". */
export function elapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const two = (part: number) => String(part).padStart(2, '0');
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}

/** The time that ages are counted to: it goes on only while some subagent works. */
class Clock {
  #now = $state(Date.now());

  since(start: number): string {
    return elapsed(this.#now - start);
  }

  /** As long as the panel is there; call it in an effect. */
  run(): (() => void) | void {
    if (app.subagents.running.size === 0) return;
    const tick = () => (this.#now = Date.now());
    tick();
    const timer = setInterval(tick, 1000);
    return () => clearInterval(timer);
  }
}

export const clock = new Clock();
