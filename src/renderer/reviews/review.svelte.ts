/**
 * One pull request that is being reviewed: what GitHub says of it, what was read, and all that is written and not sent.
 * It outlives its tab. Nothing that was typed goes before GitHub has it, and then only what was sent.
 */
import type { GitHubRepo, PullDetail, PullFile, PullThread, ReviewSubmission, Sent } from '../../shared/github.ts';
import type { Outcome } from '../../shared/outcome.ts';
import { answered } from '../failure.ts';
import { stored } from '../state/keeper.ts';
import { type Anchor, anchorKey, follow, linesOn, nearOf, parsePatchRows, type Place } from './patch.ts';
import { reviewTabId } from './review-id.ts';
import { hasArrived, type Said, saidIn, type Unanswered, without } from './unanswered.ts';
import { isBlank, isNothing, keepWritten, type PendingComment, readWritten } from './written.ts';

/** The names of the fields. */
export const TALK = 'talk';
export const lineField = (path: string): string => `line:${path}`;
export const replyField = ({ id }: PullThread): string => `reply:${id}`;

interface Surroundings {
  /** The requests about the folder in which it was opened: they say who speaks. */
  readonly github: typeof tarvik.github;
  /** GitHub has something new. */
  sent(): void;
  /** The person let go of something they wrote, and may want it back. */
  dropped(undo: () => Outcome): void;
  /** GitHub refused something while the review was not on screen. */
  refusedUnseen(why: string): void;
}

export class Review {
  readonly id: string;
  /** As fetched last; a failure leaves it as it was. */
  detail = $state.raw<PullDetail | null>(null);
  loading = $state(false);
  /** Why the last fetch failed. */
  error = $state<string | null>(null);
  /** The changed file on screen; null: the conversation. */
  file = $state<string | null>(null);
  /** Something is on its way to GitHub, or what came of it on the way back. */
  busy = $state(false);
  /** Why the last thing that was sent was refused. */
  refusal = $state<string | null>(null);
  texts = $state<Record<string, string>>({});
  boxes = $state.raw<readonly Place[]>([]);
  pending = $state.raw<readonly PendingComment[]>([]);
  /** What GitHub may have taken: it counts as sent as soon as it is seen there. */
  unanswered = $state.raw<Unanswered | null>(null);
  /** The line that the file opens at. */
  landing: string | null = null;
  /** How far down each file was read. */
  readonly scrolled = new Map<string | null, number>();
  /** How many blocks of its lines were drawn by then. */
  readonly drawn = new Map<string, number>();
  /** How many views show it. */
  views = 0;

  /** By path: the patch that was ticked off. */
  #read = $state.raw<ReadonlyMap<string, string>>(new Map());
  /** The newest commit that the reader knows of. */
  #head = $state<string | null>(null);
  #fetch = 0;
  /** The ids of what GitHub has taken since this page was loaded: a reading right after that may be without it. */
  readonly #taken = new Set<string>();
  /** Something was taken that no reading may have seen yet. */
  #isBehind = false;
  /** The field that somebody has just asked for. */
  #asked: string | null = null;

