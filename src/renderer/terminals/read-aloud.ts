import type { Terminal } from '@xterm/xterm';

/** What the system says of a key that an input method, or a dead key, has taken. */
const TAKEN_BY_METHOD = 229;

const empty = (field: EventTarget | null) => void ((field as HTMLTextAreaElement).value = '');

/**
 * A screen reader hears the terminal in which the person is, and nobody hears what another one prints meanwhile.
 *
 * In that mode the component leaves keys and typed text to the browser too: Tab would lead out of the shell, and what
 * an emoji picker writes would be lost. Both go to the shell here, as in any other terminal.
 */
export function readAloud(terminal: Terminal, host: HTMLElement): void {
  let keyIsDown = false;
  const isRead = () => terminal.options.screenReaderMode === true;
  host.addEventListener('focusin', () => (terminal.options.screenReaderMode = true));
  host.addEventListener('focusout', ({ relatedTarget }) => {
    if (!host.contains(relatedTarget as Node | null)) terminal.options.screenReaderMode = false;
  });

  terminal.onKey(({ domEvent }) => {
    // It was pressed just before the keyboard came here: its letter is sent, and the browser writes it, too.
    keyIsDown = true;
    if (!isRead() || domEvent.type !== 'keydown') return;
    domEvent.preventDefault();
    domEvent.stopPropagation();
  });
  // What an input method does with a key is told by what it writes.
  host.addEventListener('keydown', ({ keyCode }) => (keyIsDown = keyCode !== TAKEN_BY_METHOD), true);
  host.addEventListener('keyup', () => (keyIsDown = false), true);
  host.addEventListener('input', (event) => {
    const { data, inputType, composed, isComposing, target } = event as InputEvent;
    if (!isRead() || isComposing) return;
    const isTyped = composed && keyIsDown;
    if (data && inputType === 'insertText' && !isTyped) terminal.input(data);
    empty(target);
  });
  // The component would look a moment later what stands in its field by then: on a busy machine that is more than the
  // letter of a dead key, and what was sent before went to the shell once more.
  const onComposed = ({ data, target }: CompositionEvent) => {
    if (!isRead()) return;
    empty(target);
    if (data) terminal.input(data);
  };
  host.addEventListener('compositionend', onComposed, true);
}
