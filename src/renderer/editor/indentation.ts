import { nameOf } from '../files/paths.ts';

/** Languages whose people agree on it; in all others code begins with two blanks. */
const FOUR = new Set(['csharp', 'java', 'kotlin', 'python', 'rust', 'swift']);
const TABS = /^(?:(?:GNU)?makefile|.*\.(?:mk|mak))$/i;

/** What the Tab key gives in a file that has no indentation of its own yet. */
export function indentationOf(path: string, language: string): { tabs: boolean; width: number } {
  if (language === 'go' || TABS.test(nameOf(path))) return { tabs: true, width: 4 };
  return { tabs: false, width: FOUR.has(language) ? 4 : 2 };
}
