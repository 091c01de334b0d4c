/** A text as its words, operators and brackets: what a formatter leaves of it. */
import { lineChanges } from './line-changes.ts';

/** Space lies between them, and the signs that end a statement or part a list. */
const WORDS = /[\p{L}\p{N}_$]+|[=!<>+\-*/%&|^~?:]+|[^\s;,]/gu;

/** So many letters are not compared word by word. */
export const LONG = 200_000;

export type Word = { word: string; start: number; end: number };
/** Words from `start` to before `end` in one text, and from `from` to before `to` in the other. */
export type WordChange = { start: number; end: number; from: number; to: number };

export const wordsOf = (text: string): Word[] =>
  [...text.matchAll(WORDS)].map(({ 0: word, index }) => ({ word, start: index, end: index + word.length }));

/** What a line says, however a formatter lays it out. */
export const keyOf = (line: string): string =>
  line
    .replace(/[;,]?\s*$/, '')
    .replace(/['`]/g, '"')
    .match(/[\p{L}\p{N}_$]+|[^\s\p{L}\p{N}_$]/gu)
    ?.join(' ') ?? '';

export function wordChanges(before: Word[], after: Word[]): WordChange[] {
  // Formatters choose between the kinds of quotes.
  const [old, now] = [before, after].map((words) => words.map(({ word }) => word.replace(/['`]/, '"')));
  let shift = 0;
  return lineChanges(old!, now!).map(({ start, end, lines }) => {
    const from = start + shift;
    shift += lines.length - (end - start);
    return { start, end, from, to: from + lines.length };
  });
}

export const OPENS = /[([{]/;
export const CLOSES = /[)\]}]/;
/** How many brackets are open behind some words. */
export const depthOf = (words: Word[]): number =>
  words.reduce((depth, { word }) => depth + (OPENS.test(word) ? 1 : CLOSES.test(word) ? -1 : 0), 0);
/** What words say, whatever formatters and linters make of them. */
const saidIn = (words: Word[]): string =>
  words
    .map(({ word }) => word.replace(/['`]/, '"').replace(/^([=!]=)=$/, '$1'))
    .filter((word) => !OPENS.test(word) && !CLOSES.test(word) && !/^(let|var|const)$/.test(word))
    .join(' ')
    .replace(TWICE, '$1');

/** A field that is named like its value, which is then written once. */
const TWICE = /(?<![\p{L}\p{N}_$])([\p{L}_$][\p{L}\p{N}_$]*) : \1(?![\p{L}\p{N}_$])/gu;

/** Whether a linter may have made one of the other: it also puts values into a text, and writes functions as arrows. */
export function sayTheSame(one: Word[], other: Word[]): boolean {
  const [here, there] = [saidIn(one), saidIn(other)];
  if (here === there) return true;
  const parts = valuesIn(one) === valuesIn(other) ? '' : '["+$]|';
  const isArrow = ({ word }: Word) => word === '=>';
  const heads = [...one, ...other].some(isArrow) ? '\\b(function|return)\\b|=>|' : '';
  const [left, right] = [here, there].map((said) => said.replace(new RegExp(`${parts}${heads}\\s`, 'g'), ''));
  return left === right;
}

/** How many values stand within texts. */
const valuesIn = (words: Word[]): number =>
  words.filter(({ word, end }, at) => word.endsWith('$') && words[at + 1]?.word === '{' && words[at + 1]!.start === end)
    .length;