  /** What goes out with the review. */
  readonly held = $derived(this.pending.filter(({ isGone }) => !isGone));
  /** Somebody pushed since: what would be approved now was not read. */
  readonly isPushed = $derived(this.#head !== null && this.detail !== null && this.detail.headSha !== this.#head);
  /** How many files changed after they were ticked off. */
  readonly unreadAgain = $derived(
    this.detail?.files.filter((file) => this.#read.has(file.path) && !this.hasRead(file)).length ?? 0,
  );

  constructor(
    readonly repo: GitHubRepo,
    readonly number: number,
    private surroundings: Surroundings,
  ) {
    this.id = reviewTabId(repo, number);
    const { head, texts, boxes, pending, unanswered } = readWritten(this.id);
    this.#head = head;
    this.unanswered = unanswered;
    this.texts = texts;
    this.#place(boxes, pending);
  }

  /** Nothing would be missed if it were forgotten. */
  get isDone(): boolean {
    return isNothing(this) && !this.busy && !this.loading;
  }

  #keep(): void {
    const { texts, boxes, pending, unanswered } = this;
    keepWritten(this.id, { head: this.#head, texts, boxes, pending, unanswered });
  }

  // Reading

  async refresh(): Promise<Outcome<{ detail: PullDetail }>> {
    const fetch = ++this.#fetch;
    this.loading = true;
    const answer = await answered(() => this.surroundings.github.pullDetail(this.repo, this.number));
    // A later one tells more.
    if (fetch !== this.#fetch) return answer;
    this.loading = false;
    this.error = answer.ok ? null : answer.error;
    if (!answer.ok) return answer;
    this.detail = answer.detail;
    this.#head ??= answer.detail.headSha;
    this.#isBehind = false;
    this.#place(this.boxes, this.pending);
    if (this.unanswered && hasArrived(this.unanswered, answer.detail)) {
      this.#forget(this.unanswered);
      this.refusal = null;
    }
    this.#keep();
    return answer;
  }

  /** What one sees, and may do, hangs on who asks. */
  readAs(login: string): void {
    if (this.detail ? this.detail.viewerLogin !== login : !this.loading) void this.refresh();
  }

  /** Puts comments to their lines in the changes as they are known here. */
  #place(boxes: readonly Place[], pending: readonly PendingComment[]): void {
    const lines = new Map<string, string[]>();
    const placed = <P extends Place>(place: P): P => {
      if (!this.detail) return place;
      const { path, side } = place;
      const key = `${side} ${path}`;
      if (!lines.has(key)) lines.set(key, this.#linesOn(place));
      return follow(place, lines.get(key)!);
    };
    this.boxes = boxes.map(placed);
    this.pending = pending.map(placed);
  }

  #linesOn({ path, side }: Place): string[] {
    return linesOn(side, parsePatchRows(this.detail?.files.find((file) => file.path === path)?.patch ?? ''));
  }

  /** The reader goes on with what was pushed. */
  acceptPushed(): void {
    this.#head = this.detail?.headSha ?? null;
    this.refusal = null;
    this.#keep();
  }

  /** @param at a line to begin at, or the top, where stands what has lost its line; else where one was before */
  show(path: string | null, at: Anchor | 'top' | null = null): void {
    if (at === 'top') this.scrolled.delete(path);
    this.landing = at === null || at === 'top' ? null : anchorKey(at);
    this.file = path;
  }

  hasRead(file: PullFile): boolean {
    return this.#read.get(file.path) === contentOf(file);
  }

  toggleRead(file: PullFile): void {
    const read = new Map(this.#read);
    if (this.hasRead(file)) read.delete(file.path);
    else read.set(file.path, contentOf(file));
    this.#read = read;
  }

  // Writing

  write(field: string, text: string): void {
    this.texts[field] = text;
    this.#keep();
  }

  /** Opens a field for whoever asked for it. */
  open(field: string): void {
    this.#asked = field;
    this.write(field, this.texts[field] ?? '');
  }

  /** Whether a field that appears was just asked for: one that only comes back takes nobody's keyboard. */
  wasAsked(field: string): boolean {
    const isAsked = this.#asked === field;
    if (isAsked) this.#asked = null;
    return isAsked;
  }

  close(field: string): void {
    delete this.texts[field];
    this.boxes = this.boxes.filter(({ path }) => lineField(path) !== field);
    this.#keep();
  }

  /** The person gives up what they were writing there. */
  drop(field: string): void {
    const text = this.texts[field];
    const box = this.boxes.find(({ path }) => lineField(path) === field);
    this.close(field);
    if (text === undefined || isBlank(text)) return;
    this.surroundings.dropped(() => {
      if (box && !this.boxOn(box.path)) this.boxes = [...this.boxes, box];
      const now = this.texts[field];
      this.write(field, isBlank(now) ? text : `${text}\n\n${now}`);
      return { ok: true };
    });
  }

  boxOn(path: string): Place | null {
    return this.boxes.find((box) => box.path === path) ?? null;
  }

  /** A file has one box for a comment. It takes what is written in it along to another line. */
  openBox(place: Place): void {
    const known = { ...place, near: nearOf(this.#linesOn(place), place.line) };
    this.boxes = [...this.boxes.filter(({ path }) => path !== place.path), known];
    this.open(lineField(place.path));
  }

  /** Keeps the comment in the box for the review. */
  hold(path: string): void {
    const box = this.boxOn(path);
    const body = this.texts[lineField(path)];
    if (!box || box.isGone || body === undefined || isBlank(body)) return;
    this.pending = [...this.pending, { ...box, id: crypto.randomUUID(), body }];
    this.close(lineField(path));
  }

  discard(dropped: PendingComment): void {
    this.pending = this.pending.filter(({ id }) => id !== dropped.id);
    this.#keep();
    this.surroundings.dropped(() => {
      this.pending = [...this.pending, dropped];
      this.#keep();
      return { ok: true };
    });
  }

  // Sending

  /** True once it is done. One thing at a time. */
  async #whileBusy(job: () => Promise<Outcome>): Promise<boolean> {
    if (this.busy) return false;
    this.busy = true;
    this.refusal = null;
    try {
      const answer = await answered(job);
      if (!answer.ok) {
        this.refusal = answer.error || 'GitHub refused that.';
        if (this.views === 0) this.surroundings.refusedUnseen(this.refusal);
        void this.refresh();
        return false;
      }
      await this.refresh();
      this.surroundings.sent();
      return true;
    } finally {
      this.busy = false;
    }
  }

  /**
   * Sends what somebody has said, and true once GitHub has taken it. An answer that got lost says nothing of what it
   * answered: then GitHub is read before anything else goes out.
   * @param look why it is not to be sent, as things are now
   */
  #say(
    meant: Said,
    send: (said: Said) => Promise<Sent>,
    look: () => Promise<string | null> = async () => null,
  ): Promise<boolean> {
    return this.#whileBusy(async () => {
      const before = this.unanswered;
      if ((before || this.#isBehind || !this.detail) && !(await this.refresh()).ok)
        return { ok: false, error: 'Not sent: GitHub did not say whether what was sent before has arrived.' };
      const said = before && !this.unanswered ? without(meant, before) : meant;
      if (said === null) return { ok: true };
      const refusal = await look();
      if (refusal !== null) return { ok: false, error: refusal };

      this.unanswered = { ...said, known: [...new Set([...saidIn(this.detail!), ...this.#taken])] };
      this.#keep();
      await stored();
      const answer = await answered(() => send(said));
      if (answer.ok) {
        if (answer.id !== undefined) this.#taken.add(answer.id);
        this.#isBehind = true;
        this.#forget(said);
      } else if (answer.refused) this.unanswered = null;
      // Nobody is told that something failed which GitHub has.
      else if ((await this.refresh()).ok && !this.unanswered) return { ok: true };
      this.#keep();
      return answer;
    });
  }

  /** GitHub has it. One goes on typing while something is on its way: only what was sent goes. */
  #forget(said: Said): void {
    this.unanswered = null;
    const { field, body } = said;
    if (said.kind === 'review')
      this.pending = this.pending.filter(({ id }) => !said.comments.some((one) => one.id === id));
    const isElsewhere = said.kind === 'line' && this.boxOn(said.path)?.code !== said.code;
    if (this.texts[field] === body && !isElsewhere) this.close(field);
  }

  async comment(): Promise<boolean> {
    const body = this.texts[TALK] ?? '';
    if (isBlank(body)) return false;
    const { github } = this.surroundings;
    return this.#say({ kind: 'comment', field: TALK, body }, () => github.comment(this.repo, this.number, body));
  }

  async reply(thread: PullThread): Promise<boolean> {
    const field = replyField(thread);
    const body = this.texts[field] ?? '';
    const [first] = thread.comments;
    if (isBlank(body) || !first) return false;
    const { github } = this.surroundings;
    return this.#say({ kind: 'reply', field, body, thread: thread.id }, () =>
      github.reply(this.repo, this.number, first.databaseId, body),
    );
  }

  /** Sends the comment in a file's box by itself. */
  async commentNow(path: string): Promise<boolean> {
    const box = this.boxOn(path);
    const field = lineField(path);
    const body = this.texts[field] ?? '';
    if (!box || box.isGone || isBlank(body) || !this.detail) return false;
    const { line, side, code } = box;
    const comment = { commitId: this.detail.headSha, path, line, side, body };
    return this.#say({ kind: 'line', field, body, path, code }, () =>
      this.surroundings.github.inlineComment(this.repo, this.number, comment),
    );
  }

  /** A verdict with all held comments, as one: it happens whole or not at all. */
  async submit(event: ReviewSubmission['event']): Promise<boolean> {
    if (!this.detail) return false;
    const { headSha, viewerLogin } = this.detail;
    const meant: Said = { kind: 'review', field: TALK, body: this.texts[TALK] ?? '', event, comments: this.held };
    return this.#say(
      meant,
      (said) => {
        const comments = said.kind === 'review' ? said.comments : [];
        const lines = comments.map(({ path, line, side, body }) => ({ path, line, side, body }));
        const review = { event, body: said.body, comments: lines };
        return this.surroundings.github.review(this.repo, this.number, headSha, review);
      },
      async () => {
        // GitHub counts an approval for whatever was pushed by then.
        const newest = event === 'APPROVE' ? await this.refresh() : null;
        if (newest?.ok === false) return 'Not approved: GitHub did not say whether somebody has pushed since.';
        if (newest && newest.detail.headSha !== headSha)
          return 'Not approved: new commits were pushed while you were reading.';
        if (newest && newest.detail.viewerLogin !== viewerLogin)
          return `Not approved: you would speak as ${newest.detail.viewerLogin} now.`;
        return null;
      },
    );
  }

  /** What the text box of the conversation answers with: a comment, unless there is more to go with it. */
  answer(event: ReviewSubmission['event']): Promise<boolean> {
    return event === 'COMMENT' && this.held.length === 0 ? this.comment() : this.submit(event);
  }

  setResolved({ id }: PullThread, resolved: boolean): Promise<boolean> {
    return this.#whileBusy(() => this.surroundings.github.resolveThread(id, resolved));
  }
}

/** By which a file is known to be as it was read. */
const contentOf = ({ patch, sha }: PullFile): string => patch ?? sha;
