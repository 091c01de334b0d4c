import { KnownLines } from './known-lines.ts';
import { type LineChange, lineChanges } from './line-changes.ts';
import { inSingleLines } from './single-lines.ts';
import {
  depthOf,
  keyOf,
  LONG,
  sayTheSame,
  type Word,
  type WordChange,
  wordChanges,
  wordsOf as partsOf,
} from './words.ts';

/** A text's lines, and whether a line feed ends the last of them. */
type Lines = { lines: string[]; ended: boolean };

function linesOf(text: string): Lines {
  const lines = text.split('\n');
  const ended = lines.at(-1) === '';
  if (ended) lines.pop();
  return { lines, ended };
}

/** What becomes of lines that both changed: mine alone, or one below the other. */
export type Meeting = 'mine' | 'both';

/**
 * What two people made of one text, in one: lines that only one of them changed are as he left them, and what both
 * added in one place stands there together. Null when both changed the same lines, unless it is said what to do then.
 */
export function joinChanges(base: string, mine: string, theirs: string, meeting: Meeting): string;
export function joinChanges(base: string, mine: string, theirs: string, meeting?: Meeting): string | null;
export function joinChanges(base: string, mine: string, theirs: string, meeting?: Meeting): string | null {
  if (mine === theirs || theirs === base) return mine;
  if (mine === base) return theirs;
  const inLines = joinInLines(base, mine, theirs);
  if (inLines !== null) return inLines;
  // Mine go over the very lines that both changed, not over all that the other one changed around them.
  const joined = meeting === 'mine' ? null : join(base, mine, theirs, false, meeting);
  const all = joined ?? join(base, mine, theirs, true, meeting);
  if (base.length + theirs.length > LONG) return all;
  const [before, after] = [partsOf(base), partsOf(theirs)];
  // Lines do not always tell where in a text that was laid out anew one has typed: it comes between the same words. Where
  // others wrote or moved some, those may stand elsewhere.
  const isLaidOutAnew = all === null ? sayTheSame(before, after) : equal(wordsIn(before), wordsIn(after));
  const byWords = isLaidOutAnew ? joinWords(base, mine, theirs) : null;
  if (byWords !== null && (all === null || !equal(wordsIn(partsOf(all)), wordsIn(partsOf(byWords))))) return byWords;
  // Who still types is ahead of the formatter, which comes back after the next save.
  return all ?? (isLaidOutAnew ? mine : null);
}

/** What I typed goes along with the lines in which it stands. Null: not all of it is in such lines. */
function joinInLines(base: string, mine: string, theirs: string): string | null {
  const [old, my, their] = [base, mine, theirs].map((text) => text.split('\n')) as [string[], string[], string[]];
  const found = lineChanges(old, their);
  const typed = lineChanges(old, my);
  const own = withoutBrought(typed, found, base);
  // Behind the last line it is open who ends it.
  if (typed.some((change) => !own.includes(change) || change.end === old.length)) return null;
  let known: KnownLines | undefined;
  const placed: LineChange[] = [];
  for (const change of typed) {
    const { start, end } = change;
    // Above all that they changed each line is the same one; below it may be that of a copy, but a long text takes long.
    const isLeft = end < found[0]!.start || (base.length > LONG && start > found.at(-1)!.end);
    const place = isLeft ? null : (known ??= new KnownLines(old, their, found, keyOf)).placeOf(start, end);
    if (!place && found.some((other) => other.start <= end && other.end >= start)) return null;
    const above = found.filter((other) => other.end < start);
    const shift = above.reduce((sum, { start, end, lines }) => sum + lines.length - (end - start), 0);
    const line = place?.line ?? start + shift;
    const lines = place ? change.lines.map(place.indent) : change.lines;
    if (start === end && isBrought(old, change, their, { start: line, lines })) continue;
    placed.push({ start: line, end: line + end - start, lines });
  }
  const joined: string[][] = [];
  let done = 0;
  for (const { start, end, lines } of placed.sort((a, b) => a.start - b.start)) {
    joined.push(their.slice(done, start), lines);
    done = end;
  }
  return [...joined, their.slice(done)].flat().join('\n');
}

/** Whether somebody who has read new lines brings them to the same place, where they would stand twice. */
function isBrought(old: string[], mine: LineChange, their: string[], there: Omit<LineChange, 'end'>): boolean {
  const count = mine.lines.length;
  const stand = (text: string[], lines: string[], at: number) => at >= 0 && equal(text.slice(at, at + count), lines);
  const isNew = (behind: number) =>
    stand(their, there.lines, there.start + behind) && !stand(old, mine.lines, mine.start + behind);
  return mine.lines.some((line) => line.trim() !== '') && (isNew(0) || isNew(-count));
}

