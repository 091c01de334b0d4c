import { expect, test } from 'vitest';
import { besideCarets } from './beside-carets.ts';

test.each([
  ['a space at the end of a line', 'a \nb |\n', 'a\nb\n', 'a\nb |\n'],
  ['a space at the end of the text', 'a = "b"\nb |', "a = 'b'\nb\n", "a = 'b'\nb |\n"],
  ['space that a line was indented with', 'a\n  |\nb', 'a\n\nb', 'a\n  |\nb'],
  ['a space where more was changed', 'a  b |\n', 'a b\n', 'a b |\n'],
  ['a space where a sign ends the line now', 'a=b |\n', 'a = b;\n', 'a = b |\n'],
  ['an empty line at the end', 'w(() => 1)\n|\n', 'w(() => 1);\n', 'w(() => 1);\n|\n'],
  ['an indented line', 'f(() => {\n  a( )\n  |\n})\n', 'f(() => {\n  a();\n});\n', 'f(() => {\n  a();\n  |\n});\n'],
  ['a line between two others', 'f()\n\n|\n\ng()\n', 'f();\n\ng();\n', 'f();\n\n|\n\ng();\n'],
  ['a line in a list', "* 'one'\n|\n", "- 'one'\n", "- 'one'\n|\n"],
  ['a line among arguments', 'x ;\nf(a,\n|\n)\n', 'x;\nf(a);\n', 'x;\nf(a,\n|\n);\n'],
  ['a line that a bracket closes', 'x ;\nf(a,\n  |)\n', 'x;\nf(a);\n', 'x;\nf(a,\n  |)\n'],
  ['a line below changed words', 'var a\nb == c\n|\n', 'let a;\nb === c;\n', 'let a;\nb === c;\n|\n'],
  ['a line below a new bracket', 'if (a) b()\n|\nc', 'if (a) {\n  b();\n}\nc;', 'if (a) {\n  b();\n}\n|\nc;'],
  [
    'a line in brackets that would be closed',
    'class A {\n  |\n}\n// after\nf(){ return b }\n',
    'class A {}\n// after\nf() {\n  return b;\n}\n',
    'class A {\n  |\n}\n// after\nf() {\n  return b;\n}\n',
  ],
  ['a line of which more was made', 'if (a==b) de|\nc', 'if (a === b) {\n  de;\n}\nc;', 'if (a==b) de|\nc;'],
  ['a line that is not finished', 'if (a)|\nb()\n', 'if (a) b();\n', 'if (a)|\nb();\n'],
  [
    'what takes in the next one',
    'let a =|\n\nb.c = { d };\ne',
    'let a = (b.c = { d });\ne;',
    'let a =|\n\nb.c = { d };\ne;',
  ],
  ['a condition without a body', 'if (a)|\nb()\nc', 'if (a) {\n  b();\n}\nc;', 'if (a)|\nb()\nc;'],
  [
    'what takes in the next one below a comment',
    'let a =|\n\n/**\n * One.\n */\nb.c = function () {\n  d()\n}\ne',
    'let a =\n  /**\n   * One.\n   */\n  (b.c = function () {\n    d();\n  });\ne;',
    'let a =|\n\n/**\n * One.\n */\nb.c = function () {\n  d()\n}\ne;',
  ],
  [
    'a function',
    'f(function (x) { return x| })\nc',
    'f((x) => {\n  return x;\n});\nc;',
    'f(function (x) { return x| })\nc;',
  ],
  [
    'a function of one value',
    'f(function (x) { return x| })\nc',
    'f((x) => x);\nc;',
    'f(function (x) { return x| })\nc;',
  ],
  [
    'a line below one that is closed now',
    'if (a) b()\nlet c = "d|"\ne',
    "if (a) {b();}\nconst c = 'd';\ne",
    'if (a) {b();}\nlet c = "d|"\ne',
  ],
  ['a field that is named like its value', 'f({ a: a,|})\nb', 'f({ a });\nb;', 'f({ a: a,|})\nb;'],
  ['a text that takes in a value', 'a = "b" + c|\nd', 'a = `b${c}`;\nd;', 'a = "b" + c|\nd;'],
  ['a value put into a text', 'var n = "a" + su|\n\nm;', 'const n = `a${su}`;\n\nm;', 'var n = "a" + su|\n\nm;'],
  ['brackets that are not needed yet', 'f((a|))\n', 'f(a);\n', 'f((a|))\n'],
  ['quotes that are not closed yet', "f('a|')\n", 'f("a");\n', "f('a|')\n"],
  ['an operator', 'if (a ==|', 'if (a ===', 'if (a ==|'],
  ['a bracket behind the word', 'f(){d|}\n', 'f() {\n  d;\n}\n', 'f(){d|}\n'],
  ['two brackets', 'f(()=>{d|})\n', 'f(() => {\n  d;\n});\n', 'f(()=>{d|})\n'],
  ['brackets of two kinds', 'a = {b: [1,|]}\nc', 'a = { b: [1] };\nc', 'a = { b: [1,|]}\nc'],
  ['a bracket among others', 'f({a:1|}, b)\n', 'f({ a: 1 }, b);\n', 'f({ a: 1|}, b);\n'],
  ['nothing before a word', 'a\n|b', 'a;\n  b;', 'a;\n  |b;'],
  ['a line that others have filled', 'a\n|\nb\n', 'a;\nnew\nb\n', 'a;\n|\nnew\nb\n'],
  ['a line above new ones', 'a {\n  |\n  b\n', 'a {\n  \n// new\n  b\n', 'a {\n  |\n// new\n  b\n'],
  ['the first line, below new ones', '|a\n', 'new\na\n', 'new\n|a\n'],
  ['a line below new ones', 'a\n|\nb\n', 'a\nnew\n\nb\n', 'a\nnew\n|\nb\n'],
  ['nothing that others take away with a word', 'a\nb\n|\nc\n', 'a\nc\n', 'a|\nc\n'],
  ['the end of a line below which others take one away', 'a;\n\nb = 1|\n\nc;\n', 'a;\n\nc;\n', 'a;|\n\nc;\n'],
  ['a sign behind him', 'a|;\n\nb;\nc;', 'a;\n\nc;\n', 'a|;\n\nc;\n'],
  ['a line that goes on with the one above', 'a: b\n  c|\n}', 'a: b c;\n}', 'a: b\n  c|\n}'],
  ['the last line, below new ones', 'a\n|', 'a\nnew\n', 'a\nnew\n|'],
  ['an empty line between two that became longer', 'a\n|\nb\n', 'a c\n\nbs\n', 'a c\n|\nbs\n'],
  ['the last line, where others went on in it', 'a\nb|', 'a\nbcd\ne\n', 'a\nb|cd\ne\n'],
  ['the last line, where others went on behind a space', 'a\nb:|', 'a\nb:  c:\n', 'a\nb:|  c:\n'],
  ['one sign at the end of the line above', 'a();\n  |', 'a();\n    b;\n', 'a();\n  |\n    b;\n'],
  [
    'a line in a function that others have moved',
    'f(a) {\n  b(a);\n  |c(a);\n}\n\ng(a) {\n  d(a);\n  e(a);\n  h(a);\n}\n',
    'g(a) {\n  d(a);\n  e(a);\n  h(a);\n}\n\nf(a) {\n  b(a);\n  c(a);\n}\n',
    'g(a) {\n  d(a);\n  e(a);\n  h(a);\n}\n\nf(a) {\n  b(a);\n  |c(a);\n}\n',
  ],
  [
    'a line in a function that others have moved, and begun anew',
    'f(a) {\n  return get(a, 1);|\n}\n\ng(a) {\n  b(a);\n  c(a);\n}\n',
    'g(a) {\n  b(a);\n  c(a);\n}\n\nf(a) {\n  if (!a) return;\n  return get(a, 1);\n}\n',
    'g(a) {\n  b(a);\n  c(a);\n}\n\nf(a) {\n  if (!a) return;\n  return get(a, 1);|\n}\n',
  ],
  [
    'a line around which others have put a block',
    'f(a) {\n  return get(|a, 1);\n}\n',
    'f(a) {\n  try {\n    return get(a, 1);\n  } catch (e) {\n    get(e);\n  }\n}\n',
    'f(a) {\n  try {\n    return get(|a, 1);\n  } catch (e) {\n    get(e);\n  }\n}\n',
  ],
  [
    'an empty line around which others have put a block',
    'f(a) {\n  get(a, 1);\n  |\n  b();\n}\n',
    'f(a) {\n  if (a) {\n    get(a, 1);\n    \n    b();\n  }\n}\n',
    'f(a) {\n  if (a) {\n    get(a, 1);\n    |\n    b();\n  }\n}\n',
  ],
  ['the end of a line to which others add', 'a = b(c)|\nd\n', 'a = b(c) + e\nd\n', 'a = b(c)| + e\nd\n'],
  ['the end of a line that others wrote anew', 'a\nf(b, 1);|\nd\n', 'a\nc = g(1)\nd\n', 'a\nc = g(1)|\nd\n'],
  [
    'the end of a line in which others renamed something',
    'a\nb = { c: 1 };|\nd\n',
    'a\nb = { e: 1 };\nd\n',
    'a\nb = { e: 1 };|\nd\n',
  ],
  [
    'the end of a line below which others begin one',
    'f(a)\nb = 1;|\nc\n',
    'f(a)\nb = 1;\nd e\nc\n',
    'f(a)\nb = 1;|\nd e\nc\n',
  ],
  ['a space behind such a line', 'a\nb(c, 1); |\nd\n', 'a\nb(e, 1);\nd\n', 'a\nb(e, 1); |\nd\n'],
  [
    'a space behind a sentence',
    'a\nwe say what it may |\nb\n',
    'c\nwe say what it may\nb\n',
    'c\nwe say what it may |\nb\n',
  ],
  ['signs that others replace by words', '|}', 'a b', '|a b'],
  ['a word typed before others that have gone', 'a |b\n', 'c\n', 'c|\n'],
  ['the last letter of a text, above which others write', 'a\nb c|', 'a d\nb c', 'a d\nb c|'],
  [
    'the end of a line above a comment',
    'f() {|\n  // a\n  b\n',
    'f() { // c\n  // a\n  b\n',
    'f() {| // c\n  // a\n  b\n',
  ],
  ['a place within a word', 'one\ntwo\nthr|ee\n', 'ONE\nnew\ntwo\nthree\n', 'ONE\nnew\ntwo\nthr|ee\n'],
])('who is about to type keeps %s', (_, text, after, kept) => {
  const [shown, [place]] = besideCarets(text.replace('|', ''), after, [text.indexOf('|')]);
  expect(`${shown.slice(0, place)}|${shown.slice(place)}`).toBe(kept);
});

test('who is about to type in a long text stays in his line, whatever others change above and below it', () => {
  const lines = Array.from({ length: 9_000 }, (_, at) => `line ${at} of ${at} words and more`);
  for (const text of [lines, lines.slice(0, 2_000)].map((lines) => `${lines.join('\n')}\n`)) {
    const renamed = text.replace(/line (\d*[0-4]) /g, 'row $1 and a line ');
    const caret = text.indexOf('line 1005 of');
    expect(besideCarets(text, renamed, [caret + 9])).toEqual([renamed, [renamed.indexOf('line 1005 of') + 9]]);
  }
});
