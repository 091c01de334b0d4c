/**
 * Who has the keyboard: at every moment one place, the one in which the person just acted.
 *
 * A place is a pane or a tool window. What lets the person go somewhere says so with `give`; the place need not be
 * drawn yet, nor what it will show. When the element that has the keyboard vanishes, be it a field for a name, a
 * closed tab or an answered question, the keyboard goes back by itself to where the person was.
 *
 * So a view focuses nothing. It says what in it is to be typed into first:
 *
 *     <input data-keyboard />
 *
 * without which it is the first text field, list or button. Only a field that appears in answer to a key or a click, as
 * a new name does, takes the focus itself when it is drawn. Tool windows and panes are places already; another region
 * becomes one with `data-place="its-name"` on its frame and `data-place-body` on what it shows.
 */
import { tick } from 'svelte';
import { isClickedInFrame } from '../components/layers.ts';
import type { Sections } from '../panes/sections.svelte.ts';

/** The name of a tool window's view, or that of a pane as `paneOf` gives it. */
export type Place = string;

export const paneOf = (groupId: string): Place => `${PANE}${groupId}`;

const PANE = 'pane:';
const REMEMBERED = 12;
/** Whoever pressed a key less than so many milliseconds ago is still typing. */
const TYPING_MS = 800;
/** All but the field that keeps what is typed ahead for something on its way. */
const WRITTEN_INTO = ':is(input, textarea, [contenteditable="true"], [role="application"]):not([data-ahead])';
const SPARED = { texts: '.monaco-editor', 'texts and shells': '.monaco-editor, .xterm' };
type Spared = keyof typeof SPARED;

export class Keyboard {
  /** The place that has it now; null while a toolbar or the like does. Behind a dialog it is where one comes back to. */
  at = $state<Place | null>(null);
  /** Where the person was, the latest first. */
  #visited: Place[] = [];
  /** By tool window: what had the keyboard there. Panes know themselves what is in front. */
  readonly #left = new Map<Place, HTMLElement>();
  /** Was given the keyboard, and does not yet show anything that could take it. */
  #awaited: Place | null = null;
  #watch: MutationObserver | null = null;
  #pressing = false;
  /** Has the keyboard only because it was clicked. */
  #passedBy: HTMLElement | null = null;
  #lastKey = -Infinity;
  /** When they last pressed a letter or the pointer. */
  #lastAct = -Infinity;
  /** While the person types for something that is no longer there: what must not get it. */
  #spared: Spared | null = null;
  #pause: ReturnType<typeof setTimeout> | undefined;

  constructor(private sections: Sections) {}

