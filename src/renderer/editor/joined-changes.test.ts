import { expect, test } from 'vitest';
import { joinChanges } from './joined-changes.ts';

test.each([
  ['other lines', 'a\nb\nc\n', 'A\nb\nc\n', 'a\nb\nC\n', 'A\nb\nC\n'],
  ['lines side by side', 'a\nb\n', 'A\nb\n', 'a\nB\n', 'A\nB\n'],
  ['a line, and new ones around it', 'a\nb\nc\n', 'a\nB\nc\n', 'a\n1\nb\n2\nc\n', 'a\n1\nB\n2\nc\n'],
  ['new lines in one place', 'a\n', 'a\nmine\n', 'a\ntheirs\n', 'a\nmine\ntheirs\n'],
  ['a last line being typed, and a new one', 'a\n', 'a\nmi', 'a\ntheirs\n', 'a\nmi\ntheirs\n'],
  ['the same in both', 'a\nb\n', 'a\nnew\nb\nc\n', 'a\nnew\nb\n', 'a\nnew\nb\nc\n'],
  ['a line taken away, and another changed', 'a\nb\nc\n', 'a\nc\n', 'a\nb\nC\n', 'a\nC\n'],
  ['a line added without a line feed before it', 'a\nb', 'a\nb mine', 'a\nbtheirs\n', 'a\nb minetheirs\n'],
  ['a last line feed, and a first line', 'a\nb', 'a\nb\n', 'A\nb', 'A\nb\n'],
  ['a line feed behind a changed last line', 'a\nb', 'a\nb\n', 'a\nB', 'a\nB\n'],
  [
    'a new line that one of them sorted',
    "b('b')\nc\n",
    "b('b')\nc\na('a')\n",
    "a('a');\nb('b')\nc\n",
    "a('a');\nb('b')\nc\n",
  ],
  ['a line of words that stand there', 'a b\nc\nd\n', 'a b\nc\na b\nd\n', 'a b\na b\nc\nd\n', 'a b\na b\nc\na b\nd\n'],
  [
    'a line being typed, and sorted',
    'c = 1\na = f()\nb = 1\nd\n',
    'c = 1\na = f(2)\nb = 1\nd\n',
    'a = f();\nb = 1;\nc = 1;\nd\n',
    'a = f(2)\nb = 1;\nc = 1;\nd\n',
  ],
  [
    'a line being typed, and sorted up',
    'c 1\nd 1\na f\n',
    'c 1\nd 1\na f 2\n',
    'a f;\nc 1\nd 1\n',
    'c 1\nd 1\na f 2\n',
  ],
  [
    'a line that came back in both, and one typed behind it',
    'a a\nc c\n',
    'a a\nb b\nnew 1\nc c\n',
    'a a\nb b\nc c\n',
    'a a\nb b\nnew 1\nc c\n',
  ],
  [
    'a new line, in place of another',
    'a a\nb b\nc c\n',
    'a a\nnew 1\nc c\n',
    'a a\nb b\nnew 1\nc c\n',
    'a a\nnew 1\nc c\n',
  ],
  [
    'a line taken away, and sorted with the one beside it',
    'a 1\nc 1\nd 1\nb 1\nb 2\nb 3\n',
    'a 1\nd 1\nb 1\nb 2\nb 3\n',
    'a 1\nb 1\nb 2\nb 3\nc 1\nd 1\n',
    'a 1\nb 1\nb 2\nb 3\nd 1\n',
  ],
  [
    'an empty line in which one begins to type, and other words above it',
    'a == b\nvar c\n\n',
    'a == b\nvar c\nd\n',
    'if (a === b) {\n  let c;\n}\n',
    'if (a === b) {\n  let c;\n}\nd\n',
  ],
  ['an empty text', '', 'mine', 'theirs\n', 'mine\ntheirs\n'],
  ['a line being typed, and its last space', 'a = \nb\n', 'a = 1\nb\n', 'a =\nb\n', 'a = 1\nb\n'],
  ['a line being typed, and its layout', "a='b'\n", "a='b'+c\n", 'a = "b";\n', "a='b'+c\n"],
  ['a line being typed, and the space above it', 'a\n\n\n b\n', 'a\n\n\n bc\n', 'a\n\n b;\n', 'a\n\n\n bc\n'],
  ['a line being typed, and the empty one above it', 'a *b*\n\n', 'a *b*\n\nc', 'a _b_\n', 'a _b_\n\nc'],
  [
    'an empty line in which one begins to type, and the layout of those above it',
    'if( a ){\n  b = 1 ;\n  if(c){}\n  \n}\n',
    'if( a ){\n  b = 1 ;\n  if(c){}\n  d\n}\n',
    'if (a) {\n  b = 1\n  if (c) {\n  }\n}\n',
    'if( a ){\n  b = 1 ;\n  if(c){}\n  d\n}\n',
  ],
  ['a line being typed, and its depth', 'a\n  b\n', 'a\n  bc\n', 'a\nb\n', 'a\nbc\n'],
  ['a line being typed, and a word before it', 'var a = b\n', 'var a = b + c\n', 'let a = b;\n', 'let a = b + c;\n'],
  ['a line being typed, and its brackets', 'f(x=>x.y)\n', 'f(x=>x.y).z\n', 'f((x) => x.y);\n', 'f((x) => x.y).z;\n'],
  ['a word in a line that others cut', 'f(a, b)\n', 'f(a1, b)\n', 'f(\n  a,\n  b,\n);\n', 'f(\n  a1,\n  b,\n);\n'],
  [
    'a word that others put in brackets',
    'if (a) b\n',
    'if (a) bc()\n',
    'if (a) {\n  b;\n}\n',
    'if (a) {\n  bc();\n}\n',
  ],
  ['what both put there', 'if (a) {b}\n', 'if (a) b()\n', 'if (a) {b()}\n', 'if (a) b()\n'],
  ['a word taken away, and another', 'a b c d\n', 'a c d\n', 'a b c D\n', 'a c D\n'],
  ['a line being typed, and what it says', 'a = "1"\n', 'a = "1" + b\n', 'a = 1\n', null],
  ['the same line', 'a\nb\n', 'a\nmine\n', 'a\ntheirs\n', null],
  ['the end of the same line', 'a = 1\n', 'a = 12\n', 'a = 13\n', null],
  ['a line that is gone', 'a\nb\nc\n', 'a\nB\nc\n', 'a\nc\n', null],
  ['a line that a linter wrote anew', 'f("a" + b)\n', 'f("a" + bc)\n', 'f(`a${b}`);\n', 'f("a" + bc)\n'],
  [
    'a line that others moved, beside one that they changed',
    'f {\n  a = 1;\n  log(a);\n  return 2;\n}\ng {\n  a = 3;\n  log(a);\n  return 4;\n}\n',
    'f {\n  a = 1;\n  log(a); // new\n  return 2;\n}\ng {\n  a = 3;\n  log(a);\n  return 4;\n}\n',
    'g {\n  a = 3;\n  log(a);\n  return 4;\n}\nf {\n  a = 5;\n  log(a);\n  return 2;\n}\n',
    'g {\n  a = 3;\n  log(a);\n  return 4;\n}\nf {\n  a = 5;\n  log(a); // new\n  return 2;\n}\n',
  ],
  [
    'a new line in a function that others moved into a block',
    'f(a) {\n  b = get(a);\n  return set(a, b);\n}\n\ng() {\n  h();\n}\n',
    'f(a) {\n  b = get(a);\n  new;\n  return set(a, b);\n}\n\ng() {\n  h();\n}\n',
    'g() {\n  h();\n}\n\nif (c) {\n  f(a) {\n    b = get(a);\n    return set(a, b);\n  }\n}\n',
    'g() {\n  h();\n}\n\nif (c) {\n  f(a) {\n    b = get(a);\n    new;\n    return set(a, b);\n  }\n}\n',
  ],
  [
    'the first lines of a function that others moved',
    'f(a, b, c) {}\n\ng() {\n  h();\n}\n\ni() {\n  j();\n}\n',
    'f(a, b, c) {\n  new\n}\n\ng() {\n  h();\n}\n\ni() {\n  j();\n}\n',
    'g() {\n  h();\n}\n\ni() {\n  j();\n}\n\nf(a, b, c) {}\n',
    'g() {\n  h();\n}\n\ni() {\n  j();\n}\n\nf(a, b, c) {\n  new\n}\n',
  ],
  [
    'a new line below one around which others put a block',
    'f(a) {\n  return get(a, 1);\n}\n',
    'f(a) {\n  return get(a, 1);\n  new;\n}\n',
    'f(a) {\n  try {\n    return get(a, 1);\n  } catch {\n    c();\n  }\n}\n',
    'f(a) {\n  try {\n    return get(a, 1);\n    new;\n  } catch {\n    c();\n  }\n}\n',
  ],
  [
    'a line in a function that others wrote a second time, and then took away where it was',
    'a(b) {\n  // Of all that are left.\n  c = get(b);\n  return set(b, c);\n}\nd()\na(b) {\n  // Of all that are left.\n  c = get(b);\n  return set(b, c);\n}\n',
    'a(b) {\n  // Of all that are left.\n  c = get(b, 1);\n  return set(b, c);\n}\nd()\na(b) {\n  // Of all that are left.\n  c = get(b);\n  return set(b, c);\n}\n',
    'd()\na(b) {\n  // Of all that are left.\n  c = get(b);\n  return set(b, c);\n}\n',
    'd()\na(b) {\n  // Of all that are left.\n  c = get(b, 1);\n  return set(b, c);\n}\n',
  ],
  [
    'a new line at the end of a function that is gone',
    'f(a) {\n  return a;\n}\n\ng(b) {\n  return b;\n}\n\n// The last of all three.\nh(c) {\n}\n',
    'f(a) {\n  return a;\n}\n\ng(b) {\n  return b;\n  new;\n}\n\n// The last of all three.\nh(c) {\n}\n',
    'f(a) {\n  return a;\n}\n\n// The last of all three.\nh(c) {\n}\n',
    null,
  ],
  [
    'a line that others made a function of',
    'f(a) {\n  b();\n  return get(a, 1);\n}\n',
    'f(a) {\n  b();\n  return get(a, 12);\n}\n',
    'f(a) {\n  b();\n  return g(a);\n}\n\ng(a) {\n  return get(a, 1);\n}\n',
    'f(a) {\n  b();\n  return g(a);\n}\n\ng(a) {\n  return get(a, 12);\n}\n',
  ],
  ['all of it', 'a\nb\nc\n', 'a\nB\nc\n', '', null],
])('%s: %j becomes %j here and %j there', (_, base, mine, theirs, joined) => {
  expect(joinChanges(base, mine, theirs)).toBe(joined);
});

