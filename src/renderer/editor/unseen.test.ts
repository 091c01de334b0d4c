import { expect, test } from 'vitest';
import { isUnseen, readBy } from './unseen.ts';

test.each([
  ['laid out anew', 'a\n', 'a\nif(b){c()}\n', 'a;\nif (b) {\n  c();\n}\n', false],
  ['without the last space', 'a = 1', 'a = 1; ', 'a = 1;', false],
  ['with its word elsewhere', 'a(b)\nc\nd\n', 'a(b, e)\nc\nd\n', 'a(b)\nc\nd\ne\n', true],
  ['with other words around its names', 'a\n', 'a\nvar one = {two: two}\n', 'a\nconst one = {two}\n', false],
  ['as it was, with another line', 'a\n', 'a\nlet b = c(d)\n', 'a\nlet e = c(d)\n', true],
  ['with more in the very line', 'a\nb', 'a\nb c', 'a\nb ctheirs\n', false],
  ['with a line of both', 'a\n', 'a\nb\n', 'a\nb\nc\n', false],
  ['with what was taken away', 'a b\n', 'a\n', 'a b\nc\n', true],
  ['without it too', 'a b\n', 'a\n', 'a\nc\n', false],
  ['without a bracket', 'a b\n', 'a (b)\n', 'a b\nc\n', true],
  [
    'sorted and laid out',
    "import a from 'a'\nimport z from 'z'\nz(a)\n",
    "import a from 'a'\nimport z from 'z'\nimport {d, c} from 'b'\nz(a)\n",
    'import a from "a";\nimport { c, d } from "b";\nimport z from "z";\nz(a);\n',
    false,
  ],
  ['sorted, in one word', 'a\nc\nd\n', 'a\nc\nd\nb\n', 'a\nb\nc\nd\n', false],
  [
    'sorted, and cut into lines, while another is taken away',
    "import {z} from 'z'\nimport x from 'x'\n",
    "import {z} from 'z'\nimport x from 'x'\nimport {c, b} from 'a'\n",
    'import {\n  b,\n  c,\n} from "a";\nimport { z } from "z";\n',
    false,
  ],
  ['with other marks', 'a\n', 'a\n\n* b *c*\n', 'a\n\n- b _c_\n', false],
  ['with another rule', 'a\n', 'a\n\n* * *\n', 'a\n\n---\n', false],
  ['numbered anew', 'a\n', 'a\n\n1. b\n3. c\n', 'a\n\n1. b\n2. c\n', false],
  ['with other numbers and capitals', 'a{}\n', 'a{}\nP{x:#FFF 1.50em}\n', 'a{}\np {\n  x: #fff 1.5em;\n}\n', false],
  ['without a sign that needed none', 'a\n', "a\nb = 'it\\'s'\n", 'a\nb = "it\'s";\n', false],
  ['with another sign', 'a + b\n', 'a - b\n', 'a + b\nc\n', true],
  ['below a bracket', 'a {\n}\n', 'a {\n}\nif(b)c()\n', 'a {}\nif (b) {\n  c();\n}\n', false],
  ['with a word of others', 'a\nvar b\n', 'a\nconst {}\nvar b\n', 'a;\nconst b;\n', true],
  ['with a line of the same words in part', 'a\nb\n', 'a\nlet c = d(1)\nb\n', 'a\nb\nlet c = d(2)\n', true],
])('%s: %j, saved as %j, is %j', (_, before, after, text, unseen) => {
  expect(isUnseen(before, after, text)).toBe(unseen);
});

test.each([
  ['a sign', 'let a = 1\n', ['let a=1;\n', 'let a=1\n'], 1],
  ['brackets', 'a;\n', ['a()\n', 'a\n'], 1],
  ['signs that were put there', 'a();\nb();\n', ['a()\nb()\n', 'a()\nb\n'], 0],
  ['brackets that were put there', 'const a;\nif (a === b) {\n  c();\n}\n', ['let a\nif(a==b) c()\n', 'let a\n'], 0],
  ['other words', 'a(c);\n', ['a(b)\n', 'a\n'], -1],
])('which text a formatter has read is told by %s', (_, theirs, texts, read) => {
  expect(texts.indexOf(readBy(theirs, texts)!)).toBe(read);
});
