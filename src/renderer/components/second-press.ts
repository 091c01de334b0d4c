/**
 * The second press of a double click belongs to what the first one was on, whatever that has brought under the pointer:
 * there it does nothing, and the first control, if it is still there, gets its double click. Nor does a button act once
 * more: by then it may decide about something that nobody has read, or take back what the first press did. Those that one
 * presses again and again, as the next match or a phone's volume, say so with `data-steps`. Whoever imports this file has
 * it; it comes before all that listens for presses.
 */

/** So soon (ms) and so near (px) a press is the second half of a double click. */
const SOON = 500;
const NEAR = 5;

/** Their own field follows the caret. */
const EDITORS = '.xterm, .monaco-editor';
const CONTROLS = 'button, a, input, textarea, select, label, summary, [role], [tabindex], [contenteditable]';
const STEPS = '[data-steps]';
const ROWS = '.list-row, [role="tab"], [role="option"], [role="treeitem"]';

type Press = { control: Element; at: number; x: number; y: number; button: number };
let first: Press | null = null;
/** The newest one, whatever it was. */
let last: Press | null = null;
/** The press under way is the second half of a double click. */
let isSecond = false;
/** It is for `first`, and not for what it has hit. */
let strayed = false;
/** It has hit the very same. */
let isAgain = false;

export const isSecondPress = (): boolean => isSecond;

const controlAt = (target: EventTarget | null) =>
  target instanceof Element
    ? (target.closest(EDITORS) ?? target.closest(CONTROLS) ?? target)
    : document.documentElement;

/** People close several tabs, or go through a list, by quick clicks in one place. A tick is for the row that was seen. */
function isOneKind(one: Element, other: Element): boolean {
  if (one === other) return true;
  if (one.tagName !== other.tagName || one.getAttribute('role') !== other.getAttribute('role')) return false;
  if (one.matches('input')) return false;
  if (one.matches(ROWS)) return other.matches(ROWS);
  const name = (control: Element) => (control as HTMLElement).title || control.textContent;
  return name(one) !== '' && name(one) === name(other);
}

function press(event: PointerEvent): void {
  const { timeStamp: at, clientX: x, clientY: y, button, target } = event;
  isSecond =
    first !== null &&
    first.button === button &&
    at - first.at < SOON &&
    Math.abs(x - first.x) <= NEAR &&
    Math.abs(y - first.y) <= NEAR;
  const control = controlAt(target);
  strayed = isSecond && !isOneKind(first!.control, control);
  isAgain = isSecond && first!.control === control;
  last = { control, at, x, y, button };
  if (strayed) event.stopImmediatePropagation();
  else first = last;
}

/** Whether the first press has done it. Another row, which has come there since, is meant, too. */
function isDone(control: Element): boolean {
  return control.matches('button, a') && !control.matches(STEPS) && (isAgain || !control.matches(ROWS));
}

/** The browser counts for itself: what it takes for a press of its own is one. */
function swallow(event: MouseEvent): void {
  if (event.type === 'mousedown' && event.detail === 1) first = last;
  if (event.detail < 2 || !event.isTrusted || !(strayed || isDone(controlAt(event.target)))) return;
  // The keyboard, too, stays where the first press has led.
  event.preventDefault();
  if (strayed || event.type === 'click') event.stopImmediatePropagation();
  if (!strayed) return;
  if (event.type !== 'mouseup' || event.detail !== 2 || event.button !== 0 || !first) return;
  const { control } = first;
  const { clientX, clientY } = event;
  // A long list may draw its rows anew, and scroll to the chosen one, in the frames that follow.
  const give = (frames: number): void => {
    const there = control.isConnected ? control : control.id ? document.getElementById(control.id) : null;
    if (there) there.dispatchEvent(new MouseEvent('dblclick', { bubbles: true, detail: 2, clientX, clientY }));
    else if (frames > 0) requestAnimationFrame(() => give(frames - 1));
  };
  give(10);
}

/** A question is a page of its own, laid over all of this one: of a double click on its answer the second press comes here. */
function answered({ data, source, timeStamp: at }: MessageEvent): void {
  const question = document.querySelector<HTMLIFrameElement>('.dialogs iframe');
  if (!question || source !== question.contentWindow || !Array.isArray(data)) return;
  const [x, y, button] = data;
  first = last = { control: question, at, x, y, button };
}

if (parent === window) addEventListener('message', answered);
else addEventListener('pointerdown', ({ x, y, button }) => parent.postMessage([x, y, button], '*'), true);
addEventListener('pointerdown', press, true);
for (const type of ['mousedown', 'mouseup', 'click', 'auxclick', 'dblclick'] as const) {
  addEventListener(type, swallow, true);
}
