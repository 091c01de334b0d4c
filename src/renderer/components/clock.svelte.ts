import { createSubscriber } from 'svelte/reactivity';

const read = () => Date.now() / 1000;

/** A time that all who read it share, as old as one tick (ms) at most; without readers it stands still. */
function clock(tick: number): () => number {
  let now = 0;
  let isFollowed = false;
  const follow = createSubscriber((update) => {
    isFollowed = true;
    now = read();
    const timer = setInterval(() => ((now = read()), update()), tick);
    return () => {
      isFollowed = false;
      clearInterval(timer);
    };
  });
  return () => {
    follow();
    if (!isFollowed) now = read();
    return now;
  };
}

/** In seconds since 1970. All that shows an age reads the same time, half a minute old at most: so it shows the same. */
export const secondsNow = clock(30_000);

/** The same for what is but seconds old. */
export const secondsLately = clock(15_000);

/** The same for what is counted aloud while it goes on. */
export const secondsRunning = clock(1_000);
