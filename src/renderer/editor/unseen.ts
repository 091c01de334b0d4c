/** Whether somebody who wrote a file had read what was saved there before. */
import { type LineChange, lineChanges } from './line-changes.ts';
import { LONG, sayTheSame, wordsOf as partsOf } from './words.ts';

/** Words and signs; what only the layout of code asks for is none. */
const WORDS = /[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$;,()'"`]/gu;
const LAYOUT = /[\s;,()'"`]+/g;
/** But for what a linter writes anew. */
const NAMES = /(?!(?:let|var|const|function|return)(?![\p{L}\p{N}_]))(?<![\p{L}\p{N}_])[\p{L}\p{N}_]+/gu;
const ALL_SIGNS = /[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$]/gu;

/**
 * Whether a text was made without the last change of another: words that it brought are missing, however all is laid
 * out, for a formatter leaves no line as it was typed. A change that brought none is judged by what the text is nearer to.
 */
export function isUnseen(before: string, after: string, text: string): boolean {
  const [old, mine, theirs] = [before, after, text].map((one) => one.split('\n'));
  const since = lineChanges(mine!, theirs!);
  let hasWords = false;
  let names: Set<string> | undefined;
  let shift = 0;
  for (const { start, end, lines } of lineChanges(old!, mine!)) {
    const from = start + shift;
    shift += lines.length - (end - start);
    const added = newIn(wordsOf(old!.slice(start, end)), wordsOf(lines));
    hasWords ||= added.length > 0;
    const [here, there, place] = around(mine!, theirs!, since, from, from + lines.length);
    // A program that goes on in an unfinished line makes one word of its last and the next.
    if (added.length === 0 || withoutSpace(there).includes(withoutSpace(here))) continue;
    const saying = lettersOf(lines) === '' ? marksOf : lettersOf;
    if (!saying(old!.slice(start, end)).includes(saying(lines)) && saying(there).includes(saying(here))) continue;
    const ahead = wordsOf(mine!.slice(place, from)).length;
    const gone = lineChanges(wordsOf(here), wordsOf(there)).filter(({ start, end }) => end > start);
    const isGone = added.some(({ from, to }) =>
      gone.some(({ start, end }) => start < to + ahead && end > from + ahead),
    );
    if (!isGone) continue;
    names ??= namesOf(before);
    const was = [...here.slice(0, from - place), ...old!.slice(start, end), ...here.slice(from - place + lines.length)];
    if (!areKnown(lines, names, was, here, there) && !lines.every((line) => isMoved(line, before, after, text)))
      return true;
  }
  return !hasWords && isNearer(before, after, text);
}

const namesOf = (text: string) => new Set(text.match(NAMES));

/**
 * Whether all names that came with some lines stand in what took their place, which can have them only from there: a
 * linter changes what stands around them.
 */
function areKnown(lines: string[], before: Set<string>, was: string[], here: string[], there: string[]): boolean {
  const came = [...namesOf(lines.join('\n'))].filter((name) => !before.has(name));
  const known = namesOf(there.join('\n'));
  return came.length > 0 ? came.every((name) => known.has(name)) : areLeft(was, here, there);
}

/** Whether some of the words that came are left, which nobody would have added who had not read them. */
function areLeft(was: string[], here: string[], there: string[]): boolean {
  const come = (lines: string[]) => {
    const left = wordsOf(was);
    return wordsOf(lines).filter((word) => left.indexOf(word) < 0 || left.splice(left.indexOf(word), 1).length === 0);
  };
  const [typed, left] = [come(here), come(there)];
  return namesOf(left.join(' ')).size > 0 && left.every((word) => typed.includes(word));
}

/**
 * Whether a typed line stands somewhere else, however it is laid out and sorted. Of one word or two that tells nothing:
 * then all that was written must be there, and nothing else.
 */
function isMoved(line: string, before: string, after: string, text: string): boolean {
  const words = wordsOf([line]);
  if (words.length === 0) return true;
  if (words.length < TELLING) return areSameWords(after, text);
  return placesOf(words, text) > placesOf(words, before);
}

const TELLING = 3;
/** So much room a formatter gives to each word. */
const ROOM = 40;

/** How often some words stand side by side, in any order. */
function placesOf(words: string[], text: string): number {
  const key = sorted(words);
  const rarest = words
    .map((word) => ({ word, parts: text.split(word) }))
    .reduce((one, other) => (other.parts.length < one.parts.length ? other : one));
  const places = new Set<number>();
  const room = words.join('').length + words.length * ROOM;
  let at = -rarest.word.length;
  for (const part of rarest.parts.slice(0, -1)) {
    at += rarest.word.length + part.length;
    const start = Math.max(0, at - room);
    const near = [...text.slice(start, at + room).matchAll(WORDS)];
    for (let first = 0; first + words.length <= near.length; first++)
      if (sorted(near.slice(first, first + words.length).map(([word]) => word)) === key)
        places.add(start + near[first]!.index);
  }
  return places.size;
}

const sorted = (words: string[]): string => words.toSorted().join(' ');

/** Whether a formatter may have made one text of the other. */
export function areSameWords(one: string, other: string): boolean {
  const isAsLong = one.replace(LAYOUT, '').length === other.replace(LAYOUT, '').length;
  return isAsLong && sorted(wordsOf([one])) === sorted(wordsOf([other]));
}

/**
 * Which of some texts, the last one first, a formatter has read that made nothing of it but another layout, or a linter
 * that also wrote some of it in another way. Undefined: they changed more.
 */
export function readBy(theirs: string, texts: string[]): string | undefined {
  if (theirs.length > LONG) return undefined;
  const [letters, signs, words, counts] = [withoutSpace([theirs]), signsOf(theirs), partsOf(theirs), countsOf(theirs)];
  // Signs that are missing were typed since.
  const isWhole = (text: string) => countsOf(text).every((count, sign) => count <= counts[sign]!);
  return texts.find(
    (text) =>
      withoutSpace([text]) === letters ||
      (isWhole(text) && (signsOf(text) === signs || sayTheSame(partsOf(text), words))),
  );
}

const countsOf = (text: string): number[] => [...'()[]{};,'].map((sign) => text.split(sign).length);

/** A text without its layout, but for what stands in quotes. */
const signsOf = (text: string): string =>
  text.replace(/(["'`])((?:\\.|(?!\1)[^\\\n])*)\1|[\s;,]+/g, (_, quote, inner: string) => (quote ? `"${inner}"` : ''));

const withoutSpace = (lines: string[]): string => lines.join('').replace(/\s+/g, '');

/** What lines say after any formatter: that also changes the marks of lists and headings, numbers, and capitals. */
const lettersOf = (lines: string[]): string =>
  lines.map((line) => LIKE.reduce((text, [one, other]) => text.replace(one, other), line.toLowerCase())).join('');

/** Where there are no letters, as in a rule between two paragraphs. */
const marksOf = (lines: string[]): string => withoutSpace(lines).replace(/[*_~`+]/g, '-');

const LIKE: [RegExp, string][] = [
  [/^\s*\d+[.)]\s/, ''],
  [/(\.\d*?)0+(?!\d)/g, '$1'],
  [/(?<![\w.])0+(?=\.\d)/g, ''],
  [/\bu(?=['"])/g, ''],
  [/\b(let|var)\b/g, 'const'],
  [/[^\p{L}\p{N}]+/gu, ''],
];

const wordsOf = (lines: string[]): string[] => lines.join('\n').match(WORDS) ?? [];

/** Where words stand in a text that were not in the one before. */
function newIn(before: string[], after: string[]): { from: number; to: number }[] {
  let shift = 0;
  return lineChanges(before, after).flatMap(({ start, end, lines }) => {
    const from = start + shift;
    shift += lines.length - (end - start);
    return lines.length > 0 ? [{ from, to: from + lines.length }] : [];
  });
}

/** Some lines with all around them that changed together with them, what stands there in the other text, and where. */
function around(
  mine: string[],
  theirs: string[],
  since: LineChange[],
  from: number,
  to: number,
): [string[], string[], number] {
  const isMet = ({ start, end }: LineChange) => start < to && end > from;
  let [first, last] = [since.findIndex(isMet), since.findLastIndex(isMet)];
  if (first < 0) return [[], [], from];
  // A bracket that is alone in its line is taken for any other.
  const isNext = (one: number, other: number) =>
    since[one] &&
    since[other] &&
    !mine.slice(since[one].end, since[other].start).some((line) => /[\p{L}\p{N}]/u.test(line));
  while (isNext(first - 1, first)) first--;
  while (isNext(last, last + 1)) last++;
  const met = since.slice(first, last + 1);
  const [start, end] = [Math.min(from, met[0]!.start), Math.max(to, met.at(-1)!.end)];
  const growth = (changes: LineChange[]) =>
    changes.reduce((sum, { start, end, lines }) => sum + lines.length - (end - start), 0);
  const there = start + growth(since.slice(0, first));
  return [mine.slice(start, end), theirs.slice(there, there + end - start + growth(met)), start];
}

/** In words, else in signs, else in lines. */
function isNearer(one: string, other: string, text: string): boolean {
  const [here, there] = [distance(one, text), distance(other, text)];
  const decisive = here.findIndex((value, measure) => value !== there[measure]);
  return decisive < 0 || here[decisive]! < there[decisive]!;
}

/** How many words came and went from one text to another, how many signs, and how many lines. */
function distance(before: string, after: string): number[] {
  const [old, now] = [before, after].map((text) => text.replace(/['`]/g, '"').split('\n')) as [string[], string[]];
  const changes = lineChanges(old, now);
  const changed = (measure: (lines: string[]) => string[]) =>
    changes.reduce((sum, { start, end, lines }) => sum + changeOf(measure(old.slice(start, end)), measure(lines)), 0);
  const tokens = (kind: RegExp) => changed((lines) => lines.join('\n').match(kind) ?? []);
  return [tokens(WORDS), tokens(ALL_SIGNS), changed((lines) => lines)];
}

const changeOf = (before: string[], after: string[]): number =>
  lineChanges(before, after).reduce((sum, { start, end, lines }) => sum + end - start + lines.length, 0);
