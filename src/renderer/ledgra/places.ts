import { lineOwner } from '../../shared/line-owner.ts';
import { hyperlinkPath } from '../terminals/hyperlinks.ts';
import { type FileMention, namesFile, withBlanks } from '../terminals/mentions.ts';

/** A folder's name may stand in brackets, as the routes of some web frameworks do. */
const PATH = String.raw`(?<![\p{L}\p{M}\w/])((?:[\p{L}\p{M}\w.@+/$%-]|\[[\w.-]+\])+)`;

/** Each with the path, the line and perhaps the column. */
const PLACES = [
  /(file:\/\/\/.+?):(\d+)(?::(\d+))?/g,
  new RegExp(String.raw`${PATH}:(\d+)(?::(\d+))?`, 'gu'),
  // Maven, older Kotlin, TypeScript.
  new RegExp(String.raw`${PATH}(?:: ?[[(]|\()(\d+), ?(\d+)[\])]`, 'gu'),
  // Python.
  /"([^"]+)", line (\d+)/g,
];

/** What stands before the file in a crash of the JVM: the package, and in it the class and its method. */
const FRAME = /\bat ((?:[a-z_]\w*\.)+)[A-Z][\w$.<>]*\($/;

/** A linter's finding, under the file that it was found in. */
const FINDING = /^\s+((\d+):(\d+))\s+(?:error|warning)\s/;
const FILE_ALONE = /^\S.*\.\w+$/;
/** Nobody reads a file's findings further than this. */
const MOST_FINDINGS = 1_000;

/**
 * The places in files that compilers, linters, tests and crashes name. A file without a line is no place.
 * @param above the lines before this one, the nearest first
 */
export function findPlaces(text: string, above: Iterable<string> = []): FileMention[] {
  const owner = lineOwner(text);
  if (owner === null) return placesIn(text, above);
  const places = placesIn(text.slice(owner.length), linesOf(owner.name, above));
  // Of a package in a scope the folder has the name alone.
  const folder = owner.name.replace(/^@[^/]+\//, '');
  return places.length === 0
    ? placesIn(text, above)
    : places.map((place) => ({
        ...place,
        index: place.index + owner.length,
        ...(!place.path.startsWith('/') && { path: `${folder}/${place.path}`, otherwise: place.path }),
      }));
}

function* linesOf(name: string, lines: Iterable<string>): Iterable<string> {
  for (const line of lines) {
    const owner = lineOwner(line);
    if (owner?.name === name) yield line.slice(owner.length);
  }
}

function placesIn(text: string, above: Iterable<string>): FileMention[] {
  const finding = FINDING.exec(text);
  if (finding) {
    const [, place, line, column] = finding as unknown as string[];
    const path = fileAbove(above);
    const index = text.indexOf(place!);
    return path === null ? [] : [{ text: place!, path, index, line: Number(line), column: Number(column) }];
  }
  const places: FileMention[] = [];
  let rest = text;
  for (const form of PLACES) {
    for (const { 0: whole, 1: named, 2: line, 3: column, index } of rest.matchAll(form)) {
      const isAddress = named!.startsWith('file:');
      if (!isAddress && !namesFile(named!)) continue;
      // Compilers print the path as it is: a "%" in it need not be an escape.
      const path = isAddress ? (hyperlinkPath(named!) ?? named!.slice('file://'.length)) : named!;
      const folders = FRAME.exec(text.slice(0, index))?.[1]?.replaceAll('.', '/');
      const place = {
        ...{ text: whole, path: (folders ?? '') + path, index, line: Number(line) },
        ...(column && { column: Number(column) }),
        // Kotlin's files need not lie where their package says.
        ...(folders !== undefined && { otherwise: path }),
      };
      places.push(...(folders === undefined ? withBlanks(text, place) : [place]));
      // A part of it would pass for another place.
      rest = rest.slice(0, index) + ' '.repeat(whole.length) + rest.slice(index + whole.length);
    }
  }
  return places;
}

function fileAbove(above: Iterable<string>): string | null {
  let looked = 0;
  for (const line of above) {
    if (!line || (looked += 1) > MOST_FINDINGS) return null;
    if (FILE_ALONE.test(line) && namesFile(line)) return line;
  }
  return null;
}
