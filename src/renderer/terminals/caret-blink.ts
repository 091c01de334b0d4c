/** Shown for as long as hidden, in milliseconds. */
const HALF_MS = 530;

/**
 * Lets the caret of the terminal in front blink, all of them with one clock. An endless animation in the styles would
 * have the browser draw sixty frames a second for it, for as long as the window stands open.
 */
export function blinkCaret(): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const { documentElement } = document;
  setInterval(() => {
    if (document.hasFocus()) documentElement.toggleAttribute('data-caret-away');
  }, HALF_MS);
}
