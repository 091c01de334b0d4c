/**
 * Who has the keyboard: at every moment one place, the one in which the person just acted.
 *
 * A place is a pane or a tool window. What lets the person go somewhere says so with `give`; the place need not be
 * drawn yet, nor what it will show. Whatever takes its time hands the moment of their press along, and they stay where
 * they have gone since. When the element that has the keyboard vanishes, be it a field for a name, a closed tab or an
 * answered question, the keyboard goes back by itself to where the person was; into an agent, which a single key can make
 * run a command, only if they were last in that very one.
 *
 * So a view focuses nothing. It says what in it is to be typed into first:
 *
 *     <input data-keyboard />
 *
 * without which it is the first text field, list or button. Only a field that appears in answer to a key or a click, as
 * a new name does, takes the focus itself when it is drawn. Tool windows and panes are places already; another region
 * becomes one with `data-place="its-name"` on its frame and `data-place-body` on what it shows.
 */
import { tick, untrack } from 'svelte';
import { isClickedInFrame } from '../components/layers.ts';
import { isSecondPress } from '../components/second-press.ts';
import { movedPath } from '../../shared/paths.ts';
import { findGroup } from '../panes/layout-tree.ts';
import type { Sections } from '../panes/sections.svelte.ts';
import { holdUntil, isLetter } from './held-keys.ts';

/** The name of a tool window's view, or that of a pane as `paneOf` gives it. */
export type Place = string;
/** When the person pressed what asked for something, by the page's clock; null: nobody asked for it. */
export type Asked = number | null;

export const paneOf = (groupId: string): Place => `${PANE}${groupId}`;

const PANE = 'pane:';
const REMEMBERED = 12;
/** Whoever pressed a key less than so many milliseconds ago is still typing. */
const TYPING_MS = 800;
/** An answer to a dialog is told no later (ms) than that. */
const TOLD_MS = 5_000;
/** All but the field that keeps what is typed ahead for something on its way. */
const WRITTEN_INTO = ':is(input, textarea, [contenteditable="true"], [role="application"]):not([data-ahead])';
const SPARED = { texts: '.monaco-editor', 'texts and shells': '.monaco-editor, .xterm' };
type Spared = keyof typeof SPARED;
/** What a click leads into. All else is ground. */
const CONTROLS =
  ':is(button, a, input, textarea, select, summary, label, [tabindex], [contenteditable], .xterm, .monaco-editor):not([data-place], [data-place-body])';
/** Whoever is there comes back when it closes. */
const LAYERS = 'dialog, [popover]';

