/** A key that is held down presses itself again and again: that says nothing more. */
let isHeld = false;

/** What answers an agent, or stops it. */
const DECISIVE = ['Enter', 'Escape'];
/** Presses of one of them with less than that (ms) between them are one act: whoever goes on so has not looked. */
const SERIES = 500;
/**
 * What they began on, with this key and with either, and when the last one was pressed; no key: in a question's frame, which
 * hears its keys itself.
 */
type Series = { key?: string; on: EventTarget | null; first: EventTarget | null; last: number };
let series: Series = { on: null, first: null, last: -Infinity };
let isInFrame = false;

/** What a held key began on. */
let heldOn: EventTarget | null = null;
/** Brackets go through the tabs on a Mac. */
const MOVING = /^(?:Arrow.*|Page.*|Home|End|Tab|[[\]{}])$/;
const DELETING = ['Delete', 'Backspace'];
const WRITTEN_INTO = 'input, textarea, [contenteditable], [role="application"], .monaco-editor, .xterm';

/**
 * What has closed a tab, or deleted a row, would go on with the next one, or with the words in the text behind it. Whoever
 * goes through tabs or a list goes on.
 */
function goesTooFar({ key, target, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  if (MOVING.test(key)) return false;
  const deletes = DELETING.includes(key);
  if (target !== heldOn) return deletes || ctrlKey || altKey || metaKey;
  return deletes && !(target instanceof Element && target.closest(WRITTEN_INTO));
}

function note(event: KeyboardEvent): void {
  const { key, repeat, timeStamp, target } = event;
  isHeld = repeat;
  // Its end may be heard by another window.
  if (repeat) setTimeout(() => (isHeld = false));
  else heldOn = target;
  if (!event.isTrusted) return;
  if (!DECISIVE.includes(key)) {
    endSeries();
    if (repeat && goesTooFar(event)) stop(event);
    return;
  }
  const isQuick = repeat || timeStamp - series.last < SERIES;
  const goesOn = isQuick && (series.key ?? key) === key;
  series = { key, on: goesOn ? series.on : target, first: isQuick ? series.first : target, last: timeStamp };
  // What the press has led to, be it a question or a text, is not for the same one. Nor is what a button shows next.
  const hasLedHere = target !== series.on;
  const isStray = repeat
    ? hasLedHere || target instanceof HTMLButtonElement
    : key === 'Enter' && (hasLedHere ? series.on === null || isText(target) : goesOn && isDone(target));
  if (isStray) stop(event);
}

function stop(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** As for a double click. */
const isDone = (target: EventTarget | null): boolean =>
  target instanceof HTMLButtonElement && !target.matches('[data-steps]');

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
addEventListener('focus', ({ timeStamp }) => isInFrame && (series = { on: null, first: null, last: timeStamp }));

/** Runs for a press, and not for those that follow while the key is held. */
export const once = (run: () => unknown) => () => (isHeld ? undefined : run());

/**
 * It comes right behind a press that has only led here, be it the second half of a double one, or the Enter of somebody who
 * has just closed a dialog, and not read what an agent asks behind it.
 */
export const hasJustLedHere = ({ key, target, isTrusted }: KeyboardEvent): boolean =>
  isTrusted && DECISIVE.includes(key) && target !== series.first;
