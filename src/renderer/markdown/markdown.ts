/**
 * Markdown as the page shows it. No text makes it fail, and its time grows with the text's length alone: answers of
 * agents and files of strangers are read here.
 */
import { escapeHtml, renderInline } from './inline.ts';

/** Lists in quotes in lists, and so on: what lies deeper is text. */
const DEEPEST = 16;

/** A table whose rows are shorter than its head gets so many cells that nobody wrote. */
const FILLED_CELLS = 20_000;

/** With anything else in front, only a table may begin there. */
const BLOCK_SIGN = /^ *[-*+_#>`~\d]/;
const FENCE = /^ {0,3}(`{3,}|~{3,})\s*([^\s`]*)/;
const HEADING = /^ {0,3}(#+)(?:\s|$)/;
const QUOTE = /^ {0,3}> ?/;
const MARKER = /^( *)([-*+]|\d{1,9}[.)])( +|$)/;
const TASK = /^\[([ xX])\]\s+/;

/** The lines from one on that belong together. */
interface Block {
  /** The line behind its last one. */
  end: number;
  html(): string;
  /** What is written next may still go into code that stands in it. */
  isOpen?(): boolean;
}

export interface MarkdownBlock {
  readonly source: string;
  /** How many lines `source` has. */
  readonly lines: number;
  readonly html: string;
  /** Its last lines are code that nothing closes yet. */
  readonly isOpen: boolean;
}

export function renderMarkdown(source: string): string {
  return renderBlocks(linesOf(source));
}

/**
 * The same block by block. Those that stand in `before` with the same text are given back as they are, so that a page
 * that grows or is edited draws only what changed.
 */
export function markdownBlocks(source: string, before: readonly MarkdownBlock[] = []): MarkdownBlock[] {
  const lines = linesOf(source);
  let from = 0;
  const blocks = readBlocks(lines, 0).map((block) => {
    while (isBlank(lines[from]!)) from += 1;
    const own = lines.slice(from, block.end);
    from = block.end;
    return { source: own.join('\n'), lines: own.length, isOpen: false, html: block.html, endsOpen: block.isOpen };
  });
  const end = blocks.at(-1);
  if (end) end.isOpen = end.endsOpen?.() ?? false;
  const isSame = (one: MarkdownBlock, other: (typeof blocks)[number]) =>
    one.source === other.source && one.isOpen === other.isOpen;
  const most = Math.min(blocks.length, before.length);
  let first = 0;
  while (first < most && isSame(before[first]!, blocks[first]!)) first += 1;
  let last = 0;
  while (last < most - first && isSame(before.at(-1 - last)!, blocks.at(-1 - last)!)) last += 1;
  return [
    ...before.slice(0, first),
    ...blocks
      .slice(first, blocks.length - last)
      .map(({ source, lines, isOpen, html }) => ({ source: apart(source), lines, isOpen, html: apart(html()) })),
    ...before.slice(before.length - last),
  ];
}

/** A part of a string keeps the whole in memory: a text that grows would stay there at every length it ever had. */
const apart = (text: string): string => ` ${text}`.slice(1);

/** A finished piece stands between two NULs while a line is read, so none may come from outside. */
function linesOf(source: string): string[] {
  return source
    .replace(/\r\n?/g, '\n')
    .replaceAll('\0', '\ufffd')
    .split('\n')
    .map((line) => (line.startsWith('\t') ? line.replace(/^\t+/, (tabs) => '    '.repeat(tabs.length)) : line));
}

/** `tight`: paragraphs stand bare, as in a list without blank lines. */
function renderBlocks(lines: string[], tight = false, depth = 0): string {
  return readBlocks(lines, depth, tight)
    .map((block) => block.html())
    .join(tight ? '' : '\n');
}

function readBlocks(lines: string[], depth: number, tight = false): Block[] {
  const blocks: Block[] = [];
  let at = 0;
  while (at < lines.length) {
    if (isBlank(lines[at]!)) at += 1;
    else at = blocks[blocks.push(readBlock(lines, at, depth, tight)) - 1]!.end;
  }
  return blocks;
}