  start(): void {
    this.#watch = new MutationObserver(() => this.#settle());
    document.addEventListener('focusin', ({ target }) => this.#arrived(target as Element));
    document.addEventListener('focusout', ({ relatedTarget }) => relatedTarget === null && void this.#lookAfter());
    // A question gives the keyboard back to what was clicked for it.
    const onClose = () => {
      if (document.activeElement === this.#passedBy) this.#passedBy?.blur();
      void this.#lookAfter();
    };
    document.addEventListener('close', onClose, true);
    // From here on the person goes where they want to themselves.
    const root = document.documentElement;
    const onKey = ({ key, timeStamp, ctrlKey, altKey, metaKey, target }: KeyboardEvent) => {
      root.removeAttribute('data-pointing');
      if (target === this.#passedBy) this.#passedBy = null;
      // When it was pressed: a busy page hears of it late, and of several at once.
      if (timeStamp - this.#lastKey > TYPING_MS) this.#spared = null;
      this.#lastKey = timeStamp;
      if (key.length === 1 && !ctrlKey && !altKey && !metaKey) this.#lastAct = timeStamp;
      if (key === 'Tab') this.#await(null);
    };
    const onPress = ({ timeStamp }: PointerEvent) => {
      this.#lastAct = timeStamp;
      root.setAttribute('data-pointing', '');
      this.#await(null);
      this.#spared = null;
      this.#pressing = true;
    };
    addEventListener('keydown', onKey, true);
    addEventListener('pointerdown', onPress, true);
    for (const end of ['pointerup', 'pointercancel']) {
      addEventListener(end, () => ((this.#pressing = false), setTimeout(() => this.#lookAfter())), true);
    }
  }

  /** The person goes there, now or as soon as there is something to go to. */
  give(place: Place): void {
    this.#await(place);
    void this.#lookAfter();
  }

  givePane(groupId = this.sections.focusedGroupId): void {
    this.give(paneOf(groupId));
  }

  /** Whether the person is there, or on the way: a view may then choose what in it they begin with. */
  isFor(place: Place): boolean {
    return (this.#awaited ?? this.at) === place;
  }

  /**
   * What they asked for at that time is here: do they write elsewhere by now? Then it is shown beside what they do, and
   * does not get the rest of the sentence.
   */
  hasGoneOn(asked: number): boolean {
    return this.#lastAct > asked && this.isInText;
  }

  get isInText(): boolean {
    return document.activeElement?.matches(WRITTEN_INTO) ?? false;
  }

  /** What the pane shows is replaced: whoever types there goes on, also while the window is behind another. */
  keepPane(groupId: string): void {
    const place = paneOf(groupId);
    if (this.#watch && bodyOf(place)?.contains(document.activeElement)) this.give(place);
  }

  /**
   * A place, or what it showed, has gone without the person's doing. What they go on typing is not for the text, or
   * the shell, that comes to the front instead: that one has the keyboard after their next pause.
   */
  cutOff(spared: Spared, place = this.at): void {
    if (place === this.at && this.#isTyping) this.#spared = spared;
  }

  get #isTyping(): boolean {
    return performance.now() - this.#lastKey < TYPING_MS;
  }

  /** Back to where the person was before they came here. */
  leave(): void {
    const here = this.at;
    const before = this.#visited.find((place) => place !== here && bodyOf(place));
    this.give(before ?? paneOf(this.sections.focusedGroupId));
  }

  #await(place: Place | null): void {
    this.#awaited = place;
    this.#watch?.disconnect();
    if (place === null) return;
    // What is to take it may come with a file, a shell or a part of the program that is still being loaded.
    this.#watch?.observe(document.body, { subtree: true, childList: true, attributeFilter: ['inert', 'disabled'] });
  }

  #arrived(element: Element): void {
    if (element.closest('dialog, [popover]')) return;
    this.#passedBy = isClickedInFrame(element) ? element : null;
    const place = element.closest<HTMLElement>('[data-place]')?.dataset.place ?? null;
    this.at = place;
    if (place === null) return;
    this.#visited = [place, ...this.#visited.filter((other) => other !== place)].slice(0, REMEMBERED);
    if (place.startsWith(PANE)) this.sections.focusGroup(place.slice(PANE.length));
    else if (!this.#passedBy) this.#left.set(place, element as HTMLElement);
  }

  /** Once the page shows what has changed: has anybody the keyboard? */
  async #lookAfter(): Promise<void> {
    if (!this.#watch) return;
    await tick();
    this.#settle();
  }

  #settle(): void {
    // A dialog keeps the keyboard to itself, and gives it back when it closes.
    if (document.querySelector('dialog:modal')) return;
    if (this.#awaited !== null) {
      // So does a menu. A shell that comes late would get what is meant for it.
      if (document.querySelector('.scrim:popover-open')) return;
      const isGone = this.at === this.#awaited && !bodyOf(this.#awaited);
      if (isGone || this.#enter(this.#awaited)) this.#await(null);
      if (!isGone) return;
    }
    if (!isNowhere() || this.#pressing || !document.hasFocus()) return;
    // What is done in a menu may take away the button that did it.
    const menu = [...document.querySelectorAll<HTMLElement>('.popup-layer:popover-open')].at(-1);
    if (menu) return menu.focus();
    // Whoever marked words with the pointer may want to copy them.
    if (document.getSelection()?.isCollapsed === false) return;
    const [last] = this.#visited;
    const front = paneOf(this.sections.focusedGroupId);
    // Whose pane has gone goes on in the panes, wherever they were before.
    const before = last?.startsWith(PANE) ? [last, front] : [];
    // On the way to another checkout no pane is drawn for a moment.
    if (before.length > 0 && !before.some(bodyOf)) return this.#await(front);
    const place = [...before, ...this.#visited, front, ...placesOnScreen()].find(bodyOf);
    if (place === undefined) return;
    const left = this.#left.get(place);
    if (left?.isConnected && canTake(left)) left.focus({ preventScroll: true });
    else this.give(place);
  }

  #enter(place: Place): boolean {
    if (this.#spared === null || !this.#isTyping) return enter(place);
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => this.#settle(), TYPING_MS);
    return enter(place, SPARED[this.#spared]);
  }
}

const placesOnScreen = (): Place[] =>
  [...document.querySelectorAll<HTMLElement>('[data-place]')].map((element) => element.dataset.place!);

const bodyOf = (place: Place): HTMLElement | null =>
  document.querySelector(`[data-place="${CSS.escape(place)}"] [data-place-body]`);

/** On the page itself, or on the ground of a place. */
function isNowhere(): boolean {
  const { activeElement } = document;
  return (
    activeElement === null ||
    activeElement === document.body ||
    activeElement.matches('[data-place], [data-place-body]')
  );
}

/** False: nothing there can be typed into or pressed yet. The keys then go to the empty place, and to no other text. */
function enter(place: Place, spared?: string): boolean {
  const body = bodyOf(place);
  if (!body) return false;
  const { activeElement } = document;
  if (activeElement !== body && body.contains(activeElement) && canTake(activeElement as HTMLElement)) return true;
  const first = firstOf(body);
  const target = spared && first?.closest(spared) ? undefined : first;
  (target ?? body).focus({ preventScroll: true });
  if (target instanceof HTMLInputElement) target.select();
  return target !== undefined && document.activeElement === target;
}

function firstOf(body: HTMLElement): HTMLElement | undefined {
  for (const kind of ['[data-keyboard]', 'textarea', 'input, [tabindex="0"], button']) {
    // One after another: a long view has thousands, and whether one can be seen costs a look at the whole page.
    const found = [...body.querySelectorAll<HTMLElement>(kind)].find((element) => canTake(element) && !isSaid(element));
    if (found) return found;
  }
  return undefined;
}

/** What a line of news offers may be there before the text below which it stands: nobody is to type into its button. */
const isSaid = (element: HTMLElement): boolean => element.closest('[role="status"]') !== null;

const canTake = (element: HTMLElement): boolean =>
  !element.matches(':disabled') &&
  element.closest('[inert]') === null &&
  element.checkVisibility({ visibilityProperty: true });
