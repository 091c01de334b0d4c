import { expect, test } from 'vitest';
import { type Change, type Step, takeIn } from './undo-order.ts';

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
    const changes = this.#changes(...edits);
    this.#go(changes, false);
    takeIn(this.past, this.future, changes);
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

test('what was undone can be done again after others wrote', () => {
  const text = new Written('one two').type([7, 7, ' three']);
  text.undo();
  text.others([0, 3, 'ONE']);
  expect([text.redo(), text.undo(), text.undo()]).toEqual(['ONE two three', 'ONE two', 'one two']);
});

test('every step finds the text that it was made for, whoever writes where', () => {
  let seed = 1;
  const below = (end: number) => (seed = (seed * 48_271) % 2_147_483_647) % end;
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
