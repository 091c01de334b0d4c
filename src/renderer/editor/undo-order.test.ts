import { expect, test } from 'vitest';
import { type Change, changesBetween } from './text-changes.ts';
import { type Step, takeIn } from './undo-order.ts';

/** A text with the steps that led to it, as an editor keeps them. */
class Written {
  past: Step[] = [];
  future: Step[] = [];

  constructor(public text: string) {}

  /** Replaces places of the text, given from its start to its end. */
  #changes(...edits: [from: number, to: number, text: string][]): Change[] {
    let grown = 0;
    return edits.map(([from, to, newText]) => {
      const change = { oldPosition: from, oldText: this.text.slice(from, to), newPosition: from + grown, newText };
      grown += newText.length - (to - from);
      return change;
    });
  }

  #go(changes: Change[], isBack: boolean): void {
    for (const { oldPosition, oldText, newPosition, newText } of changes.toReversed()) {
      const [at, gone, come] = isBack ? [newPosition, newText, oldText] : [oldPosition, oldText, newText];
      expect(this.text.slice(at, at + gone.length)).toBe(gone);
      this.text = this.text.slice(0, at) + come + this.text.slice(at + gone.length);
    }
  }

  type(...edits: [number, number, string][]): this {
    const changes = this.#changes(...edits);
    this.#go(changes, false);
    this.past.push({ changes, theirs: false });
    this.future = [];
    return this;
  }

  others(...edits: [number, number, string][]): this {
    return this.#takeIn(this.#changes(...edits));
  }

  /** Others put a whole text there, as git and formatters do. */
  becomes(text: string): this {
    return this.#takeIn(changesBetween(this.text, text));
  }

  #takeIn(changes: Change[]): this {
    this.#go(changes, false);
    const { text } = this;
    const read = (from: number, to: number) => text.slice(Math.max(0, from), Math.max(0, to));
    takeIn(this.past, this.future, changes, { all: () => text, read });
    return this;
  }

  undo(): string {
    const step = this.past.pop();
    if (step) this.future.push(step);
    this.#go(step?.changes ?? [], true);
    return this.text;
  }

  redo(): string {
    const step = this.future.pop();
    if (step) this.past.push(step);
    this.#go(step?.changes ?? [], false);
    return this.text;
  }
}

test('undo takes back what one typed, and theirs only when nothing else is left', () => {
  const text = new Written('one two three')
    .type([3, 3, '!'])
    .others([5, 8, 'TWO'])
    .type([0, 0, '>'])
    .others([0, 0, '#']);
  expect(text.text).toBe('#>one! TWO three');
  const back = [text.undo(), text.undo(), text.undo(), text.undo()];
  expect(back).toEqual(['#one! TWO three', '#one TWO three', 'one TWO three', 'one two three']);
  expect([text.redo(), text.redo(), text.redo(), text.redo()]).toEqual([
    ...back.slice(0, 3).reverse(),
    '#>one! TWO three',
  ]);
});

test('what others made of the typed words comes first, and a formatter changes no step', () => {
  const gone = new Written('a b').type([1, 1, ' typed words']).others([0, 15, 'new']);
  expect([gone.undo(), gone.undo()]).toEqual(['a typed words b', 'a b']);
  const laidOut = new Written('a').type([1, 1, ' b=c;']).others([3, 4, ' = ']);
  expect([laidOut.text, laidOut.undo(), laidOut.redo()]).toEqual(['a b = c;', 'a', 'a b = c;']);
  const words = new Written('').type([0, 0, 'a=1;']).type([4, 4, 'b=2;  ']).others([1, 10, ' = 1;b = 2;']);
  expect([words.text, words.undo(), words.undo()]).toEqual(['a = 1;b = 2;', 'a = 1;', '']);
});

test('what brought back or moved the words of a step is undone before it, and whole', () => {
  const lines = 'a b\nc d\ne f\ng h\n';
  const back = new Written(lines).type([3, 11, '']).becomes(lines);
  expect([back.undo(), back.undo(), back.undo()]).toEqual(['a b\ng h\n', lines, lines]);
  const sorted = new Written(lines).type([15, 15, '\nb c']).becomes('a b\nb c\nc d\ne f\ng h\n');
  expect([sorted.undo(), sorted.undo()]).toEqual([`${lines}b c\n`, lines]);
  // An earlier version of a line is that line, and one whose words stand everywhere is told by its neighbours.
  const earlier = new Written('a b c\nd\n').type([2, 3, 'x']).type([0, 6, '']).becomes('a b c\nd\n');
  expect([earlier.undo(), earlier.undo(), earlier.undo()]).toEqual(['d\n', 'a x c\nd\n', 'a b c\nd\n']);
  const blocks = '{\n  a\n}\n{\n  a\n}\nb\n';
  const block = new Written(blocks).type([8, 16, '']).becomes(blocks);
  expect([block.undo(), block.undo()]).toEqual(['{\n  a\n}\nb\n', blocks]);
});

