import type { ChildProcess } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { TextSearchOptions, TextSearchResult } from '../../../shared/files.ts';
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
type Report =
  | { type: 'begin' | 'end'; data: object }
  | { type: 'match'; data: MatchedLine }
  | { type: 'summary'; data: { stats: { searches: number } } };

/** Finds text in files. Only the newest question matters: it ends the search for the one before. */
export class TextSearch {
  #running: ChildProcess | null = null;
  #questions = 0;

  async run(roots: string[], options: TextSearchOptions): Promise<TextSearchResult> {
    const question = ++this.#questions;
    this.#running?.kill('SIGKILL');
    const started = performance.now();
    const found = new Findings();
    if (options.query !== '') {
      const { args, rules } = masksFor(options.fileMask);
      for (const root of roots) {
        if (question !== this.#questions || found.isFull || found.error) break;
        const search = ripgrep(root, [...argumentsFor(options), ...args], rules);
        this.#running = search;
        await found.read(root, search);
      }
    }
    // What an interrupted search found by then looks like an answer, and is none.
    const answer = question === this.#questions ? found : new Findings();
    return answer.result(performance.now() - started);
  }
}

function argumentsFor({ query, caseSensitive, wholeWord, regex }: TextSearchOptions): string[] {
  return [
    '--json',
    '--crlf',
    regex ? '--engine=auto' : '--fixed-strings',
    caseSensitive ? '--case-sensitive' : '--ignore-case',
    ...(wholeWord ? ['--word-regexp'] : []),
    `--regexp=${query}`,
  ];
}

class Findings {
  #files: FileResult[] = [];
  #matches = 0;
  #searched = 0;
  error = '';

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
        this.#take(root, JSON.parse(line.join('')) as Report);
        line = [next];
      }
    });
    await ended;
    if (complaint) this.error ||= sentence(complaint);
  }

  #take(root: string, report: Report): void {
    if (report.type === 'summary') this.#searched += report.data.stats.searches;
    if (report.type !== 'match') return;
    const { lines, line_number, submatches } = report.data;
    const relative = decode(report.data.path).slice('./'.length);
    const path = `${root}/${relative}`;
    // An expression that fits nothing at all fits everywhere: one such hit stands for the line.
    const hits = submatches.filter((hit) => hit.end > hit.start);
    const kept = (hits.length > 0 ? hits : submatches.slice(0, 1)).slice(0, MAX_MATCHES - this.#matches);
    this.#matches += Math.max(hits.length, 1);
    if (kept.length === 0) return;
    if (this.#files.at(-1)?.path !== path)
      this.#files.push({ path, relative, name: relative.slice(relative.lastIndexOf('/') + 1), matches: [] });
    this.#files.at(-1)!.matches.push(...matchesIn(lines, line_number, kept));
  }

  result(elapsedMs: number): TextSearchResult {
    const places = new Map(this.#files.map((file) => [file, file.relative.split('/')]));
    return {
      results: this.#files.sort((a, b) => byPlace(places.get(a)!, places.get(b)!)),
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
  'text' in part ? part.text : Buffer.from(part.bytes, 'base64').toString('utf8');

/** ripgrep counts bytes, the editor UTF-16 units. */
function matchesIn(lines: Encoded, line: number, hits: { start: number; end: number }[]): Match[] {
  const text = decode(lines).replace(/\r?\n$/, '');
  const bytes = 'text' in lines ? Buffer.from(lines.text) : Buffer.from(lines.bytes, 'base64');
  let at = 0;
  let units = 0;
  return hits.map(({ start, end }) => {
    units += bytes.toString('utf8', at, start).length;
    const length = bytes.toString('utf8', start, end).length;
    const column = units;
    units += length;
    at = end;
    return { line, column: column + 1, length, ...cut(text, column) };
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