/** `isSingle`: each changed line counts alone, as far as it can be told which became which. */
function join(base: string, mine: string, theirs: string, isSingle: boolean, meeting?: Meeting): string | null {
  const [old, my, their] = [linesOf(base), linesOf(mine), linesOf(theirs)];
  const changes = (lines: string[]) => {
    const found = lineChanges(old.lines, lines).flatMap((change) =>
      isSingle ? apartFromSpace(change, old.lines) : change,
    );
    return isSingle ? inSingleLines(old.lines, found) : found;
  };
  const typed = changes(my.lines);
  const found = changes(their.lines).flatMap((change) => withoutSpaceAbove(typed, change, old.lines));
  const left = withoutBrought(typed, found, base);
  const moved = movedLines(old.lines, left, found);
  const right = found.map((change) => ({ ...change, lines: change.lines.filter((line) => !moved.has(keyOf(line))) }));

  const joined: string[] = [];
  let done = 0;
  let { ended } = old;
  while (left.length > 0 || right.length > 0) {
    const { start, end, ours, others } = nextMeeting(left, right);
    const [here, there] = [linesAfter(old.lines, ours, start, end), linesAfter(old.lines, others, start, end)];
    let lines = ours.length === 0 || equal(here, there) ? there : others.length === 0 ? here : null;
    if (start === end) lines ??= bothAdded(here, there);
    const before = old.lines.slice(start, end);
    if (end === old.lines.length && !old.ended) lines ??= bothWentOn(before, here, there);
    const theirsHere = found.filter((change) => change.start < end && change.end > start);
    const asTheyWere = linesAfter(old.lines, theirsHere, start, end);
    // Who still types in a line is ahead of the formatter, which comes back after the next save.
    if (isLaidOut(before, there) || isLaidOut(before, asTheyWere) || isOnlyMoved(before, there, moved)) lines ??= here;
    const keys = asTheyWere.map(keyOf);
    if (!meeting && before.every((line) => !moved.has(keyOf(line)) || keys.includes(keyOf(line))))
      lines ??= joinWords(before.join('\n'), here.join('\n'), asTheyWere.join('\n'))?.split('\n') ?? null;
    if (!lines && !meeting) return null;
    if (meeting === 'both') lines ??= [...there, ...here];
    const [last, other] = !lines || others.length === 0 ? [my, their] : [their, my];
    // Who changes the last line does not take back the line feed that the other one typed behind it.
    ended = start < end && other.ended !== old.ended ? other.ended : last.ended;
    for (const line of old.lines.slice(done, start)) joined.push(line);
    for (const line of lines ?? here) joined.push(line);
    done = end;
  }
  for (const line of old.lines.slice(done)) joined.push(line);
  // Behind the last change all three have the same lines.
  if (done < old.lines.length) ended = my.ended === old.ended ? their.ended : my.ended;
  return joined.join('\n') + (ended && joined.length > 0 ? '\n' : '');
}

/** The empty lines that went with those above them: somebody may have begun to type there. */
function apartFromSpace(change: LineChange, old: string[]): LineChange[] {
  const { start, end, lines } = change;
  let space = end;
  while (space > start && old[space - 1]!.trim() === '') space--;
  if (space === end || lines.length === 0 || lines.at(-1)!.trim() === '') return [change];
  return [
    { start, end: space, lines },
    { start: space, end, lines: [] },
  ];
}

/** A formatter wants no empty lines at the end of a text, and had not read yet what is typed below them. */
function withoutSpaceAbove(typed: LineChange[], change: LineChange, old: string[]): LineChange[] {
  const { start, lines } = change;
  const isEmpty = (line: string | undefined) => line?.trim() === '';
  const isGone = lines.length === 0 || !old.slice(start, change.end).every(isEmpty);
  const isAbove = typed.some(({ start, end, lines }) => start === end && start === change.end && !lines.every(isEmpty));
  if (!isGone || !isAbove || isEmpty(lines.at(-1))) return [change];
  let { end } = change;
  while (end > start && isEmpty(old[end - 1])) end--;
  return start === end ? [] : [{ start, end, lines }];
}

