/** Fingers, wheel and keys on a device's screen, sent the way the device takes them. */
import type { Mirror } from './mirror.svelte.ts';
import { linesToType, LONGEST_TEXT } from './typed-text.ts';

/** A press that moves less (px) and is shorter (ms) is a tap. */
const TAP_SLOP = 10;
const TAP_MS = 350;
const SHORTEST_SWIPE = 60;
/** Wheel movements that are sent as one (ms), and how far they carry. */
const SCROLL_MS = 50;
const SCROLL_GAIN = 1.5;
const WHEEL_GAIN = 3;
const WHEEL_REACH = 0.4;
const WHEEL_LEAST = 24;
const WHEEL_SWIPE_MS = 120;
const WHEEL_PAUSE_MS = 140;

const KEYS: Record<string, string> = {
  Enter: 'enter',
  Backspace: 'delete',
  Tab: 'tab',
  Escape: 'escape',
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
};

interface Point {
  x: number;
  y: number;
}

export class ScreenInput {
  /** A finger that the device follows: where it was last. */
  #touch: Point | null = null;
  #movePlanned = false;
  /** One that it hears of only once it is lifted. */
  #press: { at: Point; page: Point; since: number } | null = null;
  #scroll: { at: Point; travel: number } | null = null;
  #swiping = false;

  constructor(
    private mirror: Mirror,
    /** Says why something was not typed. */
    private refuse: (why: string) => void,
  ) {}

  down(event: PointerEvent): void {
    const { id, takesTouches, viewOnly } = this.mirror;
    const at = this.#placeOf(event);
    if (id === null || viewOnly || !at || (takesTouches && event.button !== 0)) return;
    try {
      (event.currentTarget as Element).setPointerCapture(event.pointerId);
    } catch {
      // The pointer has gone already; what it did is sent all the same.
    }
    if (takesTouches) {
      this.#touch = at;
      tarvik.deviceMirror.touch(id, at.x, at.y, 'down');
    } else this.#press = { at: this.#inPixels(at), page: pageOf(event), since: event.timeStamp };
  }

  move(event: PointerEvent): void {
    if (!this.#touch) return;
    this.#touch = this.#placeOf(event) ?? this.#touch;
    if (this.#movePlanned) return;
    this.#movePlanned = true;
    requestAnimationFrame(() => {
      this.#movePlanned = false;
      if (this.#touch && this.mirror.id !== null) {
        tarvik.deviceMirror.touch(this.mirror.id, this.#touch.x, this.#touch.y, 'move');
      }
    });
  }

  up(event: PointerEvent): void {
    if (this.#touch) return this.#lift(event);
    const press = this.#press;
    this.#press = null;
    const at = this.#placeOf(event);
    const { id } = this.mirror;
    if (!press || !at || id === null) return;
    const to = this.#inPixels(at);
    const page = pageOf(event);
    const lasted = event.timeStamp - press.since;
    if (Math.hypot(page.x - press.page.x, page.y - press.page.y) < TAP_SLOP && lasted < TAP_MS) {
      tarvik.deviceMirror.tap(id, to.x, to.y);
    } else tarvik.deviceMirror.swipe(id, press.at.x, press.at.y, to.x, to.y, Math.max(SHORTEST_SWIPE, lasted));
  }

  cancel(event: PointerEvent): void {
    this.#press = null;
    if (this.#touch) this.#lift(event);
  }

  #lift(event: PointerEvent): void {
    const at = this.#placeOf(event) ?? this.#touch!;
    this.#touch = null;
    if (this.mirror.id !== null) tarvik.deviceMirror.touch(this.mirror.id, at.x, at.y, 'up');
  }

  wheel(event: WheelEvent): void {
    const { id, takesTouches, viewOnly, height, surface } = this.mirror;
    const shown = surface?.getBoundingClientRect().height ?? 0;
    const at = this.#placeOf(event);
    if (id === null || viewOnly || !at || shown === 0) return;
    if (takesTouches) return this.#scrollBy(event.deltaY / shown, at);
    if (this.#swiping) return;
    const reach = WHEEL_REACH * height;
    const travel = Math.max(-reach, Math.min(reach, event.deltaY * (height / shown) * WHEEL_GAIN));
    if (Math.abs(travel) < WHEEL_LEAST) return;
    const x = Math.round(this.mirror.width / 2);
    const [from, to] = [1, -1].map((way) => Math.round((height + way * travel) / 2)) as [number, number];
    tarvik.deviceMirror.swipe(id, x, from, x, to, WHEEL_SWIPE_MS);
    this.#swiping = true;
    setTimeout(() => (this.#swiping = false), WHEEL_PAUSE_MS);
  }

  #scrollBy(travel: number, at: Point): void {
    if (!this.#scroll) {
      setTimeout(() => {
        const scroll = this.#scroll!;
        this.#scroll = null;
        if (this.mirror.id === null) return;
        tarvik.deviceMirror.scroll(this.mirror.id, scroll.at.x, scroll.at.y, scroll.travel * SCROLL_GAIN);
      }, SCROLL_MS);
    }
    this.#scroll = { at, travel: (this.#scroll?.travel ?? 0) + travel };
  }

  /** Keys with a modifier stay the window's own. */
  key(event: KeyboardEvent): void {
    const { id, status, viewOnly } = this.mirror;
    // The browser would take back what was written last, in whichever field, and go there.
    if ((event.ctrlKey || event.metaKey) && /^[zy]$/i.test(event.key)) return event.preventDefault();
    if ((id === null && status !== 'starting') || viewOnly) return;
    if (event.isComposing || event.metaKey || event.ctrlKey || event.altKey) return;
    // The way out for whoever has no pointer.
    if (event.key === 'Tab' && event.shiftKey) return;
    const named = Object.hasOwn(KEYS, event.key) ? KEYS[event.key] : undefined;
    if (named) this.mirror.whenReached((id) => this.mirror.viewOnly || tarvik.deviceMirror.key(id, named));
    else if ([...event.key].length === 1) this.type(event.key);
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  type(text: string): void {
    this.mirror.whenReached((id) => this.#type(id, text));
  }

  #type(id: string, text: string): void {
    const { viewOnly, isOverAdb } = this.mirror;
    if (viewOnly) return;
    if (text.length > LONGEST_TEXT) return this.refuse('This is too long to be typed on a device.');
    for (const [at, pieces] of linesToType(text).entries()) {
      if (at > 0) tarvik.deviceMirror.key(id, 'enter');
      for (const piece of pieces) tarvik.deviceMirror.text(id, piece);
    }
    const foreign = isOverAdb && /[^\0-\x7f]/u.exec(text)?.[0];
    if (foreign) this.refuse(`adb cannot type “${foreign}”. Use the keyboard on the screen.`);
  }

  /** In parts of the screen, which is exactly what the visible surface shows. */
  #placeOf(event: MouseEvent): Point | null {
    const { surface, width } = this.mirror;
    const box = surface?.getBoundingClientRect();
    if (!box || width === 0 || box.width === 0 || box.height === 0) return null;
    return { x: (event.clientX - box.left) / box.width, y: (event.clientY - box.top) / box.height };
  }

  #inPixels({ x, y }: Point): Point {
    return { x: x * this.mirror.width, y: y * this.mirror.height };
  }
}

const pageOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY });
