import type { FromTerminalHost, TerminalSnapshot } from '../../shared/terminals.ts';
import type { ScreenMirror } from './mirror.ts';

/**
 * How far ahead of the page's terminal a shell may be, in characters, and where one that waited goes on. All of it is
 * still drawn after Control+C.
 */
const AHEAD = 256 * 1024;
const CAUGHT_UP = 64 * 1024;
/** A page that has just begun parses several times as slowly: until it has caught up now and then it gets less. */
const FIRST_AHEAD = CAUGHT_UP;
const PICTURE_MS = 50;
/** What a page may still have to parse when it gets the next picture. */
const READY = 32 * 1024;
/** A shell that printed less than this at each of so many pictures can be followed line by line again. */
const CALM = 8 * 1024;
const CALM_PICTURES = 3;

/**
 * What the page gets of one shell: its screen, then exactly the output that came after. No eye follows a flood that
 * outruns the page: it gets pictures of the screen instead, and when the flood is over all lines that are left of it.
 * Whoever has scrolled up or selects something misses nothing: for them the shell waits.
 */
export class PageView {
  #state: 'away' | 'opening' | 'live' | 'pictures' = 'away';
  /** Output kept back until the snapshot it follows has been sent. */
  #held: string[] = [];
  #opening: Promise<void> | null = null;
  #openings = 0;
  #timer: NodeJS.Timeout | undefined;
  /** Output that the page has not parsed yet, and snapshots, which are as long as they are. */
  #sent = 0;
  #sentSnapshots = 0;
  #reading = false;
  #printed = 0;
  #ahead = FIRST_AHEAD;

  constructor(
    private id: string,
    private mirror: ScreenMirror,
    private tell: (message: FromTerminalHost) => void,
    /** Holds the shell, or lets it go on. */
    private brake: (on: boolean) => void,
  ) {}

  attach(): void {
    if (this.#state === 'away') this.#open();
  }

  detach(): void {
    if (this.#state === 'away') return;
    this.#leave('away');
    this.#sent = 0;
    this.#sentSnapshots = 0;
    this.#reading = false;
    this.#ahead = FIRST_AHEAD;
  }

  /** What becomes of new output; ask before the mirror gets it. Where nobody sees it, it is only counted. */
  take(text: string): 'send' | 'held' | 'count' {
    this.#printed += text.length;
    const behind = this.#sent + text.length > this.#ahead;
    if (behind && this.#state === 'live' && !this.#reading) this.#showPictures();
    if (this.#state === 'away' || this.#state === 'pictures') return 'count';
    this.#sent += text.length;
    if (behind) this.brake(true);
    if (this.#state === 'live') return 'send';
    this.#held.push(text);
    return 'held';
  }

  /** The page's terminal has come so much further; `reading`: somebody looks at more than the newest lines. */
  parsed(characters: number, reading: boolean): void {
    const ofSnapshots = Math.min(this.#sentSnapshots, characters);
    this.#sentSnapshots -= ofSnapshots;
    this.#sent = Math.max(0, this.#sent - characters + ofSnapshots);
    this.#reading = reading;
    if (this.#sent > CAUGHT_UP) return;
    this.#ahead = Math.min(AHEAD, this.#ahead + characters);
    this.brake(false);
  }

  /** Settles when the page has been sent the last screen. */
  async finish(): Promise<void> {
    if (this.#state === 'pictures') this.#open();
    await this.#opening;
  }

  #open(): void {
    clearTimeout(this.#timer);
    this.#state = 'opening';
    this.#held = [];
    const attempt = ++this.#openings;
    const wanted = () => this.#openings === attempt && this.#state === 'opening';
    this.#opening = this.mirror
      .snapshot((screen) => wanted() && this.#show(screen))
      .then((snapshot) => {
        if (!wanted()) return;
        this.#show(snapshot);
        this.#state = 'live';
        if (!this.#reading) this.brake(false);
        const data = this.#held.splice(0).join('');
        if (data) this.tell({ kind: 'data', batch: [{ id: this.id, data }], quiet: [] });
      });
  }

  /** From here on the mirror answers the program's queries again. */
  #leave(state: 'away' | 'pictures'): void {
    clearTimeout(this.#timer);
    this.#state = state;
    this.#held = [];
    this.mirror.release();
    this.brake(false);
  }

  #showPictures(): void {
    this.#leave('pictures');
    let calm = 0;
    let news = true;
    const next = () => (this.#timer = setTimeout(() => void look(), PICTURE_MS));
    const look = async () => {
      calm = this.#printed < CALM ? calm + 1 : 0;
      news ||= this.#printed > 0;
      this.#printed = 0;
      if (calm === CALM_PICTURES || this.#reading) return this.#open();
      if (news && this.#sent + this.#sentSnapshots <= READY) {
        news = false;
        const picture = await this.mirror.picture();
        if (this.#state !== 'pictures') return;
        this.#show(picture);
      }
      next();
    };
    next();
  }

  #show(snapshot: TerminalSnapshot): void {
    this.#sentSnapshots += snapshot.data.length;
    this.tell({ kind: 'snapshot', id: this.id, snapshot });
  }
}
