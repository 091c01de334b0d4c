import type { Attachment } from 'svelte/attachments';

const STEP_MS = 400;
const STEPS = ['1', '0.7', '0.4', '0.7'];

const pulsing = new Set<HTMLElement>();
let clock = 0;

function step(): void {
  if (document.hidden) return;
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
  const opacity = isStill ? '' : STEPS[Math.floor(Date.now() / STEP_MS) % STEPS.length]!;
  for (const element of pulsing) if (element.checkVisibility()) element.style.opacity = opacity;
}

/**
 * Something is under way: it fades a little and comes back, all with one clock. No endless animation, for the browser
 * prepares sixty frames a second while one runs, also where `steps()` leaves nearly all of them as they were.
 */
export const pulse: Attachment<HTMLElement> = (element) => {
  if (pulsing.size === 0) clock = window.setInterval(step, STEP_MS);
  pulsing.add(element);
  // Else each step would be painted anew.
  element.style.willChange = 'opacity';
  return () => {
    pulsing.delete(element);
    element.style.opacity = element.style.willChange = '';
    if (pulsing.size === 0) clearInterval(clock);
  };
};