export class Keyboard {
  /** The place that has it now; null while a toolbar or the like does. Behind a dialog it is where one comes back to. */
  at = $state<Place | null>(null);
  /** The pane beside whose agent it waits, for the person has not gone in. */
  outside = $state<Place | null>(null);
  /** Whether an agent reads what is typed into a tab, or will in a moment; and a look at a shell: false if that fails. */
  agents = { isIn: (_tab: string): boolean => false, look: (_tab: string): Promise<boolean> | null => null };
  /** Where the person was, the latest first. */
  #visited: Place[] = [];
  /** By tool window: what had the keyboard there. Panes know themselves what is in front. */
  readonly #left = new Map<Place, HTMLElement>();
  /** The tab in which the person was last, whatever tool window they have gone to since. */
  #lastTab: string | null = null;
  /** It is about to get the keyboard, and no agent has it: that was looked at right now. */
  #plainTab: string | null = null;
  /** Is to get the keyboard, and does not yet show anything that could take it. */
  #awaited: { place: Place; isMeant: boolean } | null = null;
  #watch: MutationObserver | null = null;
  #pressing = false;
  #answeredAt = -Infinity;
  /** Where they pressed the pointer last. */
  #pressedIn: Place | null = null;
  /** The Tab key is about to lead elsewhere. */
  #tabs = false;
  /** Has the keyboard only because it was clicked. */
  #passedBy: HTMLElement | null = null;
  #lastKey = -Infinity;
  /**
   * When the page last heard that they clicked something, wrote, or went somewhere: when that was pressed tells nothing of
   * the order in which a busy page deals with it.
   */
  #lastAct = -Infinity;
  /** What they asked for last, and their last act in anything else. */
  #goal: { asked: number; place: Place; tab: string | null; leftAt: number } | null = null;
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
      this.#answeredAt = performance.now();
      if (document.activeElement === this.#passedBy) this.#passedBy?.blur();
      void this.#lookAfter();
    };
    document.addEventListener('close', onClose, true);
    // What was answered before is no answer to this one, whose end may be told late.
    const onToggle = ({ target, newState }: ToggleEvent) => {
      if (newState === 'open' && target instanceof HTMLDialogElement) this.#answeredAt = -Infinity;
    };
    document.addEventListener('beforetoggle', onToggle, true);
    // From here on the person goes where they want to themselves.
    const root = document.documentElement;
    const onKey = (event: KeyboardEvent) => {
      const { key, timeStamp, target } = event;
      root.removeAttribute('data-pointing');
      if (target === this.#passedBy) this.#passedBy = null;
      // When it was pressed: a busy page hears of it late, and of several at once.
      if (timeStamp - this.#lastKey > TYPING_MS) this.#spared = null;
      this.#lastKey = timeStamp;
      // An input method's keys are called "Process".
      if ((isLetter(event) || key === 'Process') && this.isInText) this.#acts(document.activeElement!);
      if (key !== 'Tab') return;
      this.#await(null);
      this.#tabs = true;
      setTimeout(() => (this.#tabs = false));
    };
    const onPress = ({ target }: PointerEvent) => {
      root.setAttribute('data-pointing', '');
      this.#spared = null;
      this.#pressing = true;
      const pressed = target instanceof Element ? target : document.documentElement;
      const place = placeOf(pressed);
      const isOnGround = !pressed.closest(CONTROLS);
      const isInside = pressed.closest('[data-place-body]') !== null;
      // It is meant for what the pane shows.
      if (isOnGround || isInside) this.#lastTab = this.#frontOf(place) ?? this.#lastTab;
      // Nobody goes on in a button of the frame.
      const leadsNowhere = isOnGround ? place === this.#pressedIn : !isInside;
      if (place === null || leadsNowhere || isSecondPress()) return;
      this.#pressedIn = place;
      this.#acts(pressed);
      this.#await(null);
    };
    addEventListener('keydown', onKey, true);
    addEventListener('paste', () => this.isInText && this.#acts(document.activeElement!), true);
    addEventListener('pointerdown', onPress, true);
    for (const end of ['pointerup', 'pointercancel']) {
      addEventListener(end, () => ((this.#pressing = false), setTimeout(() => this.#lookAfter())), true);
    }
    // Another tab than the one beside which it waits may come to the front.
    $effect.root(() => {
      $effect(() => {
        void this.sections.focusedGroup?.activeId;
        untrack(() => this.outside !== null && void this.#lookAfter());
      });
    });
  }

  /**
   * The person goes there, now or as soon as there is something to go to.
   * @param asked the press that led there, where it was not just now: whoever has gone on since stays where they are
   */
  give(place: Place, asked: Asked = performance.now()): void {
    if (asked === null || this.hasGoneOn(asked)) {
      // What they write into may go with what was on screen.
      this.cutOff('texts and shells');
      return void this.#lookAfter();
    }
    this.setOut(place, asked);
    this.#await(place);
    void this.#lookAfter();
  }

  /**
   * When they agreed to what is told here now, which takes a moment. A dialog that closed long before asked something else:
   * the end of this one has not been told yet, or it was agreed to elsewhere.
   */
  get answeredAt(): number {
    const now = performance.now();
    return now - this.#answeredAt < TOLD_MS ? this.#answeredAt : now;
  }

  /** They are about to go there: what they still do there is no going on to something else. */
  setOut(place: Place, asked: number): void {
    const leftAt = this.#goal?.asked === asked ? this.#goal.leftAt : this.#lastAct;
    this.#goal = { asked, place, tab: this.#frontOf(place), leftAt };
    this.#lastAct = Math.max(this.#lastAct, asked);
  }

  givePane(groupId = this.sections.focusedGroupId, asked?: Asked): void {
    this.give(paneOf(groupId), asked);
  }

  /** Whether the person is there, or on the way: a view may then choose what in it they begin with. */
  isFor(place: Place): boolean {
    return (this.#awaited?.place ?? this.at) === place;
  }

  /**
   * What they asked for at that time is here: have they clicked something else, or written elsewhere, by now? Then it is
   * shown beside what they do, and does not get the rest of the sentence. What it showed ahead is no elsewhere.
   */
  hasGoneOn(asked: Asked): boolean {
    if (asked === null) return true;
    return (this.#goal?.asked === asked ? this.#goal.leftAt : this.#lastAct) > asked;
  }

  /** Whether they have clicked something or written since, wherever that was: also in what they had asked for. */
  hasActed(since: number): boolean {
    return this.#lastAct > since;
  }

  get isInText(): boolean {
    return document.activeElement?.matches(WRITTEN_INTO) ?? false;
  }

  /** What the pane shows is replaced: whoever types there goes on, also while the window is behind another. */
  keepPane(groupId: string): void {
    const place = paneOf(groupId);
    const body = this.#watch && bodyOf(place);
    if (!body?.contains(document.activeElement)) return;
    if (body !== document.activeElement) this.#await(place);
    void this.#lookAfter();
  }

  /** Whether they were in this tab last. */
  wasIn(tab: string | null): boolean {
    return tab !== null && tab === this.#lastTab;
  }

  /** A file or folder has another path now: whoever wrote there goes on in it. */
  followMove(from: string, to: string): void {
    if (this.#lastTab !== null) this.#lastTab = movedPath(this.#lastTab, from, to);
  }

  /**
   * A place, or what it showed, has gone without the person's doing. What they go on typing is not for the text, or
   * the shell, that comes to the front instead: that one has the keyboard after their next pause.
   */
  cutOff(spared: Spared, place = this.at): void {
    if (place === this.at && this.#isTyping) this.#spared = spared;
  }

  /** They set out for what never came, and typed ahead for it: they are not in what they had left, though it is back. */
  turnBack(): void {
    if (!document.activeElement?.matches('[data-ahead]')) return;
    this.#lastTab = null;
    this.cutOff('texts and shells');
    this.#goBack(paneOf(this.sections.focusedGroupId));
  }

  get #isTyping(): boolean {
    return performance.now() - this.#lastKey < TYPING_MS;
  }

  /** Back to where the person was before they came here. */
  leave(): void {
    const here = this.at;
    const before = this.#visited.find((place) => place !== here && bodyOf(place));
    this.#goBack(before ?? paneOf(this.sections.focusedGroupId));
  }

  /** They have pressed, or written, there. */
  #acts(element: Element): void {
    if (element.closest(LAYERS)) return;
    this.#lastAct = performance.now();
    const goal = this.#goal;
    if (!goal) return;
    const isThere = placeOf(element) === goal.place && element.closest('[data-place-body]') !== null;
    if (!isThere || (goal.tab !== null && goal.tab !== this.#frontOf(goal.place))) goal.leftAt = this.#lastAct;
  }

  /** The tab in front of a pane. */
  #frontOf(place: Place | null): string | null {
    if (!place?.startsWith(PANE)) return null;
    return findGroup(this.sections.layout, place.slice(PANE.length))?.activeId ?? null;
  }

  /** Nobody asked for it: it is where they were. */
  #goBack(place: Place): void {
    this.#await(place, false);
    void this.#lookAfter();
  }

  #await(place: Place | null, isMeant = true): void {
    this.#awaited = place === null ? null : { place, isMeant };
    this.#watch?.disconnect();
    if (place === null) return;
    // What is to take it may come with a file, a shell or a part of the program that is still being loaded.
    this.#watch?.observe(document.body, { subtree: true, childList: true, attributeFilter: ['inert', 'disabled'] });
  }

  #arrived(element: Element): void {
    if (this.#tabs) this.#acts(element);
    if (element.closest(LAYERS)) return;
    this.#passedBy = isClickedInFrame(element) ? element : null;
    const place = placeOf(element);
    this.at = place;
    this.#plainTab = null;
    if (place !== this.outside || !element.matches('[data-place-body]')) this.outside = null;
    if (place === null) return;
    if (!this.#passedBy) {
      this.#visited = [place, ...this.#visited.filter((other) => other !== place)].slice(0, REMEMBERED);
    }
    if (place.startsWith(PANE)) {
      this.sections.focusGroup(place.slice(PANE.length));
      const isWithin = element.parentElement?.closest('[data-place-body]') && !element.matches('[data-ahead]');
      if (isWithin) this.#lastTab = this.#frontOf(place);
    } else if (!this.#passedBy) this.#left.set(place, element as HTMLElement);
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
      const isWritingAbove = this.isInText && document.activeElement!.closest(':popover-open') !== null;
      if (isWritingAbove || document.querySelector('.scrim:popover-open')) return;
      const { place, isMeant } = this.#awaited;
      const isGone = !bodyOf(place) && (this.at === place || !this.#isKnown(place));
      if (isGone || this.#enter(place, isMeant)) this.#await(null);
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
    if (before.length > 0 && !before.some(bodyOf)) return this.#await(front, false);
    const place = [...before, ...this.#visited, front, ...placesOnScreen()].find(bodyOf);
    if (place === undefined) return;
    const left = this.#left.get(place);
    if (left?.isConnected && canTake(left)) left.focus({ preventScroll: true });
    else this.#goBack(place);
  }

  /** A pane may have gone before it was ever drawn. */
  #isKnown(place: Place): boolean {
    return !place.startsWith(PANE) || findGroup(this.sections.layout, place.slice(PANE.length)) !== null;
  }

  #enter(place: Place, isMeant: boolean): boolean {
    const tab = this.#frontOf(place);
    // The very text, or shell, in which they were.
    if (isMeant || this.wasIn(tab)) return enter(place);
    const body = bodyOf(place);
    if (!body || isIn(body)) return body !== null;
    if (tab !== null && this.agents.isIn(tab)) {
      body.focus({ preventScroll: true });
      this.outside = place;
      return true;
    }
    if (this.#spared !== null && this.#isTyping) {
      clearTimeout(this.#pause);
      this.#pause = setTimeout(() => this.#settle(), TYPING_MS);
      if (firstOf(body)?.closest(SPARED[this.#spared])) {
        body.focus({ preventScroll: true });
        return false;
      }
    }
    const look = tab === null || tab === this.#plainTab ? null : this.agents.look(tab);
    if (!look) return enter(place);
    body.focus({ preventScroll: true });
    void holdUntil(look.then((isKnown) => this.#enterPlain(place, tab!, isKnown)));
    return true;
  }

  /** Until the shell had been looked at the keyboard was on the ground: nothing leads into an agent but the person. */
  #enterPlain(place: Place, tab: string, isKnown: boolean): void {
    if (document.activeElement !== bodyOf(place) || this.#frontOf(place) !== tab) return;
    if (!isKnown) {
      this.outside = place;
      return;
    }
    this.#plainTab = tab;
    this.#await(place, false);
    this.#settle();
  }
}

const placeOf = (element: Element): Place | null => element.closest<HTMLElement>('[data-place]')?.dataset.place ?? null;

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
function enter(place: Place): boolean {
  const body = bodyOf(place);
  if (!body) return false;
  if (isIn(body)) return true;
  const target = firstOf(body);
  // After a click a key like Alt+1 is no reason for the browser to show by itself where it led.
  const byKey = !document.documentElement.hasAttribute('data-pointing');
  (target ?? body).focus({ preventScroll: true, ...(byKey && { focusVisible: true }) });
  if (target instanceof HTMLInputElement) target.select();
  return target !== undefined && document.activeElement === target;
}

function isIn(body: HTMLElement): boolean {
  const { activeElement } = document;
  return activeElement !== body && body.contains(activeElement) && canTake(activeElement as HTMLElement);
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