/** The same new line in both is one line, wherever a formatter has sorted it to: it stands where theirs does. */
function withoutBrought(mine: LineChange[], theirs: LineChange[], base: string): LineChange[] {
  const adds = ({ start, end }: LineChange) => start === end;
  if (mine.every(({ lines }) => lines.length === 0)) return mine;
  const brought = new Set(theirs.flatMap(({ lines }) => lines).map(keyOf));
  const isBrought = (line: string) => {
    const words = wordsOf(line);
    if (line.trim() === '') return true;
    // What many lines say is no sign that two of them are one.
    return brought.has(keyOf(line)) && (words.length === 0 || words.some((word) => !base.includes(word)));
  };
  const isOne = ({ lines }: LineChange) => lines.some((line) => wordsOf(line).length > 1) && lines.every(isBrought);
  const isMet = ({ start, end }: LineChange) => theirs.some((other) => other.start < end && other.end > start);
  return mine.flatMap((change) => {
    if (!isOne(change) || (!adds(change) && isMet(change))) return [change];
    // What it took the place of goes all the same.
    return adds(change) ? [] : [{ ...change, lines: [] }];
  });
}

/** What one of them put there with more around it stands there once: an undo and git may bring back the same line. */
function bothAdded(mine: string[], theirs: string[]): string[] {
  const holds = (all: string[], some: string[]) => {
    const keys = some.map(keyOf);
    const isHere = (at: number) => keys.every((key, line) => keyOf(all[at + line]!) === key);
    const places = Math.max(0, all.length - some.length + 1);
    return some.some((line) => wordsOf(line).length > 1) && Array.from({ length: places }, (_, at) => at).some(isHere);
  };
  return holds(mine, theirs) ? mine : holds(theirs, mine) ? theirs : [...mine, ...theirs];
}

/** The lines that a formatter sorted while somebody still types in them: they stay where that is. */
function movedLines(old: string[], mine: LineChange[], theirs: LineChange[]): Set<string> {
  const brought = new Set(theirs.flatMap(({ lines }) => lines).map(keyOf));
  const gone = new Set(theirs.flatMap(({ start, end }) => old.slice(start, end)).map(keyOf));
  const isMet = ({ start, end }: LineChange) => mine.some((own) => own.start < end && own.end > start);
  // Also the lines beside those, where both changed the same ones: they would stand here and there.
  const concerned = [...mine.filter(({ lines }) => lines.length > 0), ...theirs.filter(isMet)];
  const typedIn = concerned.flatMap(({ start, end }) => old.slice(start, end)).map(keyOf);
  return new Set(typedIn.filter((key) => key.includes(' ') && brought.has(key) && gone.has(key)));
}

/** Whether nothing else became of some lines than that a formatter sorted them. */
function isOnlyMoved(before: string[], after: string[], moved: Set<string>): boolean {
  if (!before.some((line) => moved.has(keyOf(line)))) return false;
  const left = before.map(keyOf).filter((key) => !moved.has(key));
  return equal(left.toSorted(), after.map(keyOf).toSorted());
}

const wordsOf = (text: string): string[] => text.match(/[\p{L}\p{N}_$]+/gu) ?? [];

/** Takes the next change off the two lists, with all that concern the same lines, or else add to the same place. */
function nextMeeting(left: LineChange[], right: LineChange[]) {
  const start = Math.min(left[0]?.start ?? Infinity, right[0]?.start ?? Infinity);
  const ours: LineChange[] = [];
  const others: LineChange[] = [];
  const lists = [
    [left, ours],
    [right, others],
  ] as const;
  const adds = (change: LineChange | undefined) => change?.start === start && change.end === start;
  for (const [list, taken] of lists) if (adds(list[0])) taken.push(list.shift()!);
  if (ours.length + others.length > 0) return { start, end: start, ours, others };

  let end = start + 1;
  for (let grew = true; grew;) {
    grew = false;
    for (const [list, taken] of lists) {
      while (list[0] && list[0].start < end) {
        end = Math.max(end, list[0].end);
        taken.push(list.shift()!);
        grew = true;
      }
    }
  }
  return { start, end, ours, others };
}

function linesAfter(lines: string[], changes: LineChange[], start: number, end: number): string[] {
  const result: string[] = [];
  let done = start;
  for (const change of changes) {
    result.push(...lines.slice(done, change.start), ...change.lines);
    done = change.end;
  }
  return [...result, ...lines.slice(done, end)];
}

const equal = (one: string[], other: string[]): boolean =>
  one.length === other.length && one.every((line, at) => line === other[at]);

