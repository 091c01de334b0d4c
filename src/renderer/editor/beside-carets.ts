/**
 * What others wrote, as somebody sees it who is about to type there. Formatters mostly move words apart and put signs
 * between them: so a caret is known by the words beside it, and what lies between these stays as they had it.
 */
import { indentationOf, KnownLines } from './known-lines.ts';
import { type LineChange, lineChanges } from './line-changes.ts';
import { sameEnds } from './same-ends.ts';
import { CLOSES, depthOf, LONG, OPENS, sayTheSame, type Word, type WordChange, wordChanges, wordsOf } from './words.ts';

const QUOTE = /["'`]/;
const WORD = /[\p{L}\p{N}]/u;

/** Some letters of their text give way to what somebody has there, and the caret stands so far behind their beginning. */
type Held = { start: number; end: number; text: string; caret: number };

/** Their text but for the places where somebody is about to type, and where each caret stands in it. */
export function besideCarets(before: string, after: string, carets: readonly number[]): [string, number[]] {
  const { head, tail } = commonLines(before, after);
  const [old, now] = [before, after].map((text) => text.slice(head, text.length - tail)) as [string, string];
  const isWithin = (caret: number) => caret >= head && caret <= before.length - tail;
  const surroundings = carets.some(isWithin) ? new Surroundings(old, now) : null;
  const held = carets.map((caret): Held => {
    if (surroundings && isWithin(caret)) {
      const place = surroundings.placeOf(caret - head);
      // Signs alone give way to words.
      const isLoss = !WORD.test(place.text) && WORD.test(now.slice(place.start, place.end));
      return isLoss ? standAt(place.start) : place;
    }
    return standAt(caret - head + (caret < head ? 0 : now.length - old.length));
  });
  let text = '';
  let done = 0;
  const places = new Map<Held, number>();
  let last: Held | undefined;
  for (const one of held.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    const start = one.start + head;
    if (start >= done && last?.start !== one.start) {
      text += after.slice(done, start) + one.text;
      done = one.end + head;
      last = one;
    }
    // Of two carets in one place the first has it.
    places.set(one, text.length - (last?.text === one.text ? one.text.length - one.caret : 0));
  }
  return [text + after.slice(done), held.map((one) => places.get(one)!)];
}

/** How many letters both texts begin and end with, in whole lines, without the last and first words of these. */
function commonLines(before: string, after: string): { head: number; tail: number } {
  const { head, tail } = sameEnds(before, after);
  const above = before.slice(0, head).trimEnd();
  const below = before.slice(before.length - tail).trimStart();
  const next = below.indexOf('\n');
  return { head: above.lastIndexOf('\n') + 1, tail: next < 0 ? 0 : below.length - next - 1 };
}

const standBehind = (place: number, text: string): Held => ({ start: place, end: place, text, caret: text.length });
const standAt = (place: number): Held => standBehind(place, '');

/** So many lines above and below a caret tell where it is: of a whole file too many words may have changed. */
const AROUND = 200;

/** The parts of two texts around a caret, between lines that both have. */
class Surroundings {
  readonly #changes: LineChange[];
  /** Where each line begins, and where the last one ends. */
  readonly #old: number[];
  readonly #now: number[];
  readonly #known: KnownLines;

  constructor(
    private before: string,
    private after: string,
  ) {
    const [old, now] = [before.split('\n'), after.split('\n')];
    this.#changes = lineChanges(old, now);
    this.#known = new KnownLines(old, now, this.#changes, (line) => line.trim());
    [this.#old, this.#now] = [startsOf(old), startsOf(now)];
  }

  placeOf(caret: number): Held {
    const [old, now] = [this.#old, this.#now];
    const line = Math.min(
      old.findLastIndex((start) => start <= caret),
      old.length - 2,
    );
    const known = this.#inKnownLine(line, caret - old[line]!);
    if (known) return known;
    const untouched = this.#untouched(line);
    if (untouched !== null) return standAt(now[untouched]! + caret - old[line]!);
    const goneOn = caret === this.before.length ? this.#goneOn(line) : null;
    if (goneOn !== null) return standAt(goneOn);
    let [from, to] = [Math.max(0, line - AROUND), Math.min(old.length - 1, line + AROUND)];
    let [above, growth] = [0, 0];
    for (const { start, end, lines } of this.#changes) {
      if (start > to) break;
      if (end < from) above += lines.length - (end - start);
      else {
        [from, to] = [Math.min(from, start), Math.max(to, end)];
        growth += lines.length - (end - start);
      }
    }
    const [there, behind] = [now[from + above]!, now[to + above + growth]!];
    const part = this.before.slice(old[from], old[to]);
    // Too much has changed to know more than which line it was.
    if (part.length + behind - there >= LONG) {
      const place = now[Math.min(line + above, now.length - 2)]! + caret - old[line]!;
      return standAt(Math.min(place, now[Math.min(line + above + 1, now.length - 1)]! - 1));
    }
    const { start, end, ...held } = new Counterparts(part, this.after.slice(there, behind)).placeOf(caret - old[from]!);
    return { ...held, start: start + there, end: end + there };
  }

  #inKnownLine(line: number, column: number): Held | null {
    const isLong = this.#old[line + 1]! - this.#old[line]! > LONG;
    const place = isLong ? null : this.#known.placeOf(line, line + 1);
    if (!place) return null;
    const [was, is] = [this.before.slice(this.#old[line]), this.after.slice(this.#now[place.line])].map(
      (text) => text.split('\n', 1)[0]!,
    ) as [string, string];
    // Somebody may be about to type behind space that others took away.
    if (was.trim() === '' && !is.startsWith(was)) return null;
    const moved = column + indentationOf(is).length - indentationOf(was).length;
    const start = this.#now[place.line]! + Math.min(Math.max(moved, 0), is.length);
    // A space that ends the line parts the next word from the last one.
    return standBehind(start, moved > is.length ? was.slice(is.length - moved) : '');
  }

  /** Where a line is now that others left as it was, with as many lines as before right above and below it. */
  #untouched(line: number): number | null {
    let shift = 0;
    for (const { start, end, lines } of this.#changes) {
      if (start > line + 1) break;
      const growth = lines.length - (end - start);
      if ((start <= line && line < end) || (end >= line && growth !== 0)) return null;
      if (end <= line) shift += growth;
    }
    return line + shift;
  }

  /** Where others went on in the last line: a text without a last line feed is often added to like that. */
  #goneOn(line: number): number | null {
    const { start, end, lines } = this.#changes.at(-1)!;
    const own = this.before.slice(this.#old[line]);
    const now = lines[line - start];
    if (end <= line || own.trim() === '' || !now?.startsWith(own) || !WORD.test(now.slice(own.length))) return null;
    return this.#now[this.#now.length - 1 - lines.length + line - start]! + own.length;
  }
}

function startsOf(lines: string[]): number[] {
  const starts = [0];
  for (const line of lines) starts.push(starts.at(-1)! + line.length + 1);
  // No line feed ends the last one.
  starts.push(starts.pop()! - 1);
  return starts;
}

/** Which word of one text is which of another. */
class Counterparts {
  readonly #old: Word[];
  readonly #now: Word[];
  readonly #changes: WordChange[];

  constructor(
    private before: string,
    private after: string,
  ) {
    [this.#old, this.#now] = [wordsOf(before), wordsOf(after)];
    this.#changes = wordChanges(this.#old, this.#now);
  }

  /** The last word before the place behind so many old ones, or the first behind it, as it is now. */
  #counterpart(at: number, isBefore: boolean): number {
    let shift = 0;
    for (const { start, end, from, to } of this.#changes) {
      if (at < start || (at === start && isBefore)) break;
      if (at < end || (at === end && isBefore))
        return at === (isBefore ? end : start) ? (isBefore ? to : from) : Math.min(from + at - start, to);
      shift = to - end;
    }
    return at + shift;
  }

  /**
   * The line as somebody has it who still types there, where others made more of it than space and signs: of an unfinished
   * one a formatter makes what was never meant. Null: it is none of these, or they changed what it says.
   */
  #lineAround(caret: number): Held | null {
    const { before, after } = this;
    const endOfLine = (at: number) => {
      const end = before.indexOf('\n', at);
      return end < 0 ? before.length : end;
    };
    const from = before.lastIndexOf('\n', caret - 1) + 1;
    const first = this.#old.findIndex(({ start }) => start >= from);
    const behindLine = this.#old.findLastIndex(({ end }) => end <= endOfLine(caret)) + 1;
    if (first < 0 || behindLine <= first) return null;
    let begin = this.#counterpart(first, false);
    // What others close there was opened above.
    if (!CLOSES.test(this.#old[first]!.word)) while (CLOSES.test(this.#now[begin]?.word ?? '')) begin++;
    const behindBracket = this.#openedBehind(behindLine);
    const { last, end } = this.#closed(first, behindBracket.last, begin, behindBracket.end);
    const [mine, theirs] = [this.#old.slice(first, last), this.#now.slice(begin, end)];
    if (theirs.length === 0 || depthOf(theirs) !== depthOf(mine) || !sayTheSame(mine, theirs)) return null;
    const [start, behind] = [theirs[0]!.start, theirs.at(-1)!.end];
    const gap = after.slice(behind, this.#now[end]?.start);
    const [next, lineEnd] = [this.#old[last], endOfLine(mine.at(-1)!.end)];
    const isWhole = !next || next.start > lineEnd;
    // What others wrote behind the line is theirs to place.
    const isPulled = next && this.#counterpart(last, false) === end && !this.#isLeft(next);
    const isJoined = isWhole && isPulled && !gap.includes('\n');
    const isSame = theirs.length === mine.length && theirs.every(({ word }, at) => word === mine[at]!.word);
    const isSplit = after.slice(start, behind).includes('\n');
    // Also the line above, where that is not finished and goes on with this one.
    const [theirsAbove, mineAbove] = [this.#now[begin - 1], this.#old[first - 1]];
    const isPulledUp =
      theirsAbove &&
      mineAbove &&
      this.#counterpart(first, true) === begin &&
      !after.slice(theirsAbove.end, start).includes('\n');
    if (isSame && !isJoined && !isSplit && !isPulledUp) return null;
    const [sign] = /^[ \t]*[;,]?[ \t]*/.exec(gap)!;
    const lineStart = isPulledUp ? mineAbove.end : mine[0]!.start;
    const text = before.slice(lineStart, isJoined ? next.start : isWhole ? lineEnd : mine.at(-1)!.end);
    const rest = isJoined ? gap : isWhole ? sign : '';
    return { start: isPulledUp ? theirsAbove.end : start, end: behind + rest.length, text, caret: caret - lineStart };
  }

  /** What became of all up to the end of a line, and the bracket that others have opened behind it, maybe after a comment. */
  #openedBehind(last: number): { last: number; end: number } {
    const end = this.#counterpart(last, true);
    const next = this.#changes.find(({ from }) => from >= end);
    if (!next || next.start < next.end || !OPENS.test(this.#now[next.from]?.word ?? '')) return { last, end };
    const between = this.after.slice(this.#now[end - 1]?.end ?? 0, this.#now[next.from]!.start).split('\n');
    const isBeside = between.length === 1 && next.from === end;
    const isComment = between.length > 2 && between.slice(1, -1).every((line) => /^\s*(\/?\*|\/\/)/.test(line));
    if (!isBeside && !isComment) return { last, end };
    return { last: next.start, end: next.from + 1 };
  }

  /**
   * Some old words and what became of them, up to where all is closed that others have opened among these: around an
   * unfinished line and the statement below it, they put brackets.
   */
  #closed(first: number, last: number, begin: number, end: number): { last: number; end: number } {
    const [old, now] = [this.#old, this.#now];
    let open = depthOf(now.slice(begin, end)) - depthOf(old.slice(first, last));
    // Of brackets side by side it is not known which was there before: also what lies among them has to be closed.
    for (let inner = 0; (open > 0 || inner > 0) && end < now.length;) {
      open += depthOf(now.slice(end, ++end));
      const next = Math.max(last, this.#origin(end));
      const depth = depthOf(old.slice(last, next));
      [open, inner, last] = [open - depth, inner + depth, next];
    }
    const hasOpenQuote = (words: Word[]) => words.filter(({ word }) => QUOTE.test(word)).length % 2 === 1;
    const isQuoteLeft = hasOpenQuote(now.slice(begin, end)) && !hasOpenQuote(old.slice(first, last));
    if (isQuoteLeft && QUOTE.test(now[end]?.word ?? '')) end++;
    return { last: Math.max(last, this.#origin(end)), end };
  }

  /** How many old words lie before so many as there are now. */
  #origin(at: number): number {
    const change = this.#changes.findLast(({ from }) => from < at);
    return change ? Math.max(change.end, at - change.to + change.end) : at;
  }

  placeOf(caret: number): Held {
    const held = this.#lineAround(caret);
    if (held) return held;
    const old = this.#old;
    const next = old.findIndex(({ end }) => end > caret);
    const at = next < 0 ? old.length : next;
    const [last, first] = [this.#counterpart(at, true), this.#counterpart(at, false)];
    const inside = old[at] && old[at].start < caret ? caret - old[at].start : 0;
    if (inside > 0) {
      const word = this.#now[first];
      const start = word ? Math.min(word.start + inside, word.end) : this.after.length;
      return { start, end: start, text: '', caret: 0 };
    }
    const start = this.#now[last - 1]?.end ?? 0;
    const typed = this.before.slice(old[at - 1]?.end ?? 0, caret);
    if (!typed.includes('\n') && this.#isRewritten(caret)) return this.#behindSigns(start, typed, caret);
    const startOf = (word: number) => Math.max(start, this.#now[word]?.start ?? this.after.length);
    // Brackets that the editor has closed by itself: whoever types them goes over them, where nothing lies between.
    let closed = at;
    for (let place = caret; old[closed]?.start === place && /[)\]}]/.test(old[closed]!.word); closed++) place++;
    const closing = this.before.slice(caret, caret + closed - at);
    const left = this.before.slice(old[at - 1]?.end ?? 0, caret);
    const right = this.before.slice(caret + closing.length, old[closed]?.start ?? this.before.length);
    const isAtEnd = right.includes('\n') || !old[closed];
    const between = this.after.slice(start, startOf(first));
    // Others wrote behind the line, in the same words with which the next one begins.
    const isAdded = isAtEnd && !closing && !/\n/.test(left + between);
    const nextLine = old[closed];
    if (isAdded && nextLine && this.#isLeft(nextLine)) return standAt(start + Math.min(left.length, between.length));
    const isGone = at > 0 && this.#isGone(at - 1);
    const isBefore = !isAtEnd && !closing;
    if (isBefore || isGone || WORD.test(between)) {
      const stand = (behind: number, text = '') => standBehind(start + behind, text);
      if (at > 0 && !left.includes('\n')) {
        if (!isGone) return this.#behindSigns(start, left, caret);
        const sign = /^[;,]*/.exec(between)![0].length;
        return stand(sign + Math.min(left.length, /^[ \t]*/.exec(between.slice(sign))![0].length));
      }
      const below = Math.max(0, between.length - (closing ? 0 : right.length));
      if (isBefore || isGone) return stand(below);
      // Others wrote beside the line in which somebody is about to type, or in it: it stays his.
      if (between.startsWith(`${left}\n`)) return stand(left.length);
      if (between.endsWith(left + right)) return stand(below);
      const signs = /^[;,]*/.exec(between)![0].length;
      return stand(signs, signs > 0 ? left.slice(left.indexOf('\n')) : left);
    }
    const end = startOf(this.#counterpart(closed, false));
    const behind = closing
      ? this.after.slice(this.#now[this.#counterpart(closed, true) - 1]?.end ?? start, end)
      : between;
    // A line that others put behind one that is not finished yet stays below it.
    const isJoined = isAtEnd && old[closed] && !behind.includes('\n');
    const rest = isJoined ? right : isAtEnd && !/^[ \t]*[;,]/.test(right) ? behind.replace(/^[ \t]*[;,]?/, '') : behind;
    if (!left.includes('\n')) return { start, end, text: left + closing + rest, caret: left.length };
    const signs = /[^\s;,]/.test(between);
    const body = left.indexOf('\n');
    const line = between.lastIndexOf('\n');
    const [above, below] = signs
      ? [between.slice(0, Math.max(0, line)).trimEnd(), between.slice(line + 1).trimStart()]
      : [/^[;,]*/.exec(between)![0], ''];
    const head = above || (left.slice(0, body).includes(',') ? ',' : '');
    const text = head + left.slice(body) + (closing ? below + closing + rest : right + below);
    return { start, end, text, caret: head.length + left.length - body };
  }

  /** Whether the line in which a word stood is there as it was. */
  #isLeft({ start, end }: Word): boolean {
    const { before, after } = this;
    const next = before.indexOf('\n', end);
    return after.includes(
      before.slice(Math.max(0, before.lastIndexOf('\n', start)), next < 0 ? before.length : next + 1),
    );
  }

  /** Whether others wrote other words in the line of a caret: that was no formatter, and all stands as they have it. */
  #isRewritten(caret: number): boolean {
    const from = this.before.lastIndexOf('\n', caret - 1) + 1;
    const end = this.before.indexOf('\n', caret);
    const isGone = (at: number) =>
      this.#changes.some(({ start, end, from, to }) => from < to && at >= start && at < end);
    return this.#old.some(
      ({ word, start }, at) => start >= from && (end < 0 || start < end) && WORD.test(word) && isGone(at),
    );
  }

  /** Behind as many signs and spaces as somebody had there, where others left them, and a space that ended the line. */
  #behindSigns(place: number, signs: string, caret: number): Held {
    let start = place;
    while (start < place + signs.length && this.after[start] === signs[start - place]) start++;
    const isAtEnd = [this.before[caret], this.after[start]].every((sign = '\n') => sign === '\n');
    return standBehind(start, isAtEnd ? signs.slice(start - place).match(/[ \t]*$/)![0] : '');
  }

  /** Whether nothing stands in the place of a word. */
  #isGone(at: number): boolean {
    return this.#changes.some(({ start, end, from, to }) => at >= start && at < end && from === to);
  }
}
