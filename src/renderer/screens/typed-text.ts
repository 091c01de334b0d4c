/** Text that comes to a screen at once: from the clipboard, or from whatever puts letters together. */

/** More is a log, not something to be typed: the device would be busy with it for minutes. */
export const LONGEST_TEXT = 10_000;
/** The longest piece that a device takes. */
const PIECE = 1_000;

/** What the browser offers to an element that it does not edit itself; its own types do not know it yet. */
interface TextSink extends EventTarget {
  readonly text: string;
  updateText(from: number, to: number, text: string): void;
  updateSelection(from: number, to: number): void;
  updateControlBounds(bounds: DOMRect): void;
  updateSelectionBounds(bounds: DOMRect): void;
}
declare const EditContext: (new () => TextSink) | undefined;

/**
 * Lines and pieces, each to be followed by the Enter key but the last. Copied lines mostly end in a line break, which
 * would send a form that is not yet filled in.
 */
export function linesToType(text: string): string[][] {
  const lines = text.replace(/\r\n?/g, '\n').replace(/\n$/, '').split('\n');
  return lines.map((line) => {
    const pieces = [''];
    for (const letter of line) {
      if (pieces.at(-1)!.length + letter.length > PIECE) pieces.push('');
      pieces[pieces.length - 1] += letter;
    }
    return pieces.filter(Boolean);
  });
}

/**
 * The browser takes the element for one that is written into. Input methods and dead keys work there, and "Select All"
 * or "Cut" stay there: without a text of its own the browser goes back to the one that had the keyboard before.
 */
export function writtenInto(element: HTMLElement, written: (text: string) => void): void {
  if (typeof EditContext === 'undefined') return;
  const sink = new EditContext();
  let composing = false;
  const take = () => {
    const { text } = sink;
    sink.updateText(0, text.length, '');
    sink.updateSelection(0, 0);
    if (text) written(text);
  };
  sink.addEventListener('compositionstart', () => {
    composing = true;
    // What an input method offers to choose from lies at the element, not in the window's corner.
    const { x, y, width, height } = element.getBoundingClientRect();
    sink.updateControlBounds(new DOMRect(x, y, width, height));
    sink.updateSelectionBounds(new DOMRect(x, y + height, 0, 0));
  });
  sink.addEventListener('compositionend', () => {
    composing = false;
    take();
  });
  sink.addEventListener('textupdate', () => composing || take());
  Object.assign(element, { editContext: sink });
}
