/**
 * Somebody goes to a file, on to a line, and writes there, all before the file has come. The letters wait in a field
 * (`TypedAhead`). A key that is no letter would act on that field, or on nothing, and the letters after it be written
 * into the text: from the first such key on all wait here, and are pressed once more when the file is there.
 */
import { tick } from 'svelte';

/** A file that takes longer (ms) keeps nobody from the rest of the window. */
const PATIENCE = 5_000;
const DOUBLE = 400;
const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'];
/** What the field takes itself; Escape gives up what was asked for. */
const TAKEN = ['Enter', 'Tab', 'Backspace', 'Escape', 'Dead', 'Process', 'Unidentified'];

const fields = new Set<Element>();
/** How many fields are about to come for which all that is pressed is meant. */
let coming = 0;
/** Letters that a dead key or an input method has made of several presses wait among the other keys. */
type Composed = { text: string };
const held: (KeyboardEvent | Composed)[] = [];
/** The field in which they are being made, as it was before. */
let composing: { field: HTMLInputElement | HTMLTextAreaElement; value: string; start: number; end: number } | null =
  null;
let isPlaying = false;
let patience: ReturnType<typeof setTimeout> | undefined;
let lastShift: KeyboardEvent | null = null;

/** Somebody has gone on to something else. */
export const hasHeldKeys = (): boolean => held.length > 0;

/** While this field waits for a file, commands wait too. Answers what ends it. */
export function holdKeys(field: Element): () => void {
  fields.add(field);
  return () => {
    fields.delete(field);
    void play();
  };
}

/** All keys wait until then: they are for a field that is about to come. */
export async function holdUntil(isThere: Promise<unknown>): Promise<void> {
  coming++;
  await Promise.race([isThere.catch(() => {}), new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
  coming--;
  void play();
}

const isWithLetter = (event: KeyboardEvent): boolean =>
  event.getModifierState('AltGraph') || !(event.ctrlKey || event.altKey || event.metaKey);
export const isLetter = (event: KeyboardEvent): boolean => [...event.key].length === 1 && isWithLetter(event);
const isComposed = (press: KeyboardEvent | Composed): press is Composed => !('key' in press);
/** What the system says of a key that an input method has taken. */
const TAKEN_BY_METHOD = 229;
/** Pressed by a page it would bring nothing. */
const isPaste = ({ key, ctrlKey, metaKey }: KeyboardEvent) => (ctrlKey || metaKey) && key.toLowerCase() === 'v';

function isCommand(event: KeyboardEvent): boolean {
  const { key, shiftKey } = event;
  if (isLetter(event) || MODIFIERS.includes(key)) return false;
  return !TAKEN.includes(key) || !isWithLetter(event) || (key === 'Tab' && shiftKey);
}

const isHolding = () => held.length > 0 || isPlaying || coming > 0;

function take(event: KeyboardEvent): void {
  if (!event.isTrusted || event.isComposing || event.keyCode === TAKEN_BY_METHOD || isPaste(event)) return;
  if (!isHolding() && !begins(event)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  held.push(event);
}

/** Nobody can keep an input method from writing where the keyboard is: it is taken back there. */
function compose(event: Event): void {
  const { type, target } = event;
  if (type === 'compositionstart' && isHolding() && isField(target)) {
    const { value, selectionStart, selectionEnd } = target;
    composing = { field: target, value, start: selectionStart ?? value.length, end: selectionEnd ?? value.length };
  }
  if (!composing) return;
  event.stopImmediatePropagation();
  if (type !== 'compositionend') return;
  const { field, value, start, end } = composing;
  composing = null;
  field.value = value;
  field.setSelectionRange(start, end);
  held.push({ text: (event as CompositionEvent).data });
  if (held.length === 1) void play();
}

const isField = (target: EventTarget | null): target is HTMLInputElement | HTMLTextAreaElement =>
  target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;

function begins(event: KeyboardEvent): boolean {
  if (event.type !== 'keydown' || !fields.has(event.target as Element)) return false;
  const first = lastShift;
  lastShift = event.key === 'Shift' && !event.repeat ? event : null;
  const isDouble = first !== null && lastShift !== null && event.timeStamp - first.timeStamp < DOUBLE;
  if (!isDouble && !isCommand(event)) return false;
  if (isDouble) held.push(first);
  wait();
  return true;
}

function wait(): void {
  clearTimeout(patience);
  patience = setTimeout(() => play(true), PATIENCE);
}

async function play(isLate = false): Promise<void> {
  if (isPlaying || held.length === 0) return;
  isPlaying = true;
  let isWriting = false;
  for (let event; (event = held[0]); held.shift()) {
    const wasWriting = isWriting;
    isWriting = isComposed(event) || isLetter(event);
    // What the last command asked for, a dialog or the next file, and what the letters before this one brought.
    if (!wasWriting || !isWriting) await tick().then(() => new Promise((resolve) => setTimeout(resolve)));
    if (held[0] !== event) {
      isPlaying = false;
      return play(isLate);
    }
    if (coming > 0 || (fields.size > 0 && !isLate && !isComposed(event) && isCommand(event))) break;
    if (isComposed(event)) document.execCommand('insertText', false, event.text);
    else press(event);
  }
  isPlaying = false;
  if (held.length > 0) wait();
  else clearTimeout(patience);
}

function press(event: KeyboardEvent): void {
  const { type, key, code, keyCode, location, repeat, ctrlKey, shiftKey, altKey, metaKey } = event;
  const target = document.activeElement ?? document.body;
  const modifierAltGraph = event.getModifierState('AltGraph');
  const how = { key, code, location, repeat, ctrlKey, shiftKey, altKey, metaKey, modifierAltGraph };
  const once = (name: string, codes: KeyboardEventInit) =>
    target.dispatchEvent(
      new KeyboardEvent(name, { ...how, ...codes, bubbles: true, cancelable: true, composed: true }),
    );
  if (!once(type, { keyCode }) || type === 'keyup') return;
  if (isLetter(event)) {
    const charCode = key.codePointAt(0)!;
    if (once('keypress', { charCode, keyCode: charCode })) document.execCommand('insertText', false, key);
  } else if (isWithLetter(event)) {
    if (key === 'Enter' && target instanceof HTMLTextAreaElement) document.execCommand('insertText', false, '\n');
    else if (key === 'Enter' && target.matches('button, a')) (target as HTMLElement).click();
    else if (key === 'Backspace') document.execCommand('delete');
    else if (key === 'Delete') document.execCommand('forwardDelete');
  } else if (key.toLowerCase() === 'a' && target.matches('input, textarea')) {
    document.execCommand('selectAll');
  }
}

// Before all else that listens for keys.
addEventListener('keydown', take, true);
addEventListener('keyup', take, true);
for (const name of ['compositionstart', 'compositionupdate', 'beforeinput', 'input', 'compositionend']) {
  addEventListener(name, compose, true);
}
// Whoever clicks goes elsewhere, where nothing of it is meant to be.
addEventListener('pointerdown', () => (held.length = 0), true);
