import { hyperlinkPath } from '../terminals/hyperlinks.ts';
import { type FileMention, namesFile } from '../terminals/mentions.ts';

/** A folder's name may stand in brackets, as the routes of some web frameworks do. */
const PATH = String.raw`(?<![\w/])((?:[\w.@+/$%-]|\[[\w.-]+\])+)`;

/** Each with the path, the line and perhaps the column. */
const PLACES = [
  /(file:\/\/\/.+?):(\d+)(?::(\d+))?/g,
  new RegExp(String.raw`${PATH}:(\d+)(?::(\d+))?`, 'g'),
  // Maven, older Kotlin, TypeScript.
  new RegExp(String.raw`${PATH}(?:: ?[[(]|\()(\d+), ?(\d+)[\])]`, 'g'),
  // Python.
  /"([^"]+)", line (\d+)/g,
];

/** The places in files that compilers, linters, tests and crashes name. A file without a line is no place. */
export function findPlaces(text: string): FileMention[] {
  const places: FileMention[] = [];
  let rest = text;
  for (const form of PLACES) {
    for (const { 0: whole, 1: named, 2: line, 3: column, index } of rest.matchAll(form)) {
      const isAddress = named!.startsWith('file:');
      if (!isAddress && !namesFile(named!)) continue;
      // Compilers print the path as it is: a "%" in it need not be an escape.
      const path = isAddress ? (hyperlinkPath(named!) ?? named!.slice('file://'.length)) : named!;
      places.push({ text: whole, path, index, line: Number(line), ...(column && { column: Number(column) }) });
      // A part of it would pass for another place.
      rest = rest.slice(0, index) + ' '.repeat(whole.length) + rest.slice(index + whole.length);
    }
  }
  return places;
}
