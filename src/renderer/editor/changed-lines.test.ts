import { expect, onTestFinished, test, vi } from 'vitest';
import { changedLines, offsetAfter, sparingCarets } from './changed-lines.ts';

/** The text after the edits, which all speak of places in the text before them. */
function apply(text: string, edits: ReturnType<typeof changedLines>): string {
  const starts = text.split('\n').reduce((all, line) => [...all, all.at(-1)! + line.length + 1], [0]);
  const at = (line: number, column: number) => starts[line - 1]! + column - 1;
  return edits.reduceRight((result, { range, text }) => {
    const end = at(range.endLineNumber, range.endColumn);
    return result.slice(0, at(range.startLineNumber, range.startColumn)) + text + result.slice(end);
  }, text);
}

test.each([
  ['a\nb\nc\nd\n', 'a\nB\nc\nD\n', 2],
  ['a\nb\nc', 'new\na\nc', 2],
  ['a\nb\nc', 'a\nb\nc\nd\ne', 1],
  ['a\nb\nc', 'a', 1],
  ['a\nb', '', 1],
  ['', 'a\nb', 1],
  ['one\ntwo\n', 'one\ntwo', 1],
  ['the same\n', 'the same\n', 0],
  ['a\nb\nc', 'A\nB\nc', 2],
  ['a \nb', 'a\nB\n', 2],
])('%j becomes %j in %i edits', (before, after, count) => {
  const edits = changedLines(before.split('\n'), after.split('\n'));
  expect([apply(before, edits), edits.length]).toEqual([after, count]);
});

test('no line is left out, however long a comparison takes or how much there is to compare', () => {
  const lines = (name: string) => Array.from({ length: 4_000 }, (_, at) => (at % 50 ? `${name} ${at}` : `both ${at}`));
  // A busy machine: a second goes by between any two looks at the clock.
  let clock = 0;
  const now = vi.spyOn(performance, 'now').mockImplementation(() => (clock += 1_000));
  onTestFinished(() => now.mockRestore());
  for (const [before, after] of [
    [
      ['}x', 'cx'],
      ['b', '}', 'c', 'b', 'cx', '}', '}'],
    ],
    [lines('old').slice(1), lines('new').slice(1)],
  ] as const)
    expect(apply(before.join('\n'), changedLines([...before], [...after])) === after.join('\n')).toBe(true);
});

test.each([
  ['at the end of its line', 'a \nb |\n', 'a\nb\n', 'a\nb \n'],
  ['at the end of the text', 'a = "b"\nb |', "a = 'b'\nb\n", "a = 'b'\nb \n"],
  ['in a line that was indented for it', 'a\n  |\nb', 'a\n\nb', 'a\n  \nb'],
  ['where more was changed', 'a  b |\n', 'a b\n', 'a b \n'],
  ['where a sign ends it now', 'a=b |\n', 'a = b;\n', 'a = b ;\n'],
])('a caret %s keeps the space before it', (_, text, after, kept) => {
  const before = text.replace('|', '');
  const above = text.slice(0, text.indexOf('|')).split('\n');
  const caret = { lineNumber: above.length, column: above.at(-1)!.length + 1 };
  const edits = changedLines(before.split('\n'), after.split('\n'), [caret]);
  expect(apply(before, sparingCarets(edits, before.split('\n'), [caret]))).toBe(kept);
});

test.each([
  ['behind a line at the end', 'w(() => 1)\n|\n', 'w(() => 1);\n', 'w(() => 1);\n|\n'],
  ['that is indented', 'f(() => {\n  a( )\n  |\n})\n', 'f(() => {\n  a();\n});\n', 'f(() => {\n  a();\n  |\n});\n'],
  ['between two others', 'f()\n\n|\n\ng()\n', 'f();\n\ng();\n', 'f();\n\n|\n\ng();\n'],
  ['in a list', "* 'one'\n|\n", "- 'one'\n", "- 'one'\n|\n"],
  ['among arguments, which one line would take in', 'x ;\nf(a,\n|\n)\n', 'x;\nf(a);\n', 'x ;\nf(a,\n|\n)\n'],
  ['before the bracket that closes them', 'x ;\nf(a,\n  |)\n', 'x;\nf(a);\n', 'x ;\nf(a,\n  |)\n'],
  ['below words that others changed', 'var a\nb == c\n|\n', 'let a;\nb === c;\n', 'let a;\nb === c;\n|\n'],
  ['that others have filled', 'a\n|\nb\n', 'a\nnew\nb\n', 'a\nnew\nb\n'],
  ['that others take away with a word', 'a\nb\n|\nc\n', 'a\nc\n', 'a\nc\n'],
])('an empty line %s, in which somebody is about to type, stays', (_, text, after, kept) => {
  const before = text.replace('|', '');
  const above = text.slice(0, text.indexOf('|')).split('\n');
  const caret = { lineNumber: above.length, column: above.at(-1)!.length + 1 };
  const edits = changedLines(before.split('\n'), after.split('\n'), [caret]);
  expect(apply(before, edits)).toBe(kept.replace('|', ''));
});

test.each([
  ['in front of a change', 1, [{ from: 2, to: 3, length: 9, moves: false }], 1],
  ['behind one', 5, [{ from: 2, to: 3, length: 9, moves: false }], 13],
  ['where a text is added', 4, [{ from: 4, to: 4, length: 9, moves: false }], 4],
  ['in a line above which lines are added', 4, [{ from: 4, to: 4, length: 9, moves: true }], 13],
  ['in what is replaced by less', 5, [{ from: 2, to: 8, length: 1, moves: false }], 3],
])('a caret stays %s', (_, offset, changes, after) => {
  expect(offsetAfter(changes, offset)).toBe(after);
});

test('who pauses behind a word is there still, whatever a linter puts around it', () => {
  const [before, after] = ['if (a==b) de', 'if (a === b) {\n  de;\n}'];
  const edits = changedLines([before], after.split('\n'), [{ lineNumber: 1, column: before.length + 1 }]);
  const changes = edits.map(({ range, text, forceMoveMarkers }) => ({
    from: range.startColumn - 1,
    to: range.endColumn - 1,
    length: text!.length,
    moves: forceMoveMarkers === true,
  }));
  expect(after.slice(0, offsetAfter(changes, before.length))).toBe('if (a === b) {\n  de');
});
