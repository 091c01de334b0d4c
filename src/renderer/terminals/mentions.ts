/** Paths of files in what a coding agent prints, and which files they may mean. */
import { nameOf } from '../files/paths.ts';

export type FileMention = {
  /** As it stands there, with line and column. */
  text: string;
  path: string;
  /** Where the path leads to no file: another one that may be meant. */
  otherwise?: string;
  /** Where it begins in the text. */
  index: number;
  line?: number;
  column?: number;
  /** Where the path leads from, when that is known of this very line. */
  folder?: string;
};
export type MentionTarget = { path: string; relative: string };

const WORD = /([\p{L}\p{M}\w.@+~/-]+)(?::(\d+)(?::(\d+))?)?/gu;
const NAMED = /^[\p{L}\p{M}\w@+-][\p{L}\p{M}\w@+.-]*\.[a-z][a-z\d]{0,9}$/iu;
/** What may stand before an absolute path. */
const OPENS = /[\s("'`=[]/;
/** Nor do systems take longer ones. */
const LONGEST_PATH = 4096;
const WITHOUT_EXTENSION = new Set(
  (
    'Makefile Dockerfile Gemfile Podfile Rakefile Procfile Brewfile Vagrantfile Jenkinsfile Cartfile Fastfile ' +
    'Appfile LICENSE README CODEOWNERS gradlew'
  ).split(' '),
);

/** Whether a path ends like one of a file, and leads somewhere here. */
export function namesFile(path: string): boolean {
  const name = nameOf(path);
  return !path.startsWith('~') && !path.includes('//') && (WITHOUT_EXTENSION.has(name) || NAMED.test(name));
}

/** The folders before a path may have blanks in their names: then it began further left. Both may be meant. */
export function withBlanks(text: string, mention: FileMention): FileMention[] {
  if (mention.path.startsWith('/')) return [mention];
  const before = text.slice(Math.max(0, mention.index - LONGEST_PATH), mention.index);
  let start = before.lastIndexOf('/');
  while (start > 0 && !OPENS.test(before[start - 1]!)) start = before.lastIndexOf('/', start - 1);
  const skipped = before.slice(start);
  if (start === -1 || /[:"]/.test(skipped)) return [mention];
  const index = mention.index - skipped.length;
  return [{ ...mention, text: skipped + mention.text, path: skipped + mention.path, index }, mention];
}

export function findMentions(text: string): FileMention[] {
  return [...text.matchAll(WORD)].flatMap(({ index, 1: word, 2: line, 3: column }) => {
    // What follows a colon is part of an address or of a longer word.
    if (text[index - 1] === ':') return [];
    const path = line ? word! : word!.replace(/\.+$/, '');
    if (!namesFile(path)) return [];
    const place = { ...(line && { line: Number(line) }), ...(column && { column: Number(column) }) };
    return withBlanks(text, { text: [path, line, column].filter(Boolean).join(':'), path, index, ...place });
  });
}

function joinPath(base: string, path: string): string {
  const kept: string[] = [];
  for (const part of (path.startsWith('/') ? path : `${base}/${path}`).split('/')) {
    if (part === '..') kept.pop();
    else if (part && part !== '.') kept.push(part);
  }
  return `/${kept.join('/')}`;
}

/** Where a path leads from the folder of the shell, and from the project's. */
export function candidatePaths(path: string, folder: string, root: string): string[] {
  return [...new Set([joinPath(folder, path), joinPath(root, path)])];
}

/** Of the files with a mention's name, those that lie in the folders it names. */
export function endingWith<File extends { path: string }>(files: readonly File[], path: string): File[] {
  const end = path.replace(/^(?:\.{1,2}\/)+/, '');
  return files.filter((file) => !end.includes('/') || file.path === end || file.path.endsWith(`/${end}`));
}
