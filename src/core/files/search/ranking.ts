/**
 * How well a path answers what was typed, as a person who knows the file would type it: its name or the start of it, the
 * first letters of its words ("SprApp", "cde"), some folders on the way. Capitals that are typed are meant.
 */
type Query = { words: Word[]; wantsTests: boolean };
type Word = { text: string; lower: string; isPath: boolean };

/** What one letter is worth. */
const FOUND = 4;
const NEXT_TO_LAST = 8;
const BEGINS_WORD = 7;
const AS_TYPED = 2;
const SKIPPED_WORD = 2;
const NOT_A_WORD = 6;

const NAME = 1000;
const WHOLE = 300;
const TEST = 40;

export function queryOf(typed: string): Query {
  const words = typed
    .split(/\s+/)
    .filter(Boolean)
    .map((text) => ({ text, lower: text.toLowerCase(), isPath: text.includes('/') }));
  return { words, wantsTests: /test|spec/i.test(typed) };
}

/**
 * Zero when the path does not answer. `lower` is the path in lower case, `name` where its last part begins.
 */
export function rank(path: string, lower: string, name: number, query: Query): number {
  let worth = 0;
  let inName = false;
  for (const word of query.words) {
    const found = word.isPath ? 0 : rankName(path, lower, name, word);
    // In the folders whole parts count more than letters here and there.
    const elsewhere = found > 0 ? 0 : rankFolders(path, lower, word);
    if (found + elsewhere <= 0) return 0;
    inName ||= found > 0;
    worth += found + elsewhere;
  }
  worth /= query.words.length;
  if (inName) worth += NAME;
  if (!query.wantsTests && isTest(lower, name)) worth -= TEST;
  // Of two that answer alike the one nearer to the top is meant. Whatever answers is worth something.
  return Math.max(1, worth - Math.min(path.length, 400) / 20);
}

function rankName(path: string, lower: string, name: number, word: Word): number {
  if (!holds(lower, name, word.lower)) return 0;
  const letters = align(path, lower, name, word);
  if (!lower.startsWith(word.lower, name)) return letters;
  const end = name + word.lower.length;
  const isWhole = end === lower.length || lower[end] === '.';
  return letters + (isWhole ? WHOLE : WHOLE / 4) + (end === lower.length ? 10 : 0);
}

function rankFolders(path: string, lower: string, word: Word): number {
  const whole = lower.lastIndexOf(word.lower);
  if (whole >= 0) return beginsWord(path, whole) ? WHOLE / 2 : WHOLE / 4;
  if (!holds(lower, 0, word.lower)) return 0;
  // Of a path with a folder left out, "web/order.ts", the rest is still as one would type it.
  return word.isPath ? align(path, lower, 0, word) : 1;
}

/** Whether the letters are there at all, in this order. */
function holds(lower: string, from: number, letters: string): boolean {
  for (let at = 0; at < letters.length; at++) {
    from = lower.indexOf(letters[at]!, from) + 1;
    if (from === 0) return false;
  }
  return true;
}

/** A test stands beside what it tests and has its name. */
function isTest(lower: string, name: number): boolean {
  return (
    /(?:^|\/)(?:tests?|specs?|__tests__|testing)\//.test(lower) || /(?:test|spec|tests)\.\w+$/.test(lower.slice(name))
  );
}

function beginsWord(path: string, at: number): boolean {
  if (at === 0) return true;
  const [before, here] = [path.charCodeAt(at - 1), path.charCodeAt(at)];
  if (!isLetterOrDigit(before)) return true;
  return isCapital(here) && (!isCapital(before) || isLower(path.charCodeAt(at + 1)));
}

const isCapital = (code: number): boolean => code >= 65 && code <= 90;
const isLower = (code: number): boolean => code >= 97 && code <= 122;
const isLetterOrDigit = (code: number): boolean =>
  (code >= 48 && code <= 57) || isCapital(code) || isLower(code) || code > 127;

const LONGEST = 512;
/** By place: the best that the letters so far are worth when the last of them lies there. */
let before = new Float64Array(LONGEST);
let here = new Float64Array(LONGEST);

/** Lays the letters over the text in the best way there is; a share of the most they could be worth, up to 100. */
function align(path: string, lower: string, from: number, { text, lower: wanted }: Word): number {
  const length = Math.min(lower.length - from, LONGEST);
  if (wanted.length > length) return 0;
  let first = 0;
  for (let letter = 0; letter < wanted.length; letter++) {
    let best = -Infinity;
    let next = -1;
    const code = wanted.charCodeAt(letter);
    const typed = text.charCodeAt(letter);
    for (let at = first; at < length; at++) {
      // What came before this place, less for each word that is passed over.
      if (letter > 0 && at > 0) {
        if (beginsWord(path, from + at - 1)) best -= SKIPPED_WORD;
        best = Math.max(best, before[at - 1]!);
      }
      here[at] = -Infinity;
      if (lower.charCodeAt(from + at) !== code) continue;
      const starts = beginsWord(path, from + at);
      let worth = FOUND + (starts ? BEGINS_WORD : 0);
      if (isCapital(typed)) worth += path.charCodeAt(from + at) === typed ? AS_TYPED : starts ? 0 : -NOT_A_WORD;
      const joined = letter > 0 && at > 0 ? before[at - 1]! + NEXT_TO_LAST : -Infinity;
      // A letter in the middle of a word that does not follow the last one is there by chance.
      const apart = letter === 0 ? 0 : best - (starts ? 0 : NOT_A_WORD);
      here[at] = worth + Math.max(joined, apart);
      if (next < 0 && here[at]! > -Infinity) next = at;
    }
    if (next < 0) return 0;
    first = next + 1;
    [before, here] = [here, before];
    before.fill(-Infinity, 0, next);
  }
  let best = -Infinity;
  for (let at = 0; at < length; at++) best = Math.max(best, before[at]!);
  const most = wanted.length * (FOUND + NEXT_TO_LAST) + BEGINS_WORD;
  return Math.max(1, (100 * best) / most - Math.min(length - wanted.length, 60) / 4);
}