function readBlock(lines: string[], at: number, depth: number, tight: boolean): Block {
  const line = lines[at]!;
  if (depth < DEEPEST && startsBlock(line, lines[at + 1])) {
    const fence = FENCE.exec(line);
    if (fence) return readCode(lines, at, fence[1]!, fence[2]!);
    if (isHeading(line)) return { end: at + 1, html: () => heading(line) };
    if (isBreak(line)) return { end: at + 1, html: () => '<hr>' };
    if (QUOTE.test(line)) return readQuote(lines, at, depth);
    if (MARKER.test(line)) return renderList(lines, at, depth);
    return readTable(lines, at);
  }
  let end = at + 1;
  while (
    end < lines.length &&
    !isBlank(lines[end]!) &&
    !(depth < DEEPEST && startsBlock(lines[end]!, lines[end + 1]))
  ) {
    end += 1;
  }
  const html = () => {
    const text = lines.slice(at, end).map((line) => renderInline(line.trim()));
    return tight ? text.join('<br>') : `<p>${text.join('<br>')}</p>`;
  };
  return { end, html };
}

const isBlank = (line: string): boolean => !/\S/.test(line);

const indentOf = (line: string): number => line.search(/[^ ]|$/);

/** Such a line ends the paragraph before it. */
function startsBlock(line: string, next: string | undefined): boolean {
  if (BLOCK_SIGN.test(line)) {
    const isOne = FENCE.test(line) || isHeading(line) || isBreak(line) || QUOTE.test(line) || MARKER.test(line);
    if (isOne) return true;
  }
  return next !== undefined && line.includes('|') && isDelimiterRow(next);
}

