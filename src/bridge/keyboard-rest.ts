let lastKey = -Infinity;
addEventListener('keydown', () => (lastKey = performance.now()), { capture: true, passive: true });

/** Settles once no key was pressed for so long. */
export async function keyboardRests(ms: number): Promise<void> {
  for (let left = ms; left > 0; left = lastKey + ms - performance.now()) {
    await new Promise((resolve) => setTimeout(resolve, left));
  }
}
