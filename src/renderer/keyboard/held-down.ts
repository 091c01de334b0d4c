/** A key that is held down presses itself again and again: that says nothing more. */
let isHeld = false;

function note({ repeat }: KeyboardEvent): void {
  isHeld = repeat;
  // Its end may be heard by another window.
  if (repeat) setTimeout(() => (isHeld = false));
}

// Before all else that listens for keys.
addEventListener('keydown', note, true);

/** Runs for a press, and not for those that follow while the key is held. */
export const once = (run: () => unknown) => () => (isHeld ? undefined : run());
