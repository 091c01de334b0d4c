/**
 * Letters that an input method or a dead key has begun in a field for what is on its way (`TypedAhead`): they can only be
 * ended there, so what comes waits for them.
 */

/** Whoever has begun one and goes no further keeps nothing from coming for longer (ms). */
const PATIENCE = 3_000;

const begun = new Set<Promise<void>>();

/** Answers what ends it. */
export function beginLetters(): () => void {
  let end = () => {};
  const ended = new Promise<void>((resolve) => (end = resolve));
  begun.add(ended);
  return () => {
    begun.delete(ended);
    end();
  };
}

export async function lettersEnded(): Promise<void> {
  if (begun.size === 0) return;
  await Promise.race([Promise.all(begun), new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
}