function readCode(lines: string[], at: number, fence: string, language: string): Block {
  const closes = (line: string) => {
    const run = /^ {0,3}(`+|~+)\s*$/.exec(line)?.[1];
    return run !== undefined && run[0] === fence[0] && run.length >= fence.length;
  };
  let close = at + 1;
  while (close < lines.length && !closes(lines[close]!)) close += 1;
  const attribute = language && ` data-language="${escapeHtml(language)}"`;
  return {
    end: Math.min(close + 1, lines.length),
    html: () => `<pre${attribute}><code>${escapeHtml(lines.slice(at + 1, close).join('\n'))}</code></pre>`,
    isOpen: () => close === lines.length,
  };
}

/** More than six signs are a heading only where no text follows. */
function isHeading(line: string): boolean {
  const signs = HEADING.exec(line);
  return signs !== null && (signs[1]!.length <= 6 || isBlank(line.slice(signs[0].length)));
}

function heading(line: string): string {
  const [start, signs] = HEADING.exec(line)!;
  let text = line.slice(start.length).trimEnd();
  let end = text.length;
  while (text[end - 1] === '#') end -= 1;
  text = text.slice(0, end).trim();
  const level = Math.min(signs!.length, 6);
  return `<h${level}>${renderInline(text)}</h${level}>`;
}

/** Three or more of the same sign, whatever blanks stand between them. */
function isBreak(line: string): boolean {
  const start = indentOf(line);
  const sign = line[start];
  if (start > 3 || (sign !== '-' && sign !== '*' && sign !== '_')) return false;
  let count = 0;
  for (const other of line.slice(start)) {
    if (other === sign) count += 1;
    else if (!isBlank(other)) return false;
  }
  return count >= 3;
}

function readQuote(lines: string[], at: number, depth: number): Block {
  let end = at + 1;
  while (end < lines.length && !isBlank(lines[end]!)) end += 1;
  const quoted = () => lines.slice(at, end).map((line) => line.replace(QUOTE, ''));
  return {
    end,
    html: () => `<blockquote>${renderBlocks(quoted(), false, depth + 1)}</blockquote>`,
    isOpen: () => endsOpen(quoted(), depth + 1),
  };
}

const endsOpen = (lines: string[], depth: number): boolean => readBlocks(lines, depth).at(-1)?.isOpen?.() ?? false;

interface Item {
  /** Without the list's indentation. */
  lines: string[];
  loose: boolean;
}

const isOrdered = (marker: RegExpExecArray): boolean => /\d/.test(marker[2]!);

function renderList(lines: string[], start: number, depth = 0): Block {
  const first = MARKER.exec(lines[start]!)!;
  const base = first[1]!.length;
  const siblingAt = (at: number): RegExpExecArray | null => {
    const marker = MARKER.exec(lines[at] ?? '');
    return marker && marker[1]!.length === base && isOrdered(marker) === isOrdered(first) ? marker : null;
  };
  const items: Item[] = [];
  let content = 0;
  let at = start;
  while (at < lines.length) {
    const line = lines[at]!;
    const item = items.at(-1);
    const marker = siblingAt(at);
    if (isBlank(line)) {
      let next = at + 1;
      while (next < lines.length && isBlank(lines[next]!)) next += 1;
      if (next === lines.length || (!siblingAt(next) && indentOf(lines[next]!) < content)) break;
      for (; at < next; at++) item!.lines.push('');
      item!.loose = true;
      continue;
    }
    if (marker) {
      const rest = line.slice(marker[0].length);
      content = rest === '' ? base + marker[2]!.length + 1 : marker[0].length;
      items.push({ lines: [rest], loose: false });
    } else if (indentOf(line) >= Math.min(content, base + 2)) {
      item!.lines.push(line.slice(Math.min(indentOf(line), content)));
    } else if (item!.lines.at(-1) !== '' && !startsBlock(line, lines[at + 1])) {
      item!.lines.push(line.trim());
    } else break;
    at += 1;
  }
  const number = isOrdered(first) ? Number.parseInt(first[2]!, 10) : 1;
  const tag = isOrdered(first) ? 'ol' : 'ul';
  return {
    end: at,
    html: () =>
      `<${tag}${number === 1 ? '' : ` start="${number}"`}>${items.map((item) => listItem(item, depth)).join('')}</${tag}>`,
    isOpen: () => endsOpen(items.at(-1)!.lines, depth + 1),
  };
}

function listItem({ lines, loose }: Item, depth: number): string {
  const [first = '', ...rest] = lines;
  const task = TASK.exec(first);
  const html = renderBlocks([task ? first.slice(task[0].length) : first, ...rest], !loose, depth + 1);
  if (!task) return `<li>${html}</li>`;
  return `<li class="task"><input type="checkbox" disabled${task[1] === ' ' ? '' : ' checked'}> ${html}</li>`;
}

function isDelimiterRow(line: string): boolean {
  if (!line.includes('-') || !/^[\s|:-]+$/.test(line)) return false;
  const row = line.trim().replace(/^\|/, '').replace(/\|$/, '');
  return row.split('|').every((cell) => /^:?-+:?$/.test(cell.trim()));
}

/** A bar that belongs to a cell's text has a backslash before it. */
function cells(line: string): string[] {
  const row = line
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '');
  return row.split(/(?<!\\)\|/).map((cell) => cell.trim().replaceAll('\\|', '|'));
}

function alignment(cell: string): string {
  const [left, right] = [cell.startsWith(':'), cell.endsWith(':')];
  const side = left && right ? 'center' : right ? 'right' : left ? 'left' : null;
  return side === null ? '' : ` style="text-align: ${side}"`;
}

function readTable(lines: string[], at: number): Block {
  let end = at + 2;
  while (end < lines.length && lines[end]!.includes('|')) end += 1;
  return { end, html: () => table(lines.slice(at, end)) };
}

function table([head, delimiters, ...body]: string[]): string {
  const columns = cells(head!);
  const styles = cells(delimiters!).map(alignment);
  const row = (tag: string, texts: string[]) =>
    `<tr>${texts.map((text, column) => `<${tag}${styles[column] ?? ''}>${renderInline(text)}</${tag}>`).join('')}</tr>`;
  let fill = FILLED_CELLS;
  const rows = body.map((line) => {
    const texts = cells(line).slice(0, columns.length);
    const missing = Math.min(columns.length - texts.length, fill);
    fill -= missing;
    return row('td', [...texts, ...Array<string>(missing).fill('')]);
  });
  return `<table><thead>${row('th', columns)}</thead><tbody>${rows.join('')}</tbody></table>`;
}
