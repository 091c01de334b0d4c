/** What somebody pastes who wants to go to a file: its name, or whatever a program printed about a place in it. */
type PastedPlace = { path: string; line?: number; column?: number };

/** "x.ts:10:24", "x.ts(14,3)", "x.ts#L12" and "x.ts#L12-L20"; what stands behind them is of no use. */
const WITH_PLACE = /^(.+?)(?::(\d+)(?::(\d+))?|\((\d+)(?:[,:](\d+))?\)|#L(\d+)(?:C(\d+))?(?:-\S+)?)(?!\d)/;
/** As in `File "x.py", line 12, in main`. */
const IN_WORDS = /"([^"]+)", line (\d+)/;
const AROUND = /^["'`<([{]+|["'`>)\]},.;:]+$/g;

export function pastedPlace(typed: string): PastedPlace {
  const text = typed.trim();
  const [, quoted, line] = IN_WORDS.exec(text) ?? [];
  if (quoted !== undefined) return { path: quoted, line: Number(line) };
  const words = text.replace(/(\(\d+,)\s+(?=\d+\))/g, '$1').split(/\s+/);
  for (const word of words) {
    const place = placeIn(word);
    if (place && (words.length === 1 || /[/.]/.test(place.path))) return place;
  }
  // Several words are several parts of a path; only one that is all there stands between signs.
  return { path: words.length === 1 ? plain(text) : text.replace(/^(["'`])(.+)\1$/, '$2') };
}

function placeIn(word: string): PastedPlace | null {
  const [, before, ...numbers] = WITH_PLACE.exec(withoutAddress(word)) ?? [];
  if (before === undefined || before.includes('://')) return null;
  const [line, column] = numbers.filter((number) => number !== undefined).map(Number);
  // What is called stands before the place: "read(x.ts:10)".
  const path = plain(before.slice(openBracket(before) + 1));
  return { path, ...(line !== undefined && { line }), ...(column !== undefined && { column }) };
}

/** Where the last bracket opens that does not close; -1 without one. */
function openBracket(text: string): number {
  const open: number[] = [];
  for (const [at, sign] of [...text].entries()) {
    if (sign === '(') open.push(at);
    else if (sign === ')') open.pop();
  }
  return open.at(-1) ?? -1;
}

function plain(word: string): string {
  const text = withoutAddress(word);
  const bare = text.replace(AROUND, '');
  // "main." is a name on its way, and "[id].ts" one of its own.
  return /[/.]/.test(bare) && !/^[([][^/]*[)\]]/.test(text) ? bare : text;
}

/** A path as a browser or a hosted repository gives it. */
function withoutAddress(word: string): string {
  const local = /^["'`<(]*file:\/\/(?=\/)/.exec(word);
  if (!local) return word.replace(/^https?:\/\/\S+?\/blob\/[^/]+\//, '');
  try {
    return decodeURIComponent(word.slice(local[0].length));
  } catch {
    return word.slice(local[0].length);
  }
}
