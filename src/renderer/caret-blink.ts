/** Shown for as long as hidden, in milliseconds. */
const HALF_MS = 530;
/** After so many halves without a key or a click the caret stays shown, as it does elsewhere on a desktop. */
const HALVES = 18;

/**
 * Lets the carets of terminals and editors blink, all with one clock, which begins anew with each key and click. It
 * rests with the person: every change has the browser draw the window, which costs more than all else that it does
 * while nobody uses it. For the same reason it is no endless animation, which would be drawn sixty times a second.
 */
export function blinkCaret(): void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const { documentElement } = document;
  let clock = 0;
  const stop = () => {
    clearInterval(clock);
    documentElement.removeAttribute('data-caret-away');
  };
  const begin = () => {
    stop();
    let halves = 0;
    clock = window.setInterval(() => {
      if (++halves > HALVES || !document.hasFocus()) stop();
      else documentElement.toggleAttribute('data-caret-away');
    }, HALF_MS);
  };
  for (const event of ['keydown', 'pointerdown', 'focus']) window.addEventListener(event, begin, true);
  begin();
}
