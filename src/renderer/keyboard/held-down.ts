/** A key that is held down presses itself again and again: that says nothing more. */
let isHeld = false;

/** What answers an agent, or stops it. */
const DECISIVE = ['Enter', 'Escape'];
/** Presses of one of them with less than that (ms) between them are one act: whoever goes on so has not looked. */
const SERIES = 500;
/** What they began on, and when the last one was pressed; no key: in a question's frame, which hears its keys itself. */
let series: { key?: string; on: EventTarget | null; last: number } = { on: null, last: -Infinity };
let isInFrame = false;

function note(event: KeyboardEvent): void {
  const { key, repeat, timeStamp, target } = event;
  isHeld = repeat;
  // Its end may be heard by another window.
  if (repeat) setTimeout(() => (isHeld = false));
  if (!event.isTrusted) return;
  if (!DECISIVE.includes(key)) return endSeries();
  const goesOn = (series.key ?? key) === key && (repeat || timeStamp - series.last < SERIES);
  series = { key, on: goesOn ? series.on : target, last: timeStamp };
  // What the press has led to, be it a question or a text, is not for the same one. Nor is what a button shows next.
  const hasLedHere = target !== series.on;
  const isStray = repeat
    ? hasLedHere || target instanceof HTMLButtonElement
    : hasLedHere && key === 'Enter' && (series.on === null || isText(target));
  if (!isStray) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** There a second Enter writes over what was found, and that is saved. A terminal knows itself whether an agent reads. */
const isText = (target: EventTarget | null): boolean =>
  target instanceof HTMLTextAreaElement && target.closest('.xterm') === null;

const endSeries = (): void => void (series.last = -Infinity);

// Before all else that listens for keys.
addEventListener('keydown', note, true);
addEventListener('pointerdown', endSeries, true);
// Words may come without a key, as from whoever dictates.
addEventListener('input', endSeries, true);
addEventListener('blur', () => (isInFrame = document.activeElement instanceof HTMLIFrameElement));
addEventListener('focus', ({ timeStamp }) => isInFrame && (series = { on: null, last: timeStamp }));

/** Runs for a press, and not for those that follow while the key is held. */
export const once = (run: () => unknown) => () => (isHeld ? undefined : run());

/** It is the second half of a double press, whose first one has only led here. */
export const hasJustLedHere = ({ key, target, isTrusted }: KeyboardEvent): boolean =>
  isTrusted && DECISIVE.includes(key) && target !== series.on;
