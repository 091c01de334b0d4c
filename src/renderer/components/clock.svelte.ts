import { createSubscriber } from 'svelte/reactivity';

const TICK = 30_000;
const follow = createSubscriber((update) => {
  const timer = setInterval(update, TICK);
  return () => clearInterval(timer);
});

/** In seconds since 1970. What shows an age reads it again every half a minute. */
export function secondsNow(): number {
  follow();
  return Date.now() / 1000;
}