test('a short line that came back is undone before the step that took it, wherever a comparison puts it', () => {
  const text = 'a b\n}\n\n\n\nc d\n  return null;\n  return null;\ne f\n';
  const whole: [from: number, to: number][] = [
    [6, 7],
    [8, 9],
    [4, 7],
    [13, 28],
    [12, 27],
  ];
  for (const [from, to] of whole) {
    const written = new Written(text).type([from, to, '']);
    const without = written.text;
    written.becomes(text);
    expect([written.undo(), written.undo()], `from ${from} to ${to}`).toEqual([without, text]);
  }
  // Another step had taken the lines beside it, and only a part of this one came back.
  const beside = new Written('a b\n}\n\n\nc d\n').type([3, 5, '']).type([3, 4, '']).becomes('a b\n}\n\n\nc d\n');
  expect(beside.undo()).toBe('a b\n\nc d\n');
  const part = new Written('a b\n}\nc d\ne f\n').type([4, 10, '']).becomes('a b\n}\ne f\n');
  expect([part.undo(), part.undo()]).toEqual(['a b\ne f\n', 'a b\n}\nc d\ne f\n']);
  // What others wrote elsewhere stays.
  const elsewhere = new Written(text).type([6, 7, '']).becomes(`${text.slice(0, 6)}${text.slice(7)}{\n}\n\n`);
  expect(elsewhere.undo()).toBe(`${text}{\n}\n\n`);
});

test('what came and went leaves no step', () => {
  const text = new Written('a b\nc d\n').type([3, 3, '\ne f']);
  text.becomes('a b\nc d\n').becomes('a b\ne f\nc d\n').becomes('g h\n').becomes('').becomes('a b\ne f\nc d\n');
  expect([text.undo(), text.past]).toEqual(['a b\nc d\n', []]);
});

test('what was undone can be done again after others wrote', () => {
  const text = new Written('one two').type([7, 7, ' three']);
  text.undo();
  text.others([0, 3, 'ONE']);
  expect([text.redo(), text.undo(), text.undo()]).toEqual(['ONE two three', 'ONE two', 'one two']);
});

/** Numbers below an end, the same in each run. */
function chance(seed: number) {
  return (end: number) => (seed = (seed * 48_271) % 2_147_483_647) % end;
}

test('whatever moves, comes back and is undone, no line stands twice, and none is gone that a step was not about', () => {
  const below = chance(7);
  for (let round = 0; round < 3_000; round++) {
    let made = 0;
    const line = () => (below(4) ? `  word${made++}x = f(a, ${below(9)})` : ['}', '', '  return null;'][below(3)]!);
    const text = new Written(Array.from({ length: 6 }, () => `${line()}\n`).join(''));
    const known = [text.text];
    const wordsOf = (some: string) => some.match(/word\d+x/g) ?? [];
    const undo = () => {
      const [before, step] = [text.text, text.past.at(-1)];
      text.undo();
      const about = step?.changes.map(({ oldText, newText }) => oldText + newText).join('\n') ?? '';
      const gone = wordsOf(before).filter((word) => !text.text.includes(word) && !about.includes(word));
      if (!step?.theirs) expect(gone, `round ${round}`).toEqual([]);
    };
    for (let step = 0; step < 12; step++) {
      const lines = text.text.split('\n').slice(0, -1);
      const at = below(lines.length + 1);
      const from = lines.slice(0, at).join('\n').length + (at > 0 ? 1 : 0);
      const end = from + (lines[at]?.length ?? -1);
      const joined = (some: string[]) => some.map((one) => `${one}\n`).join('');
      const acts = [
        () => text.type([from, from, `${line()}\n`]),
        () => text.type([Math.max(0, from - 1), Math.max(0, from - 1), `\n${line()}`]),
        () => text.type([from, end + 1, '']),
        () => text.type([Math.max(0, from - 1), Math.max(0, end), '']),
        () => text.becomes(joined(lines.toSorted())),
        () => text.becomes(joined([...lines.slice(at), ...lines.slice(0, at)])),
        () => text.becomes(text.text.replace(/^ +/gm, '\t').replace(/\)$/gm, ');')),
        () => text.becomes(joined(lines.toSpliced(at, below(2), line()))),
        () => text.becomes(known[below(known.length)]!),
        undo,
        undo,
        () => text.redo(),
      ];
      acts[below(acts.length)]!();
      const words = wordsOf(text.text);
      expect(words.length, `round ${round}: ${text.text}`).toBe(new Set(words).size);
      known.push(text.text);
    }
  }
});

test('every step finds the text that it was made for, whoever writes where', () => {
  const below = chance(1);
  for (let round = 0; round < 2_000; round++) {
    const start = 'abcdefghijklmnop';
    const text = new Written(start);
    const edits = () => {
      const places = Array.from({ length: 2 * (1 + below(3)) }, () => below(text.text.length + 1)).sort(
        (a, b) => a - b,
      );
      const word = () => ['', ' ', 'XY', '\n', 'z'][below(5)]!;
      const found = places.flatMap((from, at) =>
        at % 2 ? [] : [[from, places[at + 1]!, word()] as [number, number, string]],
      );
      return found.filter(([from], at) => at === 0 || from > found[at - 1]![1]);
    };
    for (let step = 0; step < 8; step++)
      [() => text.type(...edits()), () => text.others(...edits()), () => text.undo(), () => text.redo()][below(4)]!();
    while (text.future.length > 0) text.redo();
    const end = text.text;
    while (text.past.length > 0) text.undo();
    expect(text.text).toBe(start);
    while (text.future.length > 0) text.redo();
    expect(text.text).toBe(end);
  }
});