test.each([
  ['more lines than there were', 'a\nb\nc\nd\n', 'a\nmine\nc\nd\n', 'a\ntheirs\ntoo\nc\nD\n', 'a\nmine\nc\nD\n'],
  [
    'all around it',
    'let a = 1;\nlet b = 2;\nlet c = 3;\n',
    'let a = 1;\nlet b = 20;\nlet c = 3;\n',
    'const a = 1;\nconst b = 2;\n// the last\nconst c = 3;\n',
    'const a = 1;\nlet b = 20;\n// the last\nconst c = 3;\n',
  ],
  ['every word', 'a\nb\nc\n', 'a\nB\nc\n', '1\n2\n3\n', '1\nB\n3\n'],
  ['what I took away', 'a a\nb b\nc c\n', 'a a\nc c\n', 'a 1 a\nb 2 b\nc 3 c\n', 'a 1 a\nc 3 c\n'],
  ['where a new line of both stands', 'b\nc\n', 'b\nc\na 1\n', 'a 1;\nb\nc\n', 'a 1;\nb\nc\n'],
  ['all into nothing', 'a\nb\nc\n', 'a\nB\nc\n', '', 'a\nB\nc\n'],
])('mine can win where the other one changed %s', (_, base, mine, theirs, joined) => {
  expect(joinChanges(base, mine, theirs, 'mine')).toBe(joined);
});

test('what two windows wrote in the same lines stands there one below the other', () => {
  expect(joinChanges('a\nb\nc\n', 'a\nmine\nc\n', 'a\ntheirs\nc\nd\n', 'both')).toBe('a\ntheirs\nmine\nc\nd\n');
});
