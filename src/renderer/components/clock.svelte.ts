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

const secondsRunning = clock(1_000);

/** How long it is since then, counted aloud: "1:24", from an hour on "1:02:05". */
export function elapsedSince(start: number): string {
  const seconds = Math.max(0, Math.floor(secondsRunning() - start / 1000));
  const two = (part: number) => String(part).padStart(2, '0');
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}
