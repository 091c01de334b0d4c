import { isUtf8 } from 'node:buffer';
import type { ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { TextSearchOptions, TextSearchResult } from '../../../shared/files.ts';
import { decode as decodeBytes, encode } from '../encodings.ts';
import { languageFor } from '../kinds.ts';
import { byPlace } from '../order.ts';
import { masksFor } from './masks.ts';
import { ripgrep, type Search } from './ripgrep.ts';

/** More than anybody reads; the page says that the answer was cut short. */
const MAX_MATCHES = 20_000;
/** Longer lines are cut for the list, and keep this much before the hit. */
const MAX_LINE = 500;
const BEFORE_HIT = 100;

type FileResult = TextSearchResult['results'][number];
type Match = FileResult['matches'][number];

/** Text that is not valid UTF-8 comes as bytes in Base64. */
type Encoded = { text: string } | { bytes: string };
type MatchedLine = {
  path: Encoded;
  lines: Encoded;
  line_number: number;
  submatches: { start: number; end: number }[];
};
type Report = { type: 'match'; data: MatchedLine } | { type: 'summary'; data: { stats: { searches: number } } };

/** What was found until then is shown after this time (ms), and again each time the search has taken twice as long. */
const FIRST_SHOWN = 100;

const PLAIN_REPORT = /^\{"type":"(?:begin|end)"/;

/** Finds text in files. Only the newest question matters: it ends the search for the one before. */
export class TextSearch {
  #running: ChildProcess | null = null;
  #questions = 0;

  async run(
    roots: string[],
    options: TextSearchOptions,
    show: (found: TextSearchResult) => void = () => {},
  ): Promise<TextSearchResult> {
    const question = ++this.#questions;
    this.#running?.kill('SIGKILL');
    const started = performance.now();
    const found = new Findings();
    const elapsed = () => performance.now() - started;
    const showFound = () => {
      if (question === this.#questions && !found.isEmpty) show(found.result(elapsed()));
      showing = setTimeout(showFound, elapsed());
    };
    let showing = setTimeout(showFound, FIRST_SHOWN);
    if (options.query !== '') {
      const { args, rules } = masksFor(options.fileMask);
      for (const root of roots) {
        if (question !== this.#questions || found.isFull || found.error) break;
        const search = ripgrep(root, [...argumentsFor(options), ...args], rules);
        this.#running = search;
        await found.read(root, search);
      }
    }
    clearTimeout(showing);
    // What an interrupted search found by then looks like an answer, and is none.
    const answer = question === this.#questions ? found : new Findings();
    return answer.result(elapsed());
  }
}

function argumentsFor({ query, caseSensitive, wholeWord, regex }: TextSearchOptions): string[] {
  const inBytes = withOldLetters(query, regex, caseSensitive);
  const overLines = regex ? withAnyLineEnd(inBytes ?? query) : (inBytes ?? query);
  return [
    '--json',
    '--crlf',
    regex ? '--engine=auto' : inBytes ? '--engine=default' : '--fixed-strings',
    caseSensitive ? '--case-sensitive' : '--ignore-case',
    ...(wholeWord ? ['--word-regexp'] : []),
    ...(overLines !== query ? ['--multiline'] : []),
    `--regexp=${overLines}`,
  ];
}

/** What only the slower kind of expression knows; bytes it does not. */
const LOOKS_AROUND = /\(\?<?[=!]|\\[1-9k]/;

/**
 * Files from before Unicode hold a letter like "ü" as one byte. An expression that finds both; null where there is
 * nothing to add.
 */
function withOldLetters(query: string, regex: boolean, caseSensitive: boolean): string | null {
  if (!/[^\0-\x7f]/.test(query) || (regex && LOOKS_AROUND.test(query))) return null;
  const expression = regex
    ? query
    : query.replace(/[\\^$.*+?()[\]{}|#&~\s-]/g, (sign) => (sign === ' ' ? sign : `\\${sign}`));
  return expression.replace(/\\.|\[(?:\\.|[^\]])*\]|[^\0-\x7f]/gu, (part) => {
    if (part.startsWith('\\') || part.startsWith('[')) return part;
    const letters = caseSensitive ? [part] : [...new Set([part, part.toLowerCase(), part.toUpperCase()])];
    const bytes = letters.flatMap((letter) => oldByteOf(letter) ?? []);
    return bytes.length === 0
      ? part
      : `(?:${[part, ...bytes.map((byte) => `(?-u:\\x${byte.toString(16)})`)].join('|')})`;
  });
}

function oldByteOf(letter: string): number | null {
  try {
    const bytes = encode(letter, 'Windows-1252');
    return bytes.length === 1 ? bytes[0]! : null;
  } catch {
    return null;
  }
}

/** In the editor every line ends with the same sign; on disk it may be two. */
const withAnyLineEnd = (expression: string): string =>
  expression.replace(/\\[^n]|\[(?:\\.|[^\]])*\]|\\n/g, (part) => (part === '\\n' ? '(?:\\r?\\n)' : part));

class Findings {
  #files: FileResult[] = [];
  /** The file whose matches are coming in. */
  #current: FileResult | null = null;
  #matches = 0;
  #searched = 0;
  error = '';

  get isEmpty(): boolean {
    return this.#matches === 0;
  }

  get isFull(): boolean {
    return this.#matches > MAX_MATCHES;
  }

  async read(root: string, search: Search): Promise<void> {
    const ended = new Promise<void>((resolve) => {
      search.once('close', () => resolve());
      search.once('error', (error) => {
        this.error = existsSync(root)
          ? `The search could not be started: ${error.message}`
          : `The folder ${root} is gone.`;
        resolve();
      });
    });
    let complaint = '';
    search.stderr.setEncoding('utf8').on('data', (part) => (complaint += part));
    let line: string[] = [];
    search.stdout.setEncoding('utf8').on('data', (part: string) => {
      const lines = part.split('\n');
      // A line may be many parts long: it is put together only once.
      line.push(lines.shift()!);
      for (const next of lines) {
        if (this.isFull) return void search.kill('SIGKILL');
        const report = line.join('');
        // Of each file it also tells when it begins and ends, which would be most of the work.
        if (!PLAIN_REPORT.test(report)) this.#take(root, JSON.parse(report) as Report);
        line = [next];
      }
    });
    await ended;
    if (complaint) this.error ||= sentence(complaint);
  }

  #take(root: string, report: Report): void {
    if (report.type === 'summary') {
      this.#searched += report.data.stats.searches;
      return;
    }
    const { lines, line_number, submatches } = report.data;
    const relative = decode(report.data.path).slice('./'.length);
    const path = `${root}/${relative}`;
    // An expression that fits nothing at all fits everywhere: one such hit stands for the line.
    const hits = submatches.filter((hit) => hit.end > hit.start && !isPartOfLetter(lines, hit));
    if (hits.length === 0 && submatches.some((hit) => hit.end > hit.start)) return;
    const kept = (hits.length > 0 ? hits : submatches.slice(0, 1)).slice(0, MAX_MATCHES - this.#matches);
    this.#matches += Math.max(hits.length, 1);
    if (kept.length === 0) return;
    if (this.#current?.path !== path) {
      const name = relative.slice(relative.lastIndexOf('/') + 1);
      this.#current = { path, relative, name, languageId: languageFor(name), matches: [] };
      this.#files.push(this.#current);
    }
    this.#current.matches.push(...matchesIn(lines, line_number, kept));
  }

  result(elapsedMs: number): TextSearchResult {
    const places = new Map(this.#files.map((file) => [file, file.relative.split('/')]));
    // In its place: what was in order the last time costs next to nothing now.
    this.#files.sort((a, b) => byPlace(places.get(a)!, places.get(b)!));
    return {
      results: this.#files,
      fileCount: this.#files.length,
      matchCount: Math.min(this.#matches, MAX_MATCHES),
      filesScanned: Math.max(this.#searched, this.#files.length),
      truncated: this.isFull,
      elapsedMs,
      ...(this.error ? { error: this.error } : {}),
    };
  }
}

const decode = (part: Encoded): string =>
  'text' in part ? part.text : decodeBytes(Buffer.from(part.bytes, 'base64'), 'Windows-1252');

/** One byte of an old letter may also begin a newer one. */
function isPartOfLetter(lines: Encoded, { start, end }: { start: number; end: number }): boolean {
  if (!('text' in lines) || Buffer.byteLength(lines.text) === lines.text.length) return false;
  return !isUtf8(Buffer.from(lines.text).subarray(start, end));
}

/** ripgrep counts bytes, the editor UTF-16 units. */
function matchesIn(lines: Encoded, line: number, hits: { start: number; end: number }[]): Match[] {
  const whole = decode(lines);
  const isAscii = 'text' in lines && Buffer.byteLength(whole) === whole.length;
  const bytes = isAscii || 'bytes' in lines ? null : Buffer.from(whole);
  const units = (from: number, to: number) => (bytes ? bytes.toString('utf8', from, to).length : to - from);
  let at = 0;
  let before = 0;
  return hits.map(({ start, end }) => {
    const hit = before + units(at, start);
    before = hit + units(start, end);
    at = end;
    // An expression that goes over line ends brings several lines.
    const first = whole.lastIndexOf('\n', hit - 1) + 1;
    const last = whole.indexOf('\n', hit);
    const text = whole.slice(first, last < 0 ? undefined : last).replace(/\r$/, '');
    const length = last < 0 || last >= before ? before - hit : whole.slice(hit, before).replaceAll('\r\n', '\n').length;
    const above = first === 0 ? 0 : whole.slice(0, first).split('\n').length - 1;
    return { line: line + above, column: hit - first + 1, length, ...cut(text, hit - first) };
  });
}

function cut(text: string, hit: number): { text: string; start: number } {
  if (text.length <= MAX_LINE) return { text, start: hit };
  let from = Math.max(0, Math.min(hit - BEFORE_HIT, text.length - MAX_LINE));
  if (isLowHalf(text, from)) from++;
  let to = from + MAX_LINE;
  if (isLowHalf(text, to)) to--;
  return { text: text.slice(from, to), start: hit - from };
}

/** Whether a cut here would go through a character. */
const isLowHalf = (text: string, at: number): boolean => (text.charCodeAt(at) & 0xfc00) === 0xdc00;

/** What ripgrep says of an expression or mask, in one sentence. */
function sentence(complaint: string): string {
  const reason = /^error: (.+)$/m.exec(complaint)?.[1];
  if (reason) return `That is not a valid expression: ${reason}.`;
  const first = complaint.split('\n')[0]!.replace(/^rg: /, '');
  return `${first[0]?.toUpperCase()}${first.slice(1).replace(/\.$/, '')}.`;
}
