import { createSubscriber } from 'svelte/reactivity';

const TICK = 30_000;
const read = () => Date.now() / 1000;
let now = 0;
let isFollowed = false;
const follow = createSubscriber((update) => {
  isFollowed = true;
  now = read();
  const timer = setInterval(() => ((now = read()), update()), TICK);
  return () => {
    isFollowed = false;
    clearInterval(timer);
  };
});

/** In seconds since 1970. All that shows an age reads the same time, half a minute old at most: so it shows the same. */
export function secondsNow(): number {
  follow();
  if (!isFollowed) now = read();
  return now;
}