/** Whether lines differ only in what a formatter decides: spaces, the kind of quotes, and the sign that ends a line. */
function isLaidOut(before: string[], after: string[]): boolean {
  const indentation = (lines: string[]) => lines.find((line) => line.trim())?.match(/^\s*/)![0];
  const signs = (lines: string[]) => lines.map(keyOf).filter(Boolean).join(' ');
  return indentation(before) === indentation(after) && signs(before) === signs(after);
}

/** A program that adds a line to a text without a last line feed goes on in the very line where somebody types. */
function bothWentOn(old: string[], mine: string[], theirs: string[]): string[] | null {
  const [before, my, their] = [old.join('\n'), mine.join('\n'), theirs.join('\n')];
  return my.startsWith(before) && their.startsWith(before) ? (my + their.slice(before.length)).split('\n') : null;
}

const wordsIn = (words: Word[]) => words.map(({ word }) => word.replace(/['`]/, '"'));

/** What both changed in the same lines, where neither touched the other's words. Null: they did. */
function joinWords(base: string, mine: string, theirs: string): string | null {
  const [old, my, their] = [base, mine, theirs].map(partsOf) as [Word[], Word[], Word[]];
  if (my.length === 0 || their.length === 0) return null;
  // A sign that ends a statement or parts a list is no word, and would be left out.
  const signs = (text: string) => text.match(/[\p{L}\p{N}_$]+|\S/gu) ?? [];
  if (
    lineChanges(signs(base), signs(mine)).some(
      ({ lines }) => lines.length > 0 && lines.every((sign) => /[;,]/.test(sign)),
    )
  )
    return null;
  const found = wordChanges(old, their);
  const gap = (text: string, words: Word[], at: number) =>
    text.slice(words[at - 1]?.end ?? 0, words[at]?.start ?? text.length);
  let joined = theirs;
  const says = ({ start, end, from, to }: WordChange) =>
    [...old.slice(start, end), ...their.slice(from, to)].some(({ word }) => /[\p{L}\p{N}"'`]/u.test(word));
  const wordsAt = (words: Word[], from: number, to: number) => words.slice(from, to).map(({ word }) => word);
  for (const { start, end, from, to } of wordChanges(old, my).reverse()) {
    const isSame = (other: WordChange) =>
      other.start === start && other.end === end && equal(wordsAt(my, from, to), wordsAt(their, other.from, other.to));
    if (found.some(isSame)) continue;
    const come = wordsAt(my, from, to).filter((word) => !/[{}]/.test(word));
    const isMet = (other: WordChange) => {
      if (other.start > end || other.end < start) return false;
      const isBeside = other.start === end || other.end === start;
      if (!isBeside) return true;
      // What both put there would stand there twice.
      return (
        wordsAt(their, other.from, other.to).some((word) => come.includes(word)) ||
        ((start === end || other.start === other.end) && says(other))
      );
    };
    if (found.some(isMet)) return null;
    // Who types behind a word does so before the bracket that comes there, and who has begun a line below it.
    const isBelow = gap(mine, my, from).includes('\n');
    const isBefore = (other: WordChange) =>
      other.end < start || (other.end === start && (isBelow || start < end || other.start < other.end));
    const shift = found.reduce((sum, other) => (isBefore(other) ? other.to - other.end : sum), 0);
    const [left, right] = [start + shift, end + shift];
    // Space that I left as it was is theirs, for a line may have another depth by now. But one that they put behind mine,
    // which was not finished yet, stays below it.
    const before = start < end && gap(base, old, start) === gap(mine, my, from);
    const isPulledUp = start === end && gap(mine, my, to).includes('\n') && !gap(theirs, their, right).includes('\n');
    const behind = gap(base, old, end) === gap(mine, my, to) && !isPulledUp;
    joined =
      joined.slice(0, their[left - 1]?.end ?? 0) +
      (from < to || !behind ? (before ? gap(theirs, their, left) : gap(mine, my, from)) : '') +
      (from < to ? mine.slice(my[from]!.start, my[to - 1]!.end) : '') +
      (from < to || behind ? (behind ? gap(theirs, their, right) : gap(mine, my, to)) : '') +
      joined.slice(their[right]?.start ?? theirs.length);
  }
  const opened = (words: Word[]) => depthOf(words) - depthOf(old);
  return opened(partsOf(joined)) === opened(my) + opened(their) ? joined : null;
}
